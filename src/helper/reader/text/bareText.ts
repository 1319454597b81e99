import type { Line } from "../picture/lines.ts";
import {
  alike,
  type Box,
  type Colour,
  grow,
  heightOf,
  median,
  meet,
  middleOf,
  Surface,
  widthOf,
} from "../picture/surface.ts";
import { boxAround } from "./boxAround.ts";
import { findBlots } from "./glyphs.ts";
import type { Ink } from "./ink.ts";
import { liftInk } from "./liftInk.ts";
import { type Phrase, wordsOf } from "./phrases.ts";

const INKED = 64;
const FAINT = 16;
const MAX_GLIMPSE = 200;
const MIN_DIGIT_HEIGHT = 6;
/** In heights of a digit: a few blanks of a face with fixed widths. */
const MAX_BLANK = 5.8;
/** How far a text may go on beyond the spot where it was found. */
const REACH = 16;
/** How far brackets, tails and a "|" reach beyond the digits. */
const [ABOVE, BELOW] = [0.4, 0.55];

/** A text without a box, white on black in a picture of its own. */
export interface BareText {
  surface: Surface;
  phrase: Phrase;
  /** The same without the mark before it, which may be the end of a line. */
  unmarked: Phrase;
  /** Where it stands in the chart. */
  place: Box;
  colours: Colour[];
  /** It begins with a flat stroke: a minus, or the arm of a plus. */
  isSigned: boolean;
  /** Where something may hide a digit, a sign, or below the text a comma's tail. */
  isHidden: { before: boolean; within: boolean; after: boolean; below: boolean };
}

/** The whole of the text that `spot` is a part of, between the chart's edges. */
export function bareTextAt(picture: Surface, spot: Box, chart: Box, lines: Line[]): BareText | undefined {
  const rim = Math.ceil(heightOf(spot) * 0.8);
  const box = boxAround(picture, spot);
  const limits = box ?? { ...chart, top: 0, bottom: picture.height };
  const area = {
    left: Math.max(limits.left, spot.left - heightOf(spot) * REACH),
    right: Math.min(limits.right, spot.right + heightOf(spot) * REACH),
    top: Math.max(limits.top, spot.top - rim),
    bottom: Math.min(limits.bottom, spot.bottom + rim),
  };
  const moved = (box: Box, sign: number) => ({
    top: box.top + sign * area.top,
    bottom: box.bottom + sign * area.top,
    left: box.left + sign * area.left,
    right: box.right + sign * area.left,
  });
  const ink = liftInk(picture, area, spot, lines, box);
  const { width, height, values } = ink;
  // In a box no line needs to be told from the text, as the box's own ground lies over the chart's lines.
  const lineYs = box ? [] : lines.map(({ y }) => y - area.top);
  for (const y of lineYs) clearGlimpse(ink, y, moved(spot, -1));
  const digits = rowsOfDigits(ink, moved(spot, -1), lineYs);
  const size = heightOf(digits);
  if (size < MIN_DIGIT_HEIGHT) return undefined;

  if (box) eraseDividers(ink);
  const { letters, shapes } = sortOut(ink, digits, lineYs);
  const text = chainOf(letters, digits);
  if (!text) return undefined;

  const { colours } = ink;
  const greys = new Int32Array(values).map((value) => value * 0x010101);
  const surface = new Surface({ width, height, pixels: new Uint8Array(greys.buffer) });
  const ownLines = lineYs.filter((_, index) => colours.some((own) => alike(own, lines[index]!.colour)));
  const sign = signBefore(surface, text, digits, ownLines);
  const { left } = text;
  if (typeof sign === "object") text.left = sign.left;

  const isCovered = (left: number, right: number) =>
    shapes.some((shape) => meet(shape, coreOf(digits, left, right)));
  const phrase = { ...text, right: text.right + 1, bottom: text.bottom + 1, ground: 0 };
  return {
    surface,
    phrase,
    unmarked: { ...phrase, left },
    place: moved(phrase, 1),
    colours,
    isSigned: beginsFlat(ink, text, digits),
    isHidden: {
      before:
        sign === "doubtful" ||
        text.left < size * (area.left === limits.left ? 0.25 : 1.4) ||
        isCovered(text.left - size * 0.85, text.left),
      within: isCovered(text.left, text.right),
      after: (!box && width - text.right < size * 0.4) || isCovered(text.right, text.right + size),
      below: shapes.some((shape) => meet(shape, { ...text, top: digits.bottom, bottom: digits.bottom + 1 })),
    },
  };
}

