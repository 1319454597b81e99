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
  length: number;
}

/** The line that a row of labels stands on, or just above. */
export function lineOfRow(surface: Surface, row: Box): Line | undefined {
  const size = heightOf(row);
  const beside = (y: number) => [
    trace(surface, y, row.left - size * 30, row.left - 2, size),
    trace(surface, y, row.right + 2, row.right + size * 30, size),
  ];
  // A few strokes in a row may be a text's.
  const level = rowsAround(middleOf(row), size * 0.42)
    .flatMap(beside)
    .filter((line) => line && (line.isSolid || line.length >= size * 6));
  const through = longest(level, size * 2.5);
  if (through) return through;
  const below = longest(rowsAround(row.bottom + size * 0.4, size * 0.45).flatMap(beside), size * 12);
  // The grey line below a text is a table's, and a label's own border goes no further than the label.
  return below && hueOf(below.colour) !== undefined ? below : undefined;
}

/** Whether a line like this one still crosses the picture near `y`. */
export function hasLineLike(surface: Surface, line: Line, y: number, textHeight: number): boolean {
  return rowsAround(y, textHeight * 0.4).some((row) => {
    const found = trace(surface, row, 0, surface.width, textHeight, line.colour);
    return found?.isSolid === line.isSolid && found.length >= Math.min(line.length, textHeight * 30) * 0.5;
  });
}

function rowsAround(middle: number, reach: number): number[] {
  const first = Math.floor(middle - reach);
  return Array.from({ length: Math.ceil(middle + reach) - first }, (_, index) => first + index);
}

function longest(found: (Line | undefined)[], least: number): Line | undefined {
  const lines = found.filter((line): line is Line => line !== undefined && line.length >= least);
  const weight = (line: Line) => line.length * contrast(line.colour, line.ground) * (line.isSolid ? 3 : 1);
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
  const { colours, width } = surface;
  if (y < reach * 2 || y >= surface.height - reach * 2) return undefined;
  // Another line may run close by: two of three places on each side decide.
  const differs = (x: number, colour: Colour, side: number) =>
    [reach, reach + 2, reach * 2 + 1].filter(
      (step) => contrast(surface.at(x, y + step * side), colour) > LINE_CONTRAST,
    ).length >= 2;
  const points: number[] = [];
  for (let x = Math.max(0, from); x < Math.min(width, to); x++) {
    const colour = colours[y * width + x]!;
    if (colour === colours[(y - reach) * width + x] && colour === colours[(y + reach) * width + x]) continue;
    if (differs(x, colour, -1) && differs(x, colour, 1) && (wanted === undefined || alike(colour, wanted)))
      points.push(x);
  }
  if (points.length < size * 0.6) return undefined;
  const colour = commonest(points.map((x) => surface.at(x, y)))!;
  const ground = commonest(points.flatMap((x) => [surface.at(x, y - reach * 2), surface.at(x, y + reach)]))!;
  const strength = contrast(colour, ground);

  let best = { start: 0, length: 0, inked: 0, bare: 0 };
  let stretch = { start: 0, inked: 0, bare: 0 };
  let gap = Number.POSITIVE_INFINITY;
  for (let x = points[0]!; x <= points.at(-1)!; x++) {
    if ([-reach, reach].some((step) => contrast(surface.at(x, y + step), ground) > LINE_CONTRAST)) continue;
    if (contrast(surface.at(x, y), colour) > strength * 0.5) {
      gap += 1;
      continue;
    }
    stretch =
      gap > size * 1.2
        ? { start: x, inked: 1, bare: 0 }
        : { ...stretch, inked: stretch.inked + 1, bare: stretch.bare + gap };
    gap = 0;
    if (stretch.inked > best.inked) best = { ...stretch, length: x - stretch.start + 1 };
  }
  const { start, length, inked, bare } = best;
  // The strokes of words beside the row are no line: they cover much of the way, and differ in their colours.
  const exact = points.filter(
    (x) => x >= start && x < start + length && contrast(surface.at(x, y), colour) < 12,
  ).length;
  const isOpen = inked + bare >= length * 0.8 || exact >= size * 5;
  return isOpen && inked >= bare * 0.2
    ? { y: y + 0.5, colour, ground, isSolid: bare < inked * 0.12, length }
    : undefined;
}
