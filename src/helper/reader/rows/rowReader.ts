import type { Pane } from "../axis/panes.ts";
import type { PriceAxis } from "../axis/priceAxis.ts";
import { isVeiled, type Veil } from "../picture/crosshair.ts";
import { type Line, rowsAround } from "../picture/lines.ts";
import { isInside, sidesUnder } from "../picture/panels.ts";
import {
  alike,
  type Box,
  type Colour,
  contrast,
  heightOf,
  type Surface,
  widthOf,
} from "../picture/surface.ts";
import { boxAround, frameAbove } from "../text/boxAround.ts";
import { cutIntoCells, INK_CONTRAST, partIcon, partSize, STRONG_INK_CONTRAST } from "../text/cells.ts";
import { lacksCents, type Phrase } from "../text/phrases.ts";
import type { Text, TextReader } from "../text/textReader.ts";
import { type Chart, type Label, mayBeCutShort, parseLabel, says } from "./labels.ts";

/** In heights of the text. */
export const MIN_AMOUNT_WIDTH = 1.6;
const BORDER_CONTRAST = 30;
const FILL_CONTRAST = 48;
/** Enough to see where a pale box without a border ends. */
const PALE_CONTRAST = 12;

export const COVERED = "something covers a part of it";

type Cell = Phrase & Text & { isFilled: boolean };

/** Labels side by side on a horizontal line. */
export interface Row extends Box {
  line: Line;
  /** The colours of a bare text. Its line has one of them, too, but `line` may be the last price's, drawn over it. */
  inks?: Colour[];
  /** The colours of its boxes, where they have some. So has its own line. */
  frame?: Colour[];
  cells: Cell[];
  /** A text says why it is no label. */
  label: Label | string;
}

/** What is known of the chart around its rows. */
export interface Setting {
  symbol?: string;
  axis?: PriceAxis;
  veil?: Veil;
  panels?: Box[];
  /** The open position's line, where it runs now. */
  heldLine?: Line;
  /** Whether a row is the open position's. */
  isOfHeld?: (row: Row) => boolean;
  /** Whether it lies over the open position's. */
  isOverHeld?: (row: Row) => boolean;
  /** The open position's price is outside the prices in view. */
  isHeldOutOfSight?: boolean;
  /** What the scan before found out about plain brackets; see `Roles`. */
  brackets?: number;
}

/** Reads the boxed row on one line. */
export class RowReader {
  constructor(
    private readonly picture: Surface,
    private readonly line: Line,
    private readonly reader: TextReader,
    private readonly setting: Setting,
    private readonly pane: Pane,
    private readonly isFree: (box: Box) => boolean,
  ) {}

  /** Reads the label with several contrasts: candles may shine through it strongly, or its own ground may be pale. */
  readFrom(anchor: Phrase): Row | undefined {
    const tint = contrast(anchor.ground, this.line.ground);
    const isPale = tint > PALE_CONTRAST && tint <= FILL_CONTRAST;
    let best: Row | undefined;
    for (const inkContrast of [INK_CONTRAST, STRONG_INK_CONTRAST, ...(isPale ? [PALE_CONTRAST] : [])]) {
      const row = this.inLabel(anchor, inkContrast);
      if (isWhole(row)) return row;
      if (saysMore(row, best)) best = row;
    }
    return best;
  }