/** Removes a line that shines through the ground of a text. It has the same weak shade all along. */
function clearGlimpse({ width, values }: Ink, lineY: number, spot: Box): void {
  for (let y = spot.top; y < spot.bottom; y++) {
    if (Math.abs(y + 0.5 - lineY) > 2.5) continue;
    const row = values.subarray(y * width, (y + 1) * width);
    const counts = new Uint32Array(256);
    // The edges of letters are nowhere even.
    for (let x = spot.left + 1; x < spot.right; x++) if (row[x] === row[x - 1]) counts[row[x]!]!++;
    const shades = counts.subarray(FAINT, MAX_GLIMPSE);
    const most = Math.max(...shades);
    if (most < widthOf(spot) * 0.2) continue;
    const shade = FAINT + shades.indexOf(most);
    for (const [x, value] of row.entries())
      row[x] = Math.max(0, Math.round(((value - shade) / (255 - shade)) * 255));
  }
}

/** Parts the ink into letters and shapes: the chart may have lines and candles in the text's own colour. */
function sortOut(ink: Ink, digits: Box, lineYs: number[]): Record<"letters" | "shapes", Box[]> {
  const size = heightOf(digits);
  const beside = lineYs.filter((y) => y < digits.top - 1 || y > digits.bottom + 1);
  const bars = findBars(ink, digits);
  for (const y of beside) eraseLine(ink, y, digits);
  for (const { left, top, bottom } of bars)
    for (let y = top; y < bottom; y++) ink.values[y * ink.width + left] = 0;

  const core = coreOf(digits, 0, ink.width);
  const drawn = bars.filter((bar) => meet(bar, core));
  const isLetter = (blot: Box) =>
    !leavesRows(blot, digits) &&
    !drawn.some((box) =>
      meet(box, { left: blot.left - 1, top: blot.top - 1, right: blot.right + 1, bottom: blot.bottom + 1 }),
    );
  const blots = findBlots(ink, INKED).filter((blot) => meet(blot, core) && heightOf(blot) > size * 0.45);
  return { letters: blots.filter(isLetter), shapes: [...bars, ...blots.filter((blot) => !isLetter(blot))] };
}

/** Erases the thin upright lines between the parts of a label. */
function eraseDividers({ width, height, values }: Ink): void {
  for (let x = 0; x < width; x++) {
    const column = Array.from({ length: height }, (_, y) => values[y * width + x]!);
    const shade = median(column);
    // A stroke of a letter over a line that shines through is stronger than the line.
    const even = column.filter((value) => Math.abs(value - shade) < FAINT);
    if (shade > FAINT && even.length >= height * 0.85)
      for (let y = 0; y < height; y++) values[y * width + x] = 0;
  }
}

/** The middle of the digits' rows. A shape that touches only their edge hides no digit. */
const coreOf = (digits: Box, left: number, right: number): Box => ({
  left,
  right,
  top: digits.top + heightOf(digits) * 0.15,
  bottom: digits.bottom - heightOf(digits) * 0.15,
});

/** Those rows around the spot's middle in which many more strokes begin than in the rows beyond. */
function rowsOfDigits({ width, height, values }: Ink, spot: Box, lineYs: number[]): Box {
  const strokes = Array.from({ length: height }, (_, y) => {
    const row = values.subarray(y * width + spot.left, y * width + Math.min(width, spot.right));
    return row.filter((value, x) => value > INKED && (row[x - 1] ?? 0) <= INKED).length;
  });
  const floor = median([...strokes.slice(0, Math.max(0, spot.top - 2)), ...strokes.slice(spot.bottom + 2)]);
  const least = floor + (median(strokes.slice(spot.top, spot.bottom)) - floor) * 0.36;
  let [top, bottom] = [Math.floor(middleOf(spot)), Math.floor(middleOf(spot))];
  // Where the line runs through the text, little is left of either.
  const goesOn = (y: number) =>
    strokes[y]! > least ||
    lineYs.some(
      (line) => Math.abs(y + 0.5 - line) <= 2.5 && Math.abs(line - middleOf(spot)) < heightOf(spot) * 0.3,
    );
  while (goesOn(top - 1)) top--;
  while (goesOn(bottom)) bottom++;
  return { ...spot, top, bottom };
}

