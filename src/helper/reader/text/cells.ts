import {
  type Box,
  type Colour,
  commonest,
  contrast,
  grow,
  heightOf,
  middleOf,
  type Surface,
  widthOf,
} from "../picture/surface.ts";
import { MAX_GAP, MIN_LETTER_HEIGHT, type Phrase, shareOfRow, wordsOf } from "./phrases.ts";

/** Less than this is a ground's gradient, or shines through it. */
export const INK_CONTRAST = 40;
/** For a label that candles shine through more strongly. */
export const STRONG_INK_CONTRAST = 70;
/** In heights of the text. */
const [MAX_CELL_GAP, ICON_GAP] = [4, 0.5];

/** A phrase with the least contrast that counts as its ink. */
type Part = Phrase & { least: number };

/** The rows inside a label, and among them those of its text. */
interface Band {
  top: number;
  bottom: number;
  text: Box;
}

/**
 * The texts of the label that `phrase` stands in, left to right, found column by column. This also finds the letters
 * that stand so close to a border that their edges are one with it.
 */
export function cutIntoCells(surface: Surface, phrase: Phrase, least: number): Phrase[] {
  const seed = rowsOfLetters(surface, { ...phrase, least, ground: groundOf(surface, phrase) });
  const band = bandAround(surface, seed);
  const [own, ...before] = walk(surface, band, seed, -1);
  const [rest, ...after] = walk(surface, band, seed, 1);
  return [...before.reverse(), { ...own!, right: rest!.right }, ...after].flatMap(
    (cell) => withRowsOfInk(surface, band, cell) ?? [],
  );
}

/** Parts an icon from the text behind it: it is as wide as high, and higher than the letters. */
export function partIcon(surface: Surface, phrase: Phrase): { icon: Phrase; text: Phrase } | undefined {
  const [icon, text, ...others] = wordsOf(surface, phrase, ICON_GAP);
  if (!icon || !text) return undefined;
  for (const word of others) grow(text, word);
  const isIcon = widthOf(icon) > heightOf(icon) * 0.8 && heightOf(icon) > heightOf(text) * 1.1;
  return isIcon ? { icon, text } : undefined;
}

/**
 * Parts the size from the amount by a "|" where the blank between them is wide, as in "-2   427.50 USD": a blank
 * between thousands is no wider than the others.
 */
export function partSize(surface: Surface, phrase: Phrase, text: string): string {
  if (!/^[+-]?\d+ \d/.test(text)) return text;
  const letters = wordsOf(surface, phrase, 0.05, INK_CONTRAST);
  const gaps = letters.slice(1).map(({ left }, index) => left + 1 - letters[index]!.right);
  const narrowest = gaps.toSorted((a, b) => b - a)[text.split(" ").length - 2] ?? 0;
  const first = gaps.find((gap) => gap >= narrowest) ?? 0;
  const isWide = first > narrowest * 1.8 && first > heightOf(phrase) * 0.7;
  return isWide ? text.replace(" ", " | ") : text;
}

/** The phrase cut down to its letters' rows, without a divider or a piece of the border. */
function rowsOfLetters(surface: Surface, phrase: Part): Part {
  const hasLetters = (y: number) => shareOfRow(surface, phrase, y, phrase.least) > 0.07;
  let [top, bottom] = [Math.floor(middleOf(phrase)), Math.floor(middleOf(phrase))];
  while (top > phrase.top && hasLetters(top - 1)) top--;
  while (bottom < phrase.bottom - 2 && hasLetters(bottom + 1)) bottom++;
  return bottom + 2 - top >= MIN_LETTER_HEIGHT ? { ...phrase, top, bottom: bottom + 2 } : phrase;
}

/** The rows around a text, up to a border, solid or dashed, or another ground. */
function bandAround(surface: Surface, seed: Part): Band {
  const reach = heightOf(seed) * 0.45;
  const isFree = (y: number) => shareOfRow(surface, seed, y, seed.least) < 0.33;
  let [top, bottom] = [seed.top, seed.bottom - 1];
  while (seed.top - top < reach && isFree(top - 1)) top--;
  while (bottom + 1 - seed.bottom < reach && isFree(bottom)) bottom++;
  return { top, bottom, text: seed };
}