  private inLabel(anchor: Phrase, inkContrast: number): Row | undefined {
    const { line, picture } = this;
    const found = cutIntoCells(picture, anchor, inkContrast)
      .map((cell) => withMinus(picture, cell))
      .filter((cell) => this.isFree(cell) && this.isCell(cell));
    const [main] = found
      .filter(({ left, right }) => left < anchor.right && right > anchor.left)
      .sort((a, b) => widthOf(b) - widthOf(a));
    if (!main || !this.read(main)) return undefined;
    const cells = found.flatMap((phrase) => this.read(phrase) ?? []);
    const { top, bottom } = main;
    const rowOf = (cells: Cell[]): Row => {
      const label = this.labelOf(cells);
      const [left, right] = [cells[0]!.left, cells.at(-1)!.right];
      const frame = partsOf(label, cells).flatMap((cell) => frameAbove(picture, cell, line.ground));
      return { left, top, right, bottom, line, frame, label, cells };
    };
    // A label is what stands in one frame. Beside it are buttons, the last price's name, or a stop-loss at the entry price.
    // A size on a ground of its own ends the frame of its amount, and that name's box may seem to go on with it.
    const frame = boxAround(picture, main);
    const isBefore = ({ isFilled, right }: Cell, { left }: Box) =>
      isFilled && right <= left && right > left - heightOf(main) * MIN_AMOUNT_WIDTH;
    const own = cells.filter((cell) => frame && (isWithin(cell, frame) || isBefore(cell, frame)));
    const plain = own.filter(({ left, isFilled }) => left < main.right || !isFilled);
    let row: Row | undefined;
    for (const part of [plain, own, cells]) if (part.length > 0 && !isWhole(row)) row = rowOf(part);
    return row;
  }

  private labelOf(cells: Cell[]): Label | string {
    const { picture, line, setting } = this;
    const texts = cells.map(({ text, isSure }) => (isSure ? text : ""));
    const label = parseLabel(texts, chartAt(line, setting));
    if (typeof label === "string") return label;
    const used = partsOf(label, cells);
    const isCovered = (cell: Cell) =>
      isCutShort(picture, cell, setting) ||
      mayBeLineEnd(picture, cell, line, cells.indexOf(cell) === label.size?.cell);
    if (used.some(isCovered)) return COVERED;
    // Buttons with pictures are narrow, candles are of another height, and both stand outside the size and the amount.
    const isText = (cell: Box) =>
      (widthOf(cell) > heightOf(cell) * MIN_AMOUNT_WIDTH &&
        (used.length === 0 || used.some(({ top }) => Math.abs(top - cell.top) < heightOf(cell) * 0.2))) ||
      (used.some(({ left }) => left < cell.left) && used.some(({ left }) => left > cell.left));
    return cells.some((cell) => !cell.isSure && isText(cell)) ? "a part of it is not legible" : label;
  }

  /** Whether a text on the chart has a ground of its own, or a border above and below. */
  private isCell(phrase: Phrase): boolean {
    const { left, right, top, bottom, ground } = phrase;
    if (!isWithin(phrase, this.pane) || isInside(phrase, this.setting.panels ?? [])) return false;
    const isInk = (colour: Colour) => contrast(colour, ground) > BORDER_CONTRAST;
    // The border may be dashed, so short pieces of it are looked at.
    const isBorder = (y: number) =>
      [left, (left + right) >> 1, right - 1].every((x) => this.picture.row(y, x - 2, x + 3).some(isInk));
    const reach = heightOf(phrase) * 0.65;
    return (
      contrast(ground, this.line.ground) > PALE_CONTRAST ||
      [top - 1 - reach, bottom - 1 + reach].every((middle) => rowsAround(middle, reach).some(isBorder)) ||
      boxAround(this.picture, phrase) !== undefined
    );
  }

  private read(phrase: Phrase): Cell | undefined {
    const { picture, setting } = this;
    const text = this.reader.read(picture, phrase);
    // An icon makes the letters behind it look small.
    const parts = text?.isSure ? undefined : partIcon(picture, phrase);
    if (parts && !this.reader.read(picture, parts.icon)) return this.read(parts.text);
    if (!text) return undefined;
    const isSure = text.isSure && !(setting.veil && isVeiled(setting.veil, picture, phrase, text));
    const isFilled = contrast(phrase.ground, this.line.ground) > FILL_CONTRAST;
    return { ...phrase, ...text, text: partSize(picture, phrase, text.text), isSure, isFilled };
  }
}

