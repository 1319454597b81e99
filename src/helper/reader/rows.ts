import { findLines, type Line, lineOfRow } from "./lines.ts";
import type { PriceAxis } from "./priceAxis.ts";
import {
  isInChart,
  isWhole,
  MAX_CELL_WIDTH,
  MIN_AMOUNT_WIDTH,
  type Row,
  RowReader,
  type Setting,
} from "./rowReader.ts";
import { alike, type Box, heightOf, hueOf, lowered, middleOf, type Surface, widthOf } from "./surface.ts";
import { type Layer, layersOf } from "./text/layers.ts";
import { findPhrases, type Phrase } from "./text/phrases.ts";
import type { TextReader } from "./text/textReader.ts";

const MAX_ROWS = 24;
const MAX_LINES = 10;
const USUAL_TEXT_HEIGHT = 12;

/** First from the phrases that stand on a line; then, along each line that is still without a row, colour by colour. */
export function readRows(surface: Surface, phrases: Phrase[], reader: TextReader, setting: Setting): Row[] {
  const { axis, held } = setting;
  const rows: Row[] = [];
  const keep = (row: Row | undefined) => {
    if (!row) return;
    const earlier = rows.findIndex((other) => overlaps(other, row));
    if (earlier < 0) rows.push(row);
    else if (isWhole(row) && !isWhole(rows[earlier])) rows[earlier] = row;
  };
  const readRow = (layer: Layer, anchor: Phrase, line: Line, others: Phrase[]) =>
    new RowReader(surface, layer, line, reader, setting).readFrom(anchor, others);
  // A row that makes no sense may have been seen from a bad place: its other phrases get their turn.
  const isFree = (box: Box) => !rows.some((row) => isWhole(row) && overlaps(box, row));

  for (const anchor of phrases.toSorted((a, b) => widthOf(b) - widthOf(a))) {
    if (rows.length >= MAX_ROWS || !mayBeAnchor(anchor, axis) || !isFree(anchor)) continue;
    const line = lineOfRow(surface, anchor);
    if (!line || !isInChart(anchor, line, axis)) continue;
    keep(readRow({ surface, top: 0 }, anchor, line, phrases.filter(isFree)));
  }

  // The search by colours costs as much as all the rest, and an open position that is read has no need of it.
  const isHeld = ({ line }: Row) => held && alike(line.colour, held.colour) && line.isSolid === held.isSolid;
  if (rows.some((row) => isWhole(row) && isHeld(row))) return rows;

  const size = axis?.textHeight ?? USUAL_TEXT_HEIGHT;
  const lines = findLines(surface, axis ?? { top: 0, bottom: surface.height }, size);
  for (const line of lines.filter((each) => !isBorder(each, axis)).slice(0, MAX_LINES)) {
    const isRead = () => rows.some((row) => isWhole(row) && Math.abs(row.line.y - line.y) < 2);
    const seen = rows
      .filter((row) => Math.abs(row.line.y - line.y) < 2)
      .flatMap(({ cells }) => cells.filter(({ text }) => /\d\d/.test(text)).slice(0, 2))
      .map((cell) => surface.furthest(cell, cell.ground));
    for (const layer of isRead() ? [] : layersOf(surface, line, size * 2.4, seen)) {
      const near = findPhrases(layer.surface).filter(
        (phrase) => Math.abs(layer.top + middleOf(phrase) - line.y) < size * 1.6,
      );
      for (const anchor of near.toSorted((a, b) => widthOf(b) - widthOf(a))) {
        if (anchor.ground !== 0 || !mayBeAnchor(anchor, axis) || !isInChart(anchor, line, axis) || isRead())
          continue;
        if (!/\d/.test(reader.read(layer.surface, anchor, 1)?.text ?? "")) continue;
        // The rest of the row may have another colour.
        const placed = lowered(anchor, layer.top);
        keep(readRow({ surface, top: 0 }, { ...placed, ground: surface.around(placed) }, line, []));
        if (!isRead()) keep(readRow(layer, anchor, line, near));
      }
    }
  }
  return rows;
}

/** The grey line at a pane's end. */
const isBorder = ({ y, colour }: Line, axis?: PriceAxis): boolean =>
  hueOf(colour) === undefined &&
  (!axis || axis.ticks.every(({ middle }) => middle < y) || axis.ticks.every(({ middle }) => middle > y));

function mayBeAnchor(phrase: Phrase, axis?: PriceAxis): boolean {
  const shape = widthOf(phrase) / heightOf(phrase);
  // A size on a coloured ground may be all that was found of its label.
  const isNarrow = shape < MIN_AMOUNT_WIDTH && hueOf(phrase.ground) === undefined;
  const isTall = axis !== undefined && heightOf(phrase) > axis.textHeight * 2.4;
  const isOnAxis = axis !== undefined && phrase.right > axis.left && phrase.left < axis.right;
  return !isNarrow && !isOnAxis && !isTall && shape <= MAX_CELL_WIDTH;
}

const overlaps = (box: Box, row: Box): boolean =>
  box.right > row.left && box.left < row.right && middleOf(box) > row.top && middleOf(box) < row.bottom;
