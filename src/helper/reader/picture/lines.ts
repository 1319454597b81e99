import type { Phrase } from "../text/phrases.ts";
import {
  alike,
  type Box,
  type Colour,
  commonest,
  contrast,
  heightOf,
  hueOf,
  middleOf,
  type Surface,
} from "./surface.ts";

/** Grid lines stay below this. */
const LINE_CONTRAST = 44;

export interface Line {
  /** Its middle, from the picture's top. */
  y: number;
  colour: Colour;
  /** What it is drawn on. */
  ground: Colour;
  isSolid: boolean;
  left: number;
  length: number;
}

/** The line that a text stands on or beside, in the same chart. */
export function lineOfRow(
  surface: Surface,
  row: Phrase,
  hints: Hints,
  { left, right }: Pick<Box, "left" | "right">,
): Line | undefined {
  const size = heightOf(row);
  const beside = (middle: number, reach: number) =>
    rowsAround(middle, reach)
      .filter((y) => hints.has(y))
      .flatMap((y) =>
        [
          trace(surface, y, Math.max(left, row.left - size * 30), row.left - 2, size),
          trace(surface, y, row.right + 2, Math.min(right, row.right + size * 30), size),
        ].filter((line) => line !== undefined),
      );
  // A short dashed line may be the strokes of a text.
  const level = beside(middleOf(row), size * 0.42).filter((line) => line.isSolid || line.length >= size * 6);
  const hasHue = hueOf(row.ground) !== undefined;
  const isOwn = ({ colour }: Line) => hasHue && contrast(colour, row.ground) < 12;
  const own =
    longest(level.filter(isOwn), size * 2.5) ??
    // Labels that crowd each other at the axis are pushed off their lines.
    (hasHue ? longest(beside(middleOf(row), size * 2.2).filter(isOwn), size * 20) : undefined);
  const through = longest(level, size * 2.5);
  // A dotted line in the label's colour may be the last price's, as both are red for a fall: a solid one goes first.
  return own && (own.isSolid || !through?.isSolid) ? own : through;
}

/** The rows of pixels that may hold a line, with how often a glance along them met it. */
export type Hints = Map<number, number>;

export function findHints({ colours, width, height }: Surface): Hints {
  const hints: Hints = new Map();
  for (let y = 4; y < height - 4; y++) {
    // Uneven steps fall into no pattern of dots, and meet each of its colours again after a few.
    let [count, last, second, third] = [0, 0, 0, 0];
    for (let x = 0, step = 6; x < width; x += step) {
      const at = y * width + x;
      step = 13 - step;
      const colour = colours[at]!;
      const [above, below] = [colours[at - 4 * width]!, colours[at + 4 * width]!];
      // One of the two is enough: at the other, another line may run close by. Within a candle, the row between has its
      // colour, too.
      if (colour === above && colour === colours[at - 2 * width]) continue;
      if (colour === below && colour === colours[at + 2 * width]) continue;
      if (Math.max(contrast(colour, above), contrast(colour, below)) <= LINE_CONTRAST) continue;
      if (colour === last || colour === second || colour === third) count++;
      [last, second, third] = [colour, last, second];
    }
    if (count > 2) hints.set(y, count);
  }
  return hints;
}

/** The long lines, the plainest first. */
export function findLines(surface: Surface, hints: Hints, size: number): Line[] {
  const lines = [...hints]
    .flatMap(([y, count]) => (count > size * 0.6 && trace(surface, y, 0, surface.width, size)) || [])
    .filter(({ length }) => length >= size * 12);
  // The soft edges of a line are paler lines beside it.
  const around = ({ y }: Line) => lines.filter((other) => Math.abs(other.y - y) <= 2);
  const merged = lines.map((line) => longest(around(line), 0)!);
  return merged
    .filter((line, index) => line.y !== merged[index - 1]?.y)
    .sort((a, b) => weight(b) - weight(a));
}

/** Whether a line like this one still crosses these rows, perhaps under the dashes of a crosshair. */
export function hasLineLike(surface: Surface, line: Line, rows: number[], textHeight: number): boolean {
  return rows.some((row) => {
    const found = trace(surface, row, 0, surface.width, textHeight, line.colour);
    if (!found || found.length < seenLength(line, textHeight)) return false;
    // On the same ground it is as strong as before, unlike the pale bars of a volume profile.
    const strengthOf = ({ colour, ground }: Line) => contrast(colour, ground);
    if (contrast(found.ground, line.ground) < 12 && strengthOf(found) < strengthOf(line) * 0.4) return false;
    return found.isSolid || !line.isSolid || hasNoGaps(surface, found);
  });
}

/** A line counts as seen where so much of it shows. */
export const seenLength = ({ length }: Line, textHeight: number): number =>
  Math.min(length, textHeight * 30) * 0.5;