/** The cells from the seed in one direction, its own first, as far as high strokes follow: a line, too, has flat ones. */
function walk(surface: Surface, band: Band, seed: Part, direction: number): Part[] {
  const size = heightOf(seed);
  const start = (seed.left + seed.right) >> 1;
  const look = Math.round(size * 0.6);
  const ahead = (x: number) =>
    direction < 0 ? { left: x - look, right: x } : { left: x + 1, right: x + 1 + look };
  let cell: Part | undefined = { ...seed, left: start, right: start + 1 };
  const cells = [cell];
  let { ground } = seed;
  let inner = band;
  let [lastInk, lastStroke] = [start, start];
  for (let x = start; x > 0 && x < surface.width; x += direction) {
    const gap = Math.abs(x - lastInk);
    if (Math.abs(x - lastStroke) > size * MAX_CELL_GAP) break;
    const column = columnAt(surface, inner, x, ground, seed.least);
    if (column === "wall" || gap > size * MAX_GAP) cell = undefined;
    if (column === "wall") {
      ground = groundOf(surface, { ...band, ...ahead(x) });
      // The next box may begin a little lower: its edge is no wall around each of its letters.
      inner = bandAround(surface, { ...seed, ...ahead(x), ground });
    }
    if (column === "stroke") lastStroke = x;
    else if (column !== "flat") continue;
    if (!cell) {
      cell = { ...seed, left: x, right: x + 2, ground };
      cells.push(cell);
    }
    cell.left = Math.min(cell.left, x);
    cell.right = Math.max(cell.right, x + 2);
    lastInk = x;
  }
  return cells;
}

function columnAt(surface: Surface, { top, bottom, text }: Band, x: number, ground: Colour, least: number) {
  const covered = (from: number, to: number) => (from < to ? surface.covered(x, from, to, ground, least) : 0);
  const whole = covered(top, bottom);
  if (whole === 0) return "blank";
  const reach = reachOf(text);
  const outside = covered(top, reach.top) + covered(reach.bottom, bottom);
  // The stroke of a "$" reaches far, but not from border to border.
  const isThrough = whole > 0.7 && covered(top, top + 1) > 0 && covered(bottom - 1, bottom) > 0;
  const ink = covered(text.top, text.bottom - 1);
  // The label's round corner may hang over the last digit.
  const isAtCorner = ink > 0 && covered(reach.top, text.top) + covered(text.bottom - 1, reach.bottom) === 0;
  if (isThrough || (outside > 0 && !isAtCorner)) return "wall";
  return ink > 0.35 ? "stroke" : ink > 0 ? "flat" : "blank";
}

/** The rows that an accent, a "$" or a comma may take. */
const reachOf = (text: Box) => ({
  top: text.top - Math.round(heightOf(text) * 0.2),
  bottom: text.bottom - 1 + Math.round(heightOf(text) * 0.33),
});

function groundOf(surface: Surface, { left, top, right, bottom }: Box): Colour {
  const step = 1 + ((right - left) >> 5);
  const colours: Colour[] = [];
  for (let y = top; y < bottom; y++) for (let x = left; x < right; x += step) colours.push(surface.at(x, y));
  return commonest(colours)!;
}

/** The cell cut down to its rows with ink; nothing for dashes of a line or a border. */
function withRowsOfInk(surface: Surface, band: Band, cell: Part): Phrase | undefined {
  const reach = reachOf(band.text);
  const rows: number[] = [];
  for (let y = Math.max(band.top, reach.top); y < Math.min(band.bottom, reach.bottom); y++)
    for (let x = cell.left; x < cell.right - 1 && rows.at(-1) !== y; x++)
      if (contrast(surface.at(x, y), cell.ground) > cell.least) rows.push(y);
  return rows.length > heightOf(band.text) * 0.45 && widthOf(cell) - 1 > rows.length * 0.22
    ? { ...cell, top: rows[0]!, bottom: rows.at(-1)! + 2 }
    : undefined;
}
