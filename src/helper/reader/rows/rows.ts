import { type Panes, textHeightBy } from "../axis/panes.ts";
import type { PriceAxis } from "../axis/priceAxis.ts";
import { type Hints, type Line, lineOfRow } from "../picture/lines.ts";
import {
  alike,
  type Box,
  type Colour,
  commonest,
  grow,
  heightOf,
  hueOf,
  middleOf,
  type Surface,
  widthOf,
} from "../picture/surface.ts";
import { frameAbove } from "../text/boxAround.ts";
import type { Phrase } from "../text/phrases.ts";
import type { TextReader } from "../text/textReader.ts";
import { readBareRows } from "./bareRows.ts";
import { type Label, says } from "./labels.ts";
import {
  isWhole,
  isWithin,
  MIN_AMOUNT_WIDTH,
  type Row,
  RowReader,
  type Setting,
  saysMore,
} from "./rowReader.ts";

const MAX_ROWS = 24;
const MAX_LINES = 12;
/** In heights of the text, or of the chart's. */
const MAX_TEXT_HEIGHT = 2;
const MAX_PART_GAP = 20;
const MAX_TAG_DISTANCE = 20;

/** First the boxed labels, from the phrases that stand on a line; then the bare texts along the lines. */
export function readRows(
  surface: Surface,
  phrases: Phrase[],
  reader: TextReader,
  setting: Setting,
  panes: Panes,
  { hints, lines: all }: { hints: Hints; lines: Line[] },
): Row[] {
  const { axis } = setting;
  let rows: Row[] = [];
  const keep = (row: Row) => {
    const others = rows.filter((other) => overlaps(other, row));
    if (others.every((other) => saysMore(row, other)))
      rows = [...rows.filter((other) => !others.includes(other)), row];
  };
  // A row that makes no sense is read again from its other phrases.
  const isFree = (box: Box) => !rows.some((row) => isWhole(row) && overlaps(box, row));

  const size = textHeightBy(surface, axis);
  // Without an axis, a grey line may be the border of a pane.
  const likely = all.filter(({ colour }) => axis || hueOf(colour) !== undefined);
  const lines = likely.filter((line) => panes.of(line) && !phrases.some((phrase) => isOfText(line, phrase)));
  // Beside the chart, an editor or a list of quotes may have thousands of texts, and icons are higher than its own.
  const isOnChart = (phrase: Phrase) =>
    isWithin(phrase, panes) &&
    heightOf(phrase) < size * MAX_TEXT_HEIGHT &&
    (!axis || (phrase.bottom > axis.top && phrase.top < axis.bottom));
  for (const anchor of phrases.filter(isOnChart).sort((a, b) => widthOf(b) - widthOf(a))) {
    if (rows.length >= MAX_ROWS || !mayBeAnchor(anchor, axis) || !isFree(anchor)) continue;
    const line = lineOfRow(surface, anchor, hints, panes) ?? hiddenLine(surface, anchor, setting);
    const pane = line && panes.of(line);
    if (!pane || !isWithin(anchor, pane)) continue;
    const row = new RowReader(surface, line, reader, setting, pane, isFree).readFrom(anchor);
    if (row) keep(row);
  }

  const boxed = rows.filter(isWhole);
  const known = { lines: lines.slice(0, MAX_LINES), panes, size, boxed, phrases };
  // A chart writes all its rows alike.
  const isWithoutBoxes = !boxed.some((row) => setting.isOfHeld?.(row));
  for (const row of isWithoutBoxes ? readBareRows(surface, known, reader, setting) : []) keep(row);
  return joinParts(rows).map((row) => ({ ...row, line: ownLineOf(row, all) }));
}