function hasNoGaps(surface: Surface, { y, left, length, colour, ground }: Line): boolean {
  const row = surface.row(Math.floor(y), left, left + length);
  // Between close dots, a little of their colour shows.
  return row.filter((each) => contrast(each, ground) > contrast(colour, ground) / 3).length > length * 0.88;
}

export function rowsAround(middle: number, reach: number): number[] {
  const first = Math.floor(middle - reach);
  return Array.from({ length: Math.ceil(middle + reach) - first }, (_, index) => first + index);
}

const weight = (line: Line) => line.length * contrast(line.colour, line.ground) * (line.isSolid ? 3 : 1);

function longest(found: Line[], least: number): Line | undefined {
  const lines = found.filter(({ length }) => length >= least);
  const best = lines.sort((a, b) => weight(b) - weight(a))[0];
  if (!best) return undefined;
  const rows = lines.filter(
    (line) =>
      weight(line) > weight(best) * 0.7 && Math.abs(line.y - best.y) <= 2 && alike(line.colour, best.colour),
  );
  return { ...best, y: rows.reduce((sum, { y }) => sum + y, 0) / rows.length };
}

/** The longest stretch of a thin line in one row of pixels; dashes and crossing candles do not end it. */
function trace(
  surface: Surface,
  y: number,
  from: number,
  to: number,
  size: number,
  wanted?: Colour,
): Line | undefined {
  const reach = Math.max(3, Math.round(size * 0.25));
  // Another line may run close by: two of three places on each side decide.
  const [near, next, far] = [reach, reach + 2, reach * 2 + 1];
  const { colours, width } = surface;
  if (y < far || y >= surface.height - far) return undefined;
  // One that is known by its hue is no grid line, and may be fainter, as on a darkened page.
  const least = wanted === undefined || hueOf(wanted) === undefined ? LINE_CONTRAST : LINE_CONTRAST * 0.9;
  const standsOut = (x: number, step: number, colour: Colour) =>
    contrast(colours[(y + step) * width + x]!, colour) > least;
  const differs = (x: number, colour: Colour, side: number) => {
    const isOther = standsOut(x, near * side, colour);
    return isOther === standsOut(x, next * side, colour) ? isOther : standsOut(x, far * side, colour);
  };
  const points: number[] = [];
  for (let x = Math.max(0, from); x < Math.min(width, to); x++) {
    const colour = colours[y * width + x]!;
    if (colour === colours[(y - reach) * width + x] && colour === colours[(y + reach) * width + x]) continue;
    if (differs(x, colour, -1) && differs(x, colour, 1) && (wanted === undefined || alike(colour, wanted)))
      points.push(x);
  }
  if (points.length < size * 0.6) return undefined;
  const some = points.filter((_, index) => index % (1 + (points.length >> 6)) === 0);
  const colour = commonest(some.map((x) => surface.at(x, y)))!;
  const ground = commonest(
    some.flatMap((x) => [-reach * 2, -next, reach].map((step) => surface.at(x, y + step))),
  )!;
  const strength = contrast(colour, ground);
  // What was found is no line but the gaps between the digits of a tag.
  if (strength < LINE_CONTRAST / 2) return undefined;

  let best = { start: 0, length: 0, inked: 0, bare: 0 };
  let stretch = best;
  let gap = Number.POSITIVE_INFINITY;
  for (let x = points[0]!; x <= points.at(-1)!; x++) {
    if (differs(x, ground, -1) || differs(x, ground, 1)) continue;
    if (contrast(surface.at(x, y), colour) > strength * 0.5) {
      gap += 1;
      continue;
    }
    if (gap > size * 1.2) stretch = { start: x, length: 0, inked: 0, bare: 0 };
    else stretch.bare += gap;
    stretch.inked += 1;
    stretch.length = x - stretch.start + 1;
    gap = 0;
    if (stretch.inked > best.inked) best = stretch;
  }
  const { start, length, inked, bare } = best;
  const own = points.filter((x) => x >= start && x < start + length);
  // The strokes of words beside the row are no line: they cover much of the way, and differ in their colours.
  const exact = own.filter((x) => contrast(surface.at(x, y), colour) < 12).length;
  const isOpen = inked + bare >= length * 0.8 || exact >= size * 5;
  // The ground of a chart may look like a few texts that stand level with this row, on a darker one.
  if (!isOpen || inked < bare * 0.2 || own.length < inked * 0.3) return undefined;
  const along = Array.from({ length: 32 }, (_, at) => start + ((length * at) >> 5));
  const groundAt = (...rows: number[]) =>
    commonest(rows.flatMap((row) => along.map((x) => surface.at(x, y + row))))!;
  const [above, below] = [groundAt(-near, -next, -far), groundAt(near, next, far)];
  const step = contrast(above, below);
  const isEdgeOfBox = contrast(colour, above) <= step && contrast(colour, below) <= step;
  if (step > LINE_CONTRAST && isEdgeOfBox) return undefined;
  return { y: y + 0.5, colour, ground, isSolid: bare < inked * 0.12, left: start, length };
}
