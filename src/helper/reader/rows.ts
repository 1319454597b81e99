import { type Label, parseLabel } from "./labels.ts";
import { type Line, lineOfRow } from "./lines.ts";
import { type Box, contrast, heightOf, hueOf, middleOf, type Surface, widthOf } from "./surface.ts";
import { cutIntoCells, MAX_CELL_GAP } from "./text/cells.ts";
import { isCrossed, isTouched, type Phrase } from "./text/phrases.ts";
import type { Text, TextReader } from "./text/textReader.ts";

/** In heights of the text. */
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

export function readRows(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
  { symbol, axis }: { symbol?: string; axis?: Box },
): Row[] {
  const isInChart = ({ left, right }: Box) => !axis || right <= axis.left || left >= axis.right;
  const rowOf = (own: Phrase[], anchor: Phrase, line: Line): Row | undefined => {
    const cells = own.flatMap((phrase) => {
      const text = reader.read(surface, phrase, 2);
      return text
        ? { ...phrase, ...text, isFilled: contrast(phrase.ground, line.ground) > FILL_CONTRAST }
        : [];
    });
    if (cells.length === 0) return undefined;
    const box = { left: own[0]!.left, right: own.at(-1)!.right, top: anchor.top, bottom: anchor.bottom };
    return { ...box, line, cells, label: labelOf(surface, cells, symbol) };
  };
  const inLabel = (anchor: Phrase, line: Line) => {
    const cells = cutIntoCells(surface, anchor).filter(
      (cell) => isInChart(cell) && isBoxed(surface, cell, line),
    );
    const [main] = cells
      .filter(({ left, right }) => left < anchor.right && right > anchor.left)
      .sort((a, b) => widthOf(b) - widthOf(a));
    if (!main || !reader.read(surface, main, 2)) return undefined;
    return rowOf(
      neighbours(
        main,
        cells.filter((cell) => isLevel(cell, main)),
      ),
      main,
      line,
    );
  };
  let free = phrases.filter(isInChart);
  const sideBySide = (anchor: Phrase, line: Line) => {
    if (!reader.read(surface, anchor, 2)) return undefined;
    // Candles beside a label are no part of it.
    const needsBox = isBoxed(surface, anchor, line);
    const level = free.filter(
      (phrase) => isLevel(phrase, anchor) && (!needsBox || isBoxed(surface, phrase, line)),
    );
    const apart = level.filter(
      (phrase) => phrase === anchor || !level.some((other) => isPartOf(phrase, other)),
    );
    return rowOf(neighbours(anchor, apart), anchor, line);
  };

  const rows: Row[] = [];
  for (const anchor of free.toSorted((a, b) => widthOf(b) - widthOf(a))) {
    const shape = widthOf(anchor) / heightOf(anchor);
    // A size on a coloured ground may be all that was found of its label.
    const isNarrow = shape < MIN_AMOUNT_WIDTH && hueOf(anchor.ground) === undefined;
    if (isNarrow || shape > MAX_CELL_WIDTH || rows.length >= MAX_ROWS) continue;
    const line = free.includes(anchor) && lineOfRow(surface, anchor);
    if (!line) continue;
    const first = inLabel(anchor, line);
    const second = isWhole(first) ? undefined : sideBySide(anchor, line);
    const row = isWhole(second) ? second : (first ?? second);
    if (!row) continue;
    // A row that makes no sense may have been seen from a bad place: its other phrases get their turn.
    if (isWhole(row)) free = free.filter((phrase) => !overlaps(phrase, row));
    const earlier = rows.findIndex((other) => overlaps(other, row));
    if (earlier < 0) rows.push(row);
    else if (isWhole(row) && !isWhole(rows[earlier])) rows[earlier] = row;
  }
  return rows;
}

const overlaps = (box: Box, row: Box): boolean =>
  box.right > row.left && box.left < row.right && middleOf(box) > row.top && middleOf(box) < row.bottom;

function isWhole(row: Row | undefined): boolean {
  if (!row || typeof row.label === "string") return false;
  const { size, amount, words } = row.label;
  return [size, amount, words[0]].filter(Boolean).length >= 2;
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
      // It may be dashed.
      (y) =>
        [left - 2, ((left + right) >> 1) - 2, right - 3].every((x) =>
          [0, 1, 2, 3, 4].some((step) => contrast(surface.at(x + step, y), ground) > 30),
        ),
    );
  return contrast(ground, line.ground) > 30 || (hasBorder(top - 2, -1) && hasBorder(bottom - 1, 1));
}

function labelOf(surface: Surface, cells: Row["cells"], symbol?: string): Label | string {
  const label = parseLabel(
    cells.map(({ text, isSure }) => (isSure ? text : "")),
    symbol,
  );
  if (typeof label === "string") return label;
  const used = [label.size, label.amount].flatMap((part) => (part ? cells[part.cell]! : []));
  if (used.some((cell) => isCrossed(surface, cell) || isTouched(surface, cell)))
    return "something covers a part of it";
  // Buttons with pictures are narrow, candles are of another height, and both stand outside the size and the amount.
  const isText = (cell: Box) =>
    (widthOf(cell) > heightOf(cell) * MIN_AMOUNT_WIDTH &&
      (used.length === 0 || used.some(({ top }) => Math.abs(top - cell.top) < heightOf(cell) * 0.2))) ||
    (used.some(({ left }) => left < cell.left) && used.some(({ left }) => left > cell.left));
  return cells.some((cell) => !cell.isSure && isText(cell)) ? "a part of it is not legible" : label;
}
