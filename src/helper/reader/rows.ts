import { type Label, parseLabel } from "./labels.ts";
import { type Line, lineOfRow } from "./lines.ts";
import { type Box, contrast, heightOf, middleOf, type Surface, widthOf } from "./surface.ts";
import { isObscured, type Phrase } from "./text/phrases.ts";
import type { Text, TextReader } from "./text/textReader.ts";

/** In heights of the text. */
const MAX_CELL_GAP = 4;
const MIN_AMOUNT_WIDTH = 1.6;
const MAX_CELL_WIDTH = 36;
const MAX_ROWS = 24;
const FILL_CONTRAST = 48;

/** Labels side by side on a horizontal line. */
export interface Row extends Box {
  line: Line;
  cells: (Phrase & Text & { isFilled: boolean })[];
  /** Or why it is none. */
  label: Label | string;
}

export function readRows(surface: Surface, phrases: Phrase[], reader: TextReader, symbol?: string): Row[] {
  const rows: Row[] = [];
  const free = new Set(phrases);
  for (const anchor of phrases.toSorted((a, b) => widthOf(b) - widthOf(a))) {
    const shape = widthOf(anchor) / heightOf(anchor);
    if (!free.has(anchor) || shape < MIN_AMOUNT_WIDTH || shape > MAX_CELL_WIDTH || rows.length >= MAX_ROWS)
      continue;
    const line = lineOfRow(surface, anchor);
    if (!line || !reader.read(surface, anchor, 2)) continue;
    // Candles beside a label are no part of it.
    const needsBox = isBoxed(surface, anchor, line);
    const level = [...free].filter(
      (phrase) => isLevel(phrase, anchor) && (!needsBox || isBoxed(surface, phrase, line)),
    );
    const own = neighbours(
      anchor,
      level.filter((phrase) => phrase === anchor || !level.some((other) => isPartOf(phrase, other))),
    );
    for (const phrase of own) free.delete(phrase);
    const cells = own.flatMap((phrase) => {
      const text = reader.read(surface, phrase, 2);
      return text
        ? { ...phrase, ...text, isFilled: contrast(phrase.ground, line.ground) > FILL_CONTRAST }
        : [];
    });
    const box = { left: own[0]!.left, right: own.at(-1)!.right, top: anchor.top, bottom: anchor.bottom };
    rows.push({ ...box, line, cells, label: labelOf(surface, cells, symbol) });
  }
  return rows;
}

function isLevel(phrase: Box, anchor: Box): boolean {
  const ratio = heightOf(phrase) / heightOf(anchor);
  return (
    ratio > 0.55 && ratio < 1.5 && Math.abs(middleOf(phrase) - middleOf(anchor)) <= heightOf(anchor) * 0.25
  );
}

/** The inside of a large "0", or half of a "%", may have been taken for a phrase. */
const isPartOf = (phrase: Box, other: Box): boolean =>
  widthOf(phrase) < widthOf(other) && phrase.left >= other.left && phrase.right <= other.right;

/** The phrases that follow closely on each other to both sides of the anchor, left to right. */
function neighbours(anchor: Phrase, level: Phrase[]): Phrase[] {
  const isClose = (index: number) =>
    level[index] &&
    level[index + 1] &&
    level[index + 1]!.left - level[index]!.right <= heightOf(anchor) * MAX_CELL_GAP;
  let [first, last] = [level.indexOf(anchor), level.indexOf(anchor)];
  while (isClose(first - 1)) first--;
  while (isClose(last)) last++;
  return level.slice(first, last + 1);
}

/** It has a ground of its own, or a border above and below. */
function isBoxed(surface: Surface, phrase: Phrase, line: Line): boolean {
  const { left, right, top, bottom, ground } = phrase;
  const hasBorder = (from: number, direction: number) =>
    Array.from({ length: Math.ceil(heightOf(phrase) * 1.3) }, (_, step) => from + step * direction).some(
      (y) => [left - 2, (left + right) >> 1, right + 1].every((x) => contrast(surface.at(x, y), ground) > 30),
    );
  return contrast(ground, line.ground) > 30 || (hasBorder(top - 1, -1) && hasBorder(bottom - 1, 1));
}

function labelOf(surface: Surface, cells: Row["cells"], symbol?: string): Label | string {
  const label = parseLabel(
    cells.map(({ text, isSure }) => (isSure ? text : "")),
    symbol,
  );
  if (typeof label === "string") return label;
  const used = [label.size, label.amount].flatMap((part) => (part ? cells[part.cell]! : []));
  if (used.some((cell) => isObscured(surface, cell))) return "something covers a part of it";
  // Buttons with pictures are narrow, and stand outside the size and the amount.
  const isText = (cell: Box) =>
    widthOf(cell) > heightOf(cell) * MIN_AMOUNT_WIDTH ||
    (used.some(({ left }) => left < cell.left) && used.some(({ left }) => left > cell.left));
  return cells.some((cell) => !cell.isSure && isText(cell)) ? "a part of it is not legible" : label;
}