/** Whether a panel may hide the rest of a text, or something its cents. */
export const isCutShort = (surface: Surface, cell: Phrase & Text, { panels = [] }: Setting): boolean =>
  mayBeCutShort(cell.text, sidesUnder(cell, panels)) || lacksCents(surface, cell, cell.text);

export const chartAt = ({ y }: Line, { symbol, axis }: Setting): Chart => ({
  symbol,
  isPrice: axis && ((value) => Math.abs(value - axis.priceAt(y)) <= axis.toleranceAt(y) * 2),
});

export const isWithin = ({ left, right }: Pane, pane: Pane): boolean =>
  left >= pane.left && right <= pane.right;

/** Whether a row was read as a position, a level or an order: then another reading of it would add nothing. */
export const isWhole = (row: Row | undefined): boolean => rankOf(row) === 2;

export const saysMore = (row: Row | undefined, other: Row | undefined): boolean =>
  rankOf(row) > rankOf(other);

/** The more a row tells, the higher. */
function rankOf(row: Row | undefined): number {
  if (!row || typeof row.label === "string") return row ? 0 : -1;
  const { size, amount, words } = row.label;
  if (!size && !amount) return 0;
  const isLevel = amount && says(row.label, "takeProfit", "target", "stopLoss");
  return (size && amount) || isLevel || says(row.label, "limit", "stop") ? 2 : Number(words.length > 0);
}

/** The cells with the size and the amount. */
const partsOf = (label: Label | string, cells: Cell[]): Cell[] =>
  typeof label === "string"
    ? []
    : [label.size, label.amount].flatMap((part) => (part ? cells[part.cell]! : []));

/** Gives a number the minus before it, which a border that runs over it may have cut off. */
function withMinus(picture: Surface, cell: Phrase): Phrase {
  const { top, bottom, ground } = cell;
  const size = heightOf(cell);
  const [upper, lower] = [top + Math.floor(size * 0.35), bottom - Math.floor(size * 0.25)];
  const columns = Array.from({ length: widthOf(cell) }, (_, x) => cell.left + x);
  // On a darkened page all ink is faint, and a thin minus as faint as the soft edge of the digit behind it.
  const isFaint = columns.every((x) => picture.covered(x, top, bottom, ground, INK_CONTRAST * 2.5) === 0);
  const isInk = (x: number, from: number, to: number) =>
    picture.covered(x, from, to, ground, isFaint ? INK_CONTRAST / 2 : INK_CONTRAST) > 0;
  const isFlat = (x: number) =>
    isInk(x, upper, lower) && !isInk(x, top, upper) && !isInk(x, lower, bottom - 1);
  let right = cell.left - Number(isFaint);
  while (cell.left - right < size * 0.5 && !isInk(right - 1, top, bottom - 1)) right--;
  let left = right;
  while (right - left < size && isFlat(left - 1)) left--;
  const width = right - left;
  return width > size * 0.2 && width < size * 0.8 ? { ...cell, left } : cell;
}

/** Whether a minus may be the end of the row's line: it has the line's colour, and the digits are apart or have another. */
function mayBeLineEnd(picture: Surface, cell: Cell, line: Line, isSize: boolean): boolean {
  const size = heightOf(cell);
  const isInk = (x: number) => picture.covered(x, cell.top, cell.bottom - 1, cell.ground, 60) > 0;
  // A dotted line is paler than its label, on which it would not show.
  if (!cell.text.startsWith("-") || contrast(cell.ground, line.colour) <= 60) return false;
  const stroke = picture.at(cell.left + 1, Math.floor(line.y));
  if (contrast(stroke, line.colour) > 40) return false;
  if (!isSize) {
    const y = Math.floor(line.y - size * 0.3);
    return !picture.row(y, cell.left, cell.left + size * 3).some((colour) => alike(colour, stroke));
  }
  const columns = Array.from({ length: size * 2 }, (_, step) => (isInk(cell.left + step) ? "#" : " "));
  const [gap = ""] = / +/.exec(columns.join("").trimStart()) ?? [];
  return gap.length > size * 0.33;
}