/** Of several lines through a row, it stands on the one in its own colours. Its border runs above and below its text. */
function ownLineOf(row: Row, lines: Line[]): Line {
  const isOwn = ({ colour }: Line) => row.frame?.some((own) => alike(own, colour));
  const through = lines.filter(({ y }) => y > row.top && y < row.bottom);
  const own = [row.line, ...through].find(isOwn) ?? row.line;
  // Beside the row, only a part of it was looked for. But what it passes on its way may look like gaps in it.
  const whole = through.find(({ y, length }) => Math.abs(y - own.y) < 1 && length > own.length);
  return { ...own, ...whole, isSolid: own.isSolid };
}

/**
 * A label beside the axis may hide its whole line, but for the end that joins it to its tag. The open position's may be
 * too short or too faint to be found, while its label can be read.
 */
function hiddenLine(surface: Surface, label: Phrase, { axis, heldLine }: Setting): Line | undefined {
  const [size, y] = [heightOf(label), middleOf(label)];
  const [left, right] = [Math.round(label.right), Math.round(axis?.left ?? 0)];
  const joins = ({ ground }: { ground: Colour }) =>
    hueOf(ground) !== undefined &&
    surface.row(Math.round(y), left, right).some((colour) => alike(colour, ground));
  const isNear = right - left <= size * MAX_TAG_DISTANCE;
  const tag = isNear && axis?.tags.find((each) => Math.abs(each.y - y) < size * 0.3 && joins(each));
  const held = heldLine && Math.abs(heldLine.y - y) < size * 0.4 ? heldLine : undefined;
  if (!tag && !held) return undefined;
  const ground = commonest(surface.row(Math.round(y - size * 2), label.left, label.right))!;
  if (tag) return { y: tag.y, colour: tag.ground, ground, isSolid: true, left, length: right - left };
  const isOwn = held && frameAbove(surface, label, ground).some((colour) => alike(colour, held.colour));
  return isOwn ? { ...held, ground } : undefined;
}

/** An amount may stand in a box of its own, apart on one line from its size or name. */
function joinParts(rows: Row[]): Row[] {
  const joined = new Set<Row>();
  for (const row of rows) {
    const { label, cells } = row;
    if (typeof label === "string" || !lacksAmount(label)) continue;
    const [other, another] = rows.filter((each) => amountAlone(each) && isApartFrom(row, each));
    if (!other || another) continue;
    const amount = amountAlone(other)!;
    row.label = { ...label, amount: { ...amount, cell: amount.cell + cells.length } };
    row.cells = [...cells, ...other.cells];
    grow(row, other);
    joined.add(other);
  }
  return rows.filter((row) => !joined.has(row));
}

const lacksAmount = (label: Label): boolean =>
  !label.amount &&
  (says(label, "takeProfit", "target", "stopLoss") || (!!label.size && !says(label, "limit", "stop")));

const amountAlone = ({ label }: Row): Label["amount"] =>
  typeof label === "string" || label.size || label.words.length > 0 ? undefined : label.amount;

const isApartFrom = (one: Row, other: Row): boolean =>
  Math.abs(one.line.y - other.line.y) <= 2 &&
  alike(one.line.colour, other.line.colour) &&
  Math.max(other.left - one.right, one.left - other.right) < heightOf(one) * MAX_PART_GAP;

/** Whether a line is only the feet of letters in one row of pixels: a real one goes on beyond the text. */
const isOfText = ({ y, left, length }: Line, phrase: Phrase): boolean =>
  y > phrase.top && y < phrase.bottom && left >= phrase.left - 2 && left + length <= phrase.right + 2;

function mayBeAnchor(text: Phrase, axis?: PriceAxis): boolean {
  // A size on a coloured ground may be all that was found of its label.
  const isNarrow = widthOf(text) < heightOf(text) * MIN_AMOUNT_WIDTH && hueOf(text.ground) === undefined;
  const isOnAxis = axis !== undefined && text.right > axis.left && text.left < axis.right;
  return !isNarrow && !isOnAxis;
}

const overlaps = (box: Box, row: Box): boolean =>
  box.right > row.left && box.left < row.right && middleOf(box) > row.top && middleOf(box) < row.bottom;
