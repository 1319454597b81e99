import type { Pane } from "../axis/panes.ts";
import type { PriceAxis } from "../axis/priceAxis.ts";
import { isVeiled, type Veil } from "../picture/crosshair.ts";
import type { Line } from "../picture/lines.ts";
import {
  alike,
  type Box,
  type Colour,
  contrast,
  heightOf,
  middleOf,
  type Surface,
  widthOf,
} from "../picture/surface.ts";
import { boxAround } from "../text/boxAround.ts";
import { cutIntoCells, MAX_CELL_GAP, STRONG_INK_CONTRAST } from "../text/cells.ts";
import { isTouched, lacksCents, type Phrase } from "../text/phrases.ts";
import type { Text, TextReader } from "../text/textReader.ts";
import { type Chart, type Label, parseLabel, says } from "./labels.ts";

/** In heights of the text. */
export const MIN_AMOUNT_WIDTH = 1.6;
const BORDER_CONTRAST = 30;
const FILL_CONTRAST = 48;
/** Shows where a pale box without a border ends. */
export const PALE_CONTRAST = 12;

type Cell = Phrase & Text & { isFilled: boolean };

/** Labels side by side on a horizontal line. */
export interface Row extends Box {
  line: Line;
  /** The colours of a bare text. Its line has one of them too, but the last price's may have hidden that. */
  inks?: Colour[];
  cells: Cell[];
  /** Or why it is none. */
  label: Label | string;
}

/** What is known of the chart around its rows. */
export interface Setting {
  symbol?: string;
  axis?: PriceAxis;
  veil?: Veil;
  panels?: Box[];
  /** Whether the open position stood on this line. */
  isOfHeld?: (line: Line) => boolean;
  /** The prices in view leave out that of the open position. */
  isHeldOutOfSight?: boolean;
}

/** Reads the boxed row on one line. */
export class RowReader {
  constructor(
    private readonly picture: Surface,
    private readonly line: Line,
    private readonly reader: TextReader,
    private readonly setting: Setting,
    private readonly pane: Pane,
  ) {}

  /** The first way that gives a whole row, or else the one that gives most of it. */
  readFrom(anchor: Phrase, others: Phrase[]): Row | undefined {
    let best: Row | undefined;
    const tint = contrast(anchor.ground, this.line.ground);
    const isPale = tint > PALE_CONTRAST && tint <= FILL_CONTRAST;
    for (const way of [
      () => this.inLabel(anchor),
      () => this.sideBySide(anchor, others),
      () => this.inLabel(anchor, STRONG_INK_CONTRAST),
      () => (isPale ? this.inLabel(anchor, PALE_CONTRAST) : undefined),
    ]) {
      const row = way();
      if (isWhole(row)) return row;
      if (!best || saysMore(row, best)) best = row;
    }
    return best;
  }

  /** Column by column through the boxes of a label. */
  private inLabel(anchor: Phrase, inkContrast?: number): Row | undefined {
    const cells = cutIntoCells(this.picture, anchor, inkContrast).filter((cell) => this.isCell(cell));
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
    const { line, picture } = this;
    if (!this.read(main)) return undefined;
    const level = phrases.filter((phrase) => isLevel(phrase, main));
    const cells = neighbours(main, level).flatMap((phrase) => this.read(phrase) ?? []);
    const label = labelOf(
      cells,
      chartAt(line, this.setting),
      (cell, isSize) =>
        isTouched(picture, cell, cell.text) ||
        isFragment(cell, level) ||
        lacksCents(picture, cell, cell.text) ||
        mayBeLineEnd(picture, cell, line, isSize),
    );
    const { top, bottom } = main;
    const [left, right] = [(cells[0] ?? main).left, (cells.at(-1) ?? main).right];
    return { left, top, right, bottom, line, label, cells };
  }

  private isCell(phrase: Phrase): boolean {
    return isWithin(phrase, this.pane) && isBoxed(this.picture, phrase, this.line.ground);
  }

  private read(phrase: Phrase): Cell | undefined {
    const { picture, reader } = this;
    const { veil } = this.setting;
    const text = reader.read(picture, phrase);
    if (!text) return undefined;
    const isSure =
      text.isSure &&
      !(veil && isVeiled(veil, picture, phrase, text, (other) => reader.read(other, phrase)?.text));
    const isFilled = contrast(phrase.ground, this.line.ground) > FILL_CONTRAST;
    return { ...phrase, ...text, isSure, isFilled };
  }
}

