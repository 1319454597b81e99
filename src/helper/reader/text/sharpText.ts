import type { Line } from "../picture/lines.ts";
import {
  type Box,
  type Colour,
  contrast,
  heightOf,
  meet,
  middleOf,
  Surface,
  widthOf,
} from "../picture/surface.ts";
import { type BareText, beginsFlat } from "./bareText.ts";
import { findBlots } from "./glyphs.ts";
import { mixOf } from "./liftInk.ts";
import { findPhrases, GRID_CONTRAST, type Phrase } from "./phrases.ts";

/** How far a text may go on beyond the phrase that was found of it, in heights. */
const REACH = 16;
/** Soft edges for each pixel of ink: smoothed letters have more. */
const MAX_SOFT = 0.12;
const MAX_COLOURS = 2;

/** A text without a box in letters that are not smoothed: whatever has another colour than they is none of it. */
export function sharpTextAt(
  picture: Surface,
  found: Phrase,
  chart: Box,
  lines: Line[],
): BareText | undefined {
  const { ground } = found;
  const colours = inksOf(picture, found, lines);
  if (colours.length === 0) return undefined;
  const size = heightOf(found);
  const area = {
    left: Math.max(chart.left, found.left - size * REACH),
    right: Math.min(chart.right, found.right + size * REACH),
    top: Math.max(0, found.top - size),
    bottom: Math.min(picture.height, found.bottom + size),
  };
  const [width, height] = [widthOf(area), heightOf(area)];
  const at = (x: number, y: number) => picture.at(area.left + x, area.top + y);
  const values = Uint8Array.from({ length: width * height }, (_, index) =>
    colours.includes(at(index % width, Math.floor(index / width))) ? 255 : 0,
  );
  const greys = Int32Array.from(values, (value) => value * 0x010101);
  const surface = new Surface({ width, height, pixels: new Uint8Array(greys.buffer) });
  const shared = ({ left, right }: Box) =>
    Math.min(right + area.left, found.right) - Math.max(left + area.left, found.left);
  const [phrase] = findPhrases(surface)
    .filter((each) => Math.abs(middleOf(each) + area.top - middleOf(found)) < size * 0.3)
    .sort((a, b) => shared(b) - shared(a));
  if (!phrase || shared(phrase) <= 0) return undefined;

  const isInk = (x: number, y: number) => values[y * width + x] === 255;
  // What is much paler than the letters is the chart's grid.
  const faintest = contrast(colours[0]!, ground) * 0.35;
  const isStrong = (x: number, y: number) => !isInk(x, y) && contrast(at(x, y), ground) > faintest;
  // A candle that only strokes of the text interrupt lies behind it. Any other may hide a part of it.
  const behind = new Set<Colour>();
  for (let x = phrase.left; x < phrase.right; x++) {
    const column = Array.from({ length: heightOf(phrase) - 1 }, (_, y) => at(x, phrase.top + y));
    const [candle, another] = new Set(column.filter((colour) => !colours.includes(colour)));
    if (candle !== undefined && another === undefined && column.some((colour) => colour !== candle))
      behind.add(candle);
  }
  const isCovered = (from: number, to: number, isCover = isStrong) => {
    for (let x = Math.max(0, from); x < Math.min(width, to); x++)
      for (let y = phrase.top; y < phrase.bottom - 1; y++)
        if (isCover(x, y) && !behind.has(at(x, y))) return true;
    return false;
  };
  const isAnything = (x: number, y: number) => isInk(x, y) || isStrong(x, y);
  const letters = findBlots({ width, height, values }, 0)
    .filter((blot) => meet(blot, phrase) && heightOf(blot) > heightOf(phrase) * 0.5)
    .map(heightOf)
    .sort((a, b) => b - a);
  // A candle in the text's own colour is taller than its letters.
  const isAmongCandles = letters.length === 0 || letters[0]! > letters[letters.length >> 2]! * 1.4;
  return {
    surface,
    phrase,
    unmarked: phrase,
    place: {
      left: phrase.left + area.left,
      right: phrase.right + area.left,
      top: phrase.top + area.top,
      bottom: phrase.bottom + area.top,
    },
    colours,
    isSigned: beginsFlat({ width, height, values }, phrase, phrase),
    isHidden: {
      before: isCovered(phrase.left - size, phrase.left, isAnything),
      within: isAmongCandles || isCovered(phrase.left, phrase.right),
      after: isCovered(phrase.right, phrase.right + size, isAnything),
      below: false,
    },
  };
}

/** The colours of its letters, none if they have soft edges. Those of the chart go on above or below the text. */
function inksOf(picture: Surface, { left, right, top, bottom, ground }: Phrase, lines: Line[]): Colour[] {
  const counts = new Map<Colour, number>();
  const ofChart = new Set<Colour>();
  for (let y = top - 3; y < bottom + 3; y++) {
    if (lines.some((line) => Math.abs(y + 0.5 - line.y) < 2)) continue;
    for (let x = left; x < right; x++) {
      const colour = picture.at(x, y);
      if (contrast(colour, ground) <= GRID_CONTRAST) continue;
      if (y >= top && y < bottom) counts.set(colour, (counts.get(colour) ?? 0) + 1);
      else if (y < top - 1 || y > bottom) ofChart.add(colour);
    }
  }
  const own = [...counts]
    .sort((a, b) => b[1] - a[1])
    .filter(([colour], rank) => rank === 0 || !ofChart.has(colour));
  const inks = own.slice(0, MAX_COLOURS).filter(([, count]) => count > own[0]![1] * 0.2);
  const sum = (some: [Colour, number][]) => some.reduce((total, [, count]) => total + count, 0);
  const soft = own.filter(
    ([colour]) =>
      !inks.some(([ink]) => ink === colour) && inks.some(([ink]) => mixOf(colour, ground, ink).miss < 10),
  );
  return sum(soft) <= sum(inks) * MAX_SOFT ? inks.map(([colour]) => colour) : [];
}