const leavesRows = ({ top, bottom }: Box, digits: Box): boolean =>
  digits.top - top > heightOf(digits) * ABOVE || bottom - digits.bottom > heightOf(digits) * BELOW;

/** The columns of candles, which come in from above or below. */
function findBars({ width, height, values }: Ink, digits: Box): Box[] {
  const bars: Box[] = [];
  for (let left = 0; left < width; left++)
    for (let top = 0, bottom = 0; top < height; top = bottom) {
      const value = values[top * width + left]!;
      while (bottom < height && values[bottom * width + left] === value) bottom++;
      if (value > INKED && bottom - top > 2) bars.push({ left, right: left + 1, top, bottom });
    }
  return bars.filter((bar) => leavesRows(bar, digits));
}

/** Erases a line above or below the digits, and leaves what crosses it. */
function eraseLine({ width, height, values }: Ink, lineY: number, digits: Box): void {
  const rowAt = (y: number) => values.subarray(y * width, (y + 1) * width);
  const near = Array.from({ length: height - 2 }, (_, y) => y + 1).filter(
    (y) => Math.abs(y + 0.5 - lineY) <= 2.5 && (y < digits.top || y >= digits.bottom),
  );
  const marked = near.map((y) => rowAt(y).filter((value) => value > FAINT).length);
  const most = Math.max(...marked);
  const rows = near.filter((_, index) => marked[index]! > most * 0.25);
  if (most < width * 0.12) return;
  const [above, below] = [rowAt(rows[0]! - 1), rowAt(rows.at(-1)! + 1)];
  for (const y of rows) rowAt(y).set(rowAt(y).map((value, x) => Math.min(value, above[x]!, below[x]!)));
}

/** The letters that follow on each other through the place of the digits. */
function chainOf(letters: Box[], digits: Box): Box | undefined {
  const chains: Box[] = [];
  for (const letter of letters.toSorted((a, b) => a.left - b.left)) {
    const chain = chains.at(-1);
    if (chain && letter.left - chain.right < heightOf(digits) * MAX_BLANK) grow(chain, letter);
    else chains.push({ ...letter });
  }
  const shared = (chain: Box) => Math.min(chain.right, digits.right) - Math.max(chain.left, digits.left);
  return chains.filter((chain) => shared(chain) > 0).sort((a, b) => shared(b) - shared(a))[0];
}

function beginsFlat({ width, values }: Ink, text: Box, digits: Box): boolean {
  const size = heightOf(digits);
  for (let x = text.left; x < text.left + size * 0.3; x++)
    for (let y = digits.top; y < digits.bottom; y++)
      if (values[y * width + x]! > INKED && Math.abs(y + 0.5 - digits.top - size * 0.56) > size * 0.2)
        return false;
  return true;
}

/** The last mark before a text, however faint, may be a minus as well as the end of a line of the same colour. */
function signBefore(surface: Surface, text: Box, digits: Box, lineYs: number[]): Box | "none" | "doubtful" {
  const size = heightOf(digits);
  const inset = Math.round(size * 0.2);
  const strip = { left: 0, right: text.left, top: digits.top + inset, bottom: digits.bottom - inset + 1 };
  const [sign, before, third] = wordsOf(surface, { ...strip, ground: 0 }, 0.01, INKED)
    .map((mark) => ({ ...mark, right: mark.right - 1, bottom: mark.bottom - 1 }))
    .reverse();
  if (!sign || text.left - sign.right > size * 1.2) return "none";
  const isClinging = text.left - sign.right < size * 0.3;
  const isLevel = (y: number) => Math.abs(middleOf(sign) - y) <= 1 + size * 0.15;
  const isLong = (mark: Box) => widthOf(mark) > size * 1.2 || mark.left === 0;
  const isOnLine =
    lineYs.some(isLevel) || (before && sign.left - before.right < size && isLevel(middleOf(before)));
  if (isLong(sign)) return isOnLine && !isClinging ? "none" : "doubtful";
  const isDash = third && widthOf(sign) <= widthOf(before!) + 1;
  if (isOnLine && isDash && !isClinging) return "none";
  const isFlat = heightOf(sign) <= 1 + size * 0.25 && widthOf(sign) > heightOf(sign);
  return isFlat && (!isOnLine || (before && isLong(before))) ? sign : "doubtful";
}
