import { type Chart, type Label, parseLabel } from "./labels.ts";
import type { Line } from "./lines.ts";
import type { PriceAxis } from "./priceAxis.ts";
import { type Box, type Colour, contrast, heightOf, middleOf, type Surface, widthOf } from "./surface.ts";
import { cutIntoCells, MAX_CELL_GAP } from "./text/cells.ts";
import { isCrossed, isTouched, type Phrase } from "./text/phrases.ts";
import type { Text, TextReader } from "./text/textReader.ts";

/** In heights of the text. */
export const MIN_AMOUNT_WIDTH = 1.6;
export const MAX_CELL_WIDTH = 36;
const FILL_CONTRAST = 48;

type Cell = Phrase & Text & { isFilled: boolean };

/** Labels side by side on a horizontal line. */
export interface Row extends Box {
  line: Line;
  cells: Cell[];
  /** Or why it is none. */
  label: Label | string;
}

/** What is known of the chart around its rows. */
export interface Setting {
  symbol?: string;
  axis?: PriceAxis;
}

/** Reads the boxed row on one line. */
export class RowReader {
  constructor(
    private readonly picture: Surface,
    private readonly line: Line,
    private readonly reader: TextReader,
    private readonly setting: Setting,
  ) {}

  /** The first way that gives a whole row. */
  readFrom(anchor: Phrase, others: Phrase[]): Row | undefined {
    let first: Row | undefined;
    for (const way of [() => this.inLabel(anchor), () => this.sideBySide(anchor, others)]) {
      const row = way();
      if (isWhole(row)) return row;
      first ??= row;
    }
    return first;
  }

  /** Column by column through the boxes of a label. */
  private inLabel(anchor: Phrase): Row | undefined {
    const cells = cutIntoCells(this.picture, anchor).filter((cell) => this.isCell(cell));
    const [main] = cells
      .filter(({ left, right }) => left < anchor.right && right > anchor.left)
      .sort((a, b) => widthOf(b) - widthOf(a));
    return main && this.boxed(main, cells);
  }

  private sideBySide(anchor: Phrase, others: Phrase[]): Row | undefined {
    const level = others.filter((phrase) => isLevel(phrase, anchor) && this.isCell(phrase));
    const apart = level.filter(
      (phrase) => phrase === anchor || !level.some((other) => isPartOf(phrase, other)),
    );
    return apart.includes(anchor) ? this.boxed(anchor, apart) : undefined;
  }

  private boxed(main: Phrase, phrases: Phrase[]): Row | undefined {
    const middle = this.read(main)?.middle;
    if (middle === undefined) return undefined;
    const cells = neighbours(
      main,
      phrases.filter((phrase) => isLevel(phrase, main)),
    )
      .flatMap((phrase) => this.read(phrase) ?? [])
      // Candles that are read as letters do not stand on the text's line.
      .filter((cell) => Math.abs(cell.middle - middle) <= heightOf(main) * 0.2);
    const isCovered = (cell: Phrase) => isTouched(this.picture, cell);
    const row = this.rowOf(main, cells, isCovered);
    if (isWhole(row) || !cells.some(({ isFilled }) => isFilled)) return row;
    // Beside a size on a filled ground, a lone "1" or "11" on none is a button's picture.
    const plain = this.rowOf(
      main,
      cells.filter(({ isFilled, text }) => isFilled || !/^1[14]?$/.test(text)),
      isCovered,
    );
    const size = typeof plain.label === "string" ? undefined : plain.label.size;
    return size && plain.cells[size.cell]!.isFilled ? plain : row;
  }

  private rowOf(main: Box, cells: Cell[], isCovered: (cell: Phrase) => boolean): Row {
    const { line, picture } = this;
    const label = labelOf(cells, chartAt(line, this.setting), (cell, isSize) => {
      return (
        isCovered(cell) ||
        isCrossed(picture, cell, cell.text) ||
        (isSize && mayBeLineEnd(picture, cell, line))
      );
    });
    const { top, bottom } = main;
    const [left, right] = [(cells[0] ?? main).left, (cells.at(-1) ?? main).right];
    return { left, top, right, bottom, line, label, cells };
  }

