import { type Box, commonest, contrast, grow, heightOf, type Surface, widthOf } from "../picture/surface.ts";
import { findBlots } from "./glyphs.ts";
import type { Ink } from "./ink.ts";
import { GRID_CONTRAST, MIN_LETTER_HEIGHT, type Phrase } from "./phrases.ts";
import { MAX_HEIGHT } from "./pieces.ts";

/** No letter holds an even patch of so many pixels. */
const GROUND = { width: 24, height: 8 };
/** A corner with more is no chart's. */
const MAX_BLOTS = 4_000;
/** In heights of the text. A face with fixed widths sets a "!" or a point further apart than letters. */
const MAX_GAP = { letter: 0.4, mark: 0.75 };

/** Letters with no wide blank or comma between them, and the signs among and behind them. */
interface Run extends Box {
  baseline: number;
  /** The height of its first letter. */
  size: number;
  isEnded?: boolean;
}

export interface Word extends Phrase, Run {
  /** A candle or a line stands so near that a letter may be lost in it. */
  isTouched: boolean;
}

/** The words in the picture's upper left corner, left to right. Unlike a phrase, a word is not cut by the grid. */
export function findWords(surface: Surface, width: number, height: number): Word[] {
  const ink = inkOfCorner(surface, width, height);
  const blots = findBlots(ink, 0, 1).sort((a, b) => a.left - b.left);
  const runs: Run[] = [];
  if (blots.length > MAX_BLOTS) return [];
  for (const [index, blot] of blots.entries()) {
    const run = runs.findLast((each) => continues(each, blot));
    if (run && isComma(run, blot)) run.isEnded = true;
    else if (run) grow(run, blot);
    else if (heightOf(blot) >= MIN_LETTER_HEIGHT) runs.push(runFrom(blot, blots.slice(0, index)));
  }
  const isInk = (x: number, y: number) => ink.values[y * width + x] === 1;
  // A letter that a long line runs through is one with it, and no part of the word.
  const isCutShort = ({ left, right, top, baseline, size, isEnded }: Run) => {
    for (let y = top; y < baseline - size * 0.35; y++)
      for (let step = 0; step < size * MAX_GAP.letter; step++)
        if (isInk(left - 1 - step, y) || (!isEnded && isInk(right + step, y))) return true;
    return false;
  };
  return runs
    .filter((run) => run.size <= MAX_HEIGHT && widthOf(run) > run.size * 1.35 && run.bottom < height)
    .map((run) => {
      const box = { ...run, right: run.right + 1, bottom: run.bottom + 1 };
      return {
        ...box,
        ground: surface.around(box),
        isTouched: isCutShort(run),
      };
    });
}

/** A faint first letter falls into crumbs. */
function runFrom(letter: Box, before: Box[]): Run {
  const run = { ...letter, baseline: letter.bottom, size: heightOf(letter) };
  for (const crumb of before.reverse())
    if (
      run.left - crumb.right < run.size * 0.35 &&
      crumb.top >= letter.top - 1 &&
      crumb.bottom <= letter.bottom + 1
    )
      grow(run, crumb);
  return run;
}

const isComma = ({ right, baseline, size }: Run, blot: Box): boolean =>
  blot.left >= right - 1 &&
  widthOf(blot) < size * 0.36 &&
  blot.top > baseline - size * 0.35 &&
  blot.bottom > baseline + size * 0.1;

function continues({ right, baseline, size, isEnded }: Run, blot: Box): boolean {
  const isMark = widthOf(blot) < size * 0.36 && (heightOf(blot) > size * 0.5 || blot.bottom >= baseline - 1);
  return (
    !isEnded &&
    size <= MAX_HEIGHT &&
    blot.left - right <= size * MAX_GAP[isMark ? "mark" : "letter"] + 0.5 &&
    blot.top >= baseline - size * 1.45 &&
    blot.top < baseline + size * 0.25 &&
    blot.bottom <= baseline + size * 0.4 &&
    blot.bottom > baseline - size
  );
}

/** What stands out from its ground: the colour of the last even patch in its column. */
function inkOfCorner(surface: Surface, width: number, height: number): Ink {
  const values = new Uint8Array(width * height);
  const grounds = new Int32Array(width).fill(commonest(surface.colours.subarray(0, width)) ?? 0);
  const bytesOf = (y: number) =>
    new Uint8Array(surface.colours.buffer, surface.colours.byteOffset + y * surface.width * 4, width * 4);
  for (let y = 0; y < height; y++) {
    if (y > 0 && Buffer.compare(bytesOf(y), bytesOf(y - 1)) === 0) {
      values.copyWithin(y * width, (y - 1) * width, y * width);
      continue;
    }
    const row = surface.colours.subarray(y * surface.width);
    const isNear = (x: number, colour: number) =>
      row[x] === colour || contrast(row[x]!, colour) <= GRID_CONTRAST;
    const isDeep = (x: number) => contrast(row[x]!, surface.at(x, y + GROUND.height)) < 4;
    for (let x = 0, end = 1; x < width; x = end++) {
      while (end < width && isNear(end, row[x]!)) end++;
      if (end - x >= GROUND.width) {
        const from = [x, x + 2].find(isDeep);
        if (from !== undefined && isDeep(end - 3)) grounds.fill(row[from]!, x, end);
      }
    }
    for (let x = 0; x < width; x++) if (!isNear(x, grounds[x]!)) values[y * width + x] = 1;
  }
  return { width, height, values };
}