export const chartAt = ({ y }: Line, { symbol, axis }: Setting): Chart => ({
  symbol,
  isPrice: axis && ((value) => Math.abs(value - axis.priceAt(y)) <= axis.toleranceAt(y) * 2),
});

export const isWithin = ({ left, right }: Pane, pane: Pane): boolean =>
  left >= pane.left && right <= pane.right;

/** A position, a level or an order: no other reading of it would add anything. */
export function isWhole(row: Row | undefined): boolean {
  if (!row || typeof row.label === "string") return false;
  const { label } = row;
  const isOrder = says(label, "limit", "stop");
  return label.amount
    ? label.size !== undefined || isOrder || says(label, "takeProfit", "target", "stopLoss")
    : label.size !== undefined && isOrder;
}

export function saysMore(row: Row | undefined, other: Row): boolean {
  const rank = (each?: Row) => {
    if (!each || typeof each.label === "string") return 0;
    return isWhole(each)
      ? 2
      : Number(each.label.words.length > 0 && Boolean(each.label.size ?? each.label.amount));
  };
  return rank(row) > rank(other);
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

/** Another phrase on its ground stands so close that they are pieces of one text; one before it may hold the sign. */
const isFragment = (cell: Phrase, others: Phrase[]): boolean =>
  others.some(
    (other) =>
      other.left !== cell.left &&
      contrast(other.ground, cell.ground) < 12 &&
      cell.left - other.right < heightOf(cell) * 0.5 &&
      other.left - cell.right < heightOf(cell) * 0.15,
  );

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
  const inkAt = (x: number, y: number) =>
    [0, 1, 2, 3, 4]
      .map((step) => surface.at(x + step, y))
      .find((colour) => contrast(colour, ground) > BORDER_CONTRAST);
  // No label reaches so far beyond a text in it: that is another line.
  const goesOn = (y: number) =>
    [left, right].some((end, side) =>
      [30, 31.5, 33].every((far) => {
        const x = Math.round(end + heightOf(phrase) * (side === 0 ? -far : far));
        const colour = x > 0 && x < surface.width - 5 ? inkAt(x, y) : undefined;
        return colour !== undefined && contrast(colour, inkAt(left - 2, y)!) < 12;
      }),
    );
  const hasBorder = (from: number, direction: number) =>
    Array.from({ length: Math.ceil(heightOf(phrase) * 1.3) }, (_, step) => from + step * direction).some(
      // It may be dashed.
      (y) =>
        [left - 2, ((left + right) >> 1) - 2, right - 3].every((x) => inkAt(x, y) !== undefined) &&
        !goesOn(y),
    );
  return (
    contrast(ground, chartGround) > 12 ||
    (hasBorder(top - 2, -1) && hasBorder(bottom - 1, 1)) ||
    boxAround(surface, phrase) !== undefined
  );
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

/** A stroke of the line's colour on the line, may be the line's end: apart from a size, or before another colour. */
function mayBeLineEnd(picture: Surface, cell: Cell, line: Line, isSize: boolean): boolean {
  const size = heightOf(cell);
  const isInk = (x: number) => picture.covered(x, cell.top, cell.bottom - 1, cell.ground, 60) > 0;
  const hasLineColour = (colour: Colour) => contrast(colour, line.colour) <= 40;
  // A dotted line is paler than its label, on which it would not show.
  if (!cell.text.startsWith("-") || contrast(cell.ground, line.colour) <= 60) return false;
  if (!hasLineColour(picture.at(cell.left + 1, Math.floor(line.y)))) return false;
  if (!isSize) {
    const y = Math.floor(line.y - size * 0.3);
    const digits = Array.from({ length: size * 3 }, (_, step) => picture.at(cell.left + step, y));
    return !digits.some((colour) => alike(colour, line.colour));
  }
  const columns = Array.from({ length: size * 2 }, (_, step) => (isInk(cell.left + step) ? "#" : " "));
  const [gap = ""] = / +/.exec(columns.join("").trimStart()) ?? [];
  return gap.length > size * 0.33;
}