  private isCell(phrase: Phrase): boolean {
    return isInChart(phrase, this.line, this.setting.axis) && isBoxed(this.picture, phrase, this.line.ground);
  }

  private read(phrase: Phrase): Cell | undefined {
    const text = this.reader.read(this.picture, phrase);
    return (
      text && { ...phrase, ...text, isFilled: contrast(phrase.ground, this.line.ground) > FILL_CONTRAST }
    );
  }
}

export const chartAt = ({ y }: Line, { symbol, axis }: Setting): Chart => ({
  symbol,
  isPrice: (value) => axis !== undefined && Math.abs(value - axis.priceAt(y)) <= axis.toleranceAt(y) * 2,
});

/** A tag on the axis, or a list of quotes beyond it, may stand level with a line. */
export function isInChart({ left, right }: Box, line: Line, axis?: Box): boolean {
  return !axis || (line.left + line.length / 2 < axis.left ? right <= axis.left : left >= axis.right);
}

export function isWhole(row: Row | undefined): boolean {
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
function isBoxed(surface: Surface, phrase: Phrase, chartGround: Colour): boolean {
  const { left, right, top, bottom, ground } = phrase;
  const hasBorder = (from: number, direction: number) =>
    Array.from({ length: Math.ceil(heightOf(phrase) * 1.3) }, (_, step) => from + step * direction).some(
      // It may be dashed.
      (y) =>
        [left - 2, ((left + right) >> 1) - 2, right - 3].every((x) =>
          [0, 1, 2, 3, 4].some((step) => contrast(surface.at(x + step, y), ground) > 30),
        ),
    );
  return contrast(ground, chartGround) > 12 || (hasBorder(top - 2, -1) && hasBorder(bottom - 1, 1));
}

function labelOf(
  cells: Row["cells"],
  chart: Chart,
  isCovered: (cell: Cell, isSize: boolean) => boolean,
): Label | string {
  const label = parseLabel(
    cells.map(({ text, isSure }) => (isSure ? text : "")),
    chart,
  );
  if (typeof label === "string") return label;
  const used = [label.size, label.amount].flatMap((part) => (part ? cells[part.cell]! : []));
  if (used.some((cell) => isCovered(cell, cells.indexOf(cell) === label.size?.cell)))
    return "something covers a part of it";
  // Buttons with pictures are narrow, candles are of another height, and both stand outside the size and the amount.
  const isText = (cell: Box) =>
    (widthOf(cell) > heightOf(cell) * MIN_AMOUNT_WIDTH &&
      (used.length === 0 || used.some(({ top }) => Math.abs(top - cell.top) < heightOf(cell) * 0.2))) ||
    (used.some(({ left }) => left < cell.left) && used.some(({ left }) => left > cell.left));
  return cells.some((cell) => !cell.isSure && isText(cell)) ? "a part of it is not legible" : label;
}

/** A stroke of the line's colour on the line, which stands apart from the digits, may be the line's end. */
function mayBeLineEnd(picture: Surface, cell: Cell, line: Line): boolean {
  const size = heightOf(cell);
  const isInk = (x: number) => picture.covered(x, cell.top, cell.bottom - 1, cell.ground, 60) > 0;
  const hasLineColour = (colour: Colour) => contrast(colour, line.colour) <= 40;
  if (!cell.text.startsWith("-") || hasLineColour(cell.ground)) return false;
  if (!hasLineColour(picture.at(cell.left + 1, Math.floor(line.y)))) return false;
  const columns = Array.from({ length: size * 2 }, (_, step) => (isInk(cell.left + step) ? "#" : " "));
  const [gap = ""] = / +/.exec(columns.join("").trimStart()) ?? [];
  return gap.length > size * 0.33;
}
