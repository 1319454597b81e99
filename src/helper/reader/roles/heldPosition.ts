import type { ChartObservation } from "#contract/capture.ts";
import type { ProtectiveLevel } from "#model/clip.ts";
import type { ShownChart } from "../axis/charts.ts";
import { isTagged, type PriceAxis, type Tag, type Texts } from "../axis/priceAxis.ts";
import { hasLineLike, type Line, rowsAround, seenLength } from "../picture/lines.ts";
import {
  alike,
  type Box,
  type Colour,
  commonest,
  contrast,
  heightOf,
  meet,
  middleOf,
  mixed,
  type Surface,
  widthOf,
} from "../picture/surface.ts";
import { isWhole, type Row } from "../rows/rowReader.ts";

/** The longest break in the edge of a label, in heights of its text; and how far it is pushed aside, in its widths. */
const [MAX_BREAK, MAX_PUSH] = [0.4, 1.5];
/** An instrument's: letters in one word, or without a digit. Beside a size there may be letters, too. */
const NAME = /^(\S*[A-Z]{2}\S*|\D*[A-Z]{2}\D*)$/;
/** Where a mark may be free of its text, above it and below, in heights of that: its place is known to a few pixels. */
const MARK_ROWS = [0.5, 0.55, 0.6, 0.65, 0.7, 0.75];

/** Where a position was last seen. */
export interface Anchor {
  symbol?: string;
  size?: number;
  line: Line;
  /** The line has been seen in its row's own colours. */
  isOwnLine?: boolean;
  /** The colours of its text; see `Row`. */
  inks?: Colour[];
  /** Where its row began. */
  left: number;
  /** Where it ended. */
  x: number;
  textHeight: number;
  mark?: Mark;
  entryPrice?: number;
  /** The price at the height of its row, which stands on its line or beside it. */
  rowPrice?: number;
  /** The chart's prices could be read, too. */
  hasPrices?: boolean;
  /** How far its place may be off, where another line runs beside its own. */
  tolerance?: number;
  levels?: Partial<Record<"takeProfit" | "stopLoss", PlacedLevel>>;
  /** Where other lines ran, which may look like its own: those of orders and drawings. */
  others?: { y: number; price?: number }[];
}

/** The part of a label that has the ground of its own on which the size stands. */
export interface Mark {
  colour: Colour;
  width: number;
}

interface PlacedLevel {
  told: ProtectiveLevel;
  left: number;
  right: number;
  y: number;
  price?: number;
}

/** The row's line in the row's own colours. The crosshair, an alert or the last price may lie on it for long. */
export function clearLine(
  { line, frame, inks = [] }: Row,
  held?: Anchor,
): Pick<Anchor, "line" | "isOwnLine"> {
  const isOwnLine = (frame ?? inks).some((colour) => alike(colour, line.colour));
  if (isOwnLine || !held?.isOwnLine) return { line, isOwnLine };
  const { colour, isSolid } = held.line;
  return { line: { ...line, colour, isSolid }, isOwnLine: true };
}

/** The mark of a position's row, unless its size stands on the chart's own ground. */
export function markOf(
  surface: Surface,
  row: Row,
  size: Row["cells"][number],
  axis?: PriceAxis,
): Mark | undefined {
  const label = { left: row.left, x: row.right, textHeight: heightOf(row) };
  const boxes = size.isFilled ? boxesBeside(surface, size.ground, label, middleOf(row), axis) : [];
  const own = boxes.find(({ left, right }) => left <= size.left && right >= size.right - 1);
  return own && { colour: size.ground, width: widthOf(own) };
}

/** What looks like the mark at this height: a candle of its size has no text. */
function marksAt(surface: Surface, mark: Mark, held: Anchor, y: number, axis?: PriceAxis): Box[] {
  const { colour, width } = mark;
  const textRows = rowsAround(y, held.textHeight * 0.4);
  return [colour, ...turnedColours(colour)]
    .flatMap((ground) => boxesBeside(surface, ground, held, y, axis))
    .filter((box) => Math.abs(widthOf(box) - width) <= Math.max(2, width * 0.1))
    .filter(({ left, right }) =>
      textRows.some((row) => new Set(surface.row(row, left + 2, right - 2)).size > 1),
    );
}

/**
 * The boxes of this colour at the height of a label, and as far beside it as a stop at the entry price pushes it: where the
 * colour fills the rows right above and below its text, but none further away. A candle is higher, or lower.
 */
function boxesBeside(
  surface: Surface,
  colour: Colour,
  { left, x: right, textHeight }: Pick<Anchor, "left" | "x" | "textHeight">,
  y: number,
  axis?: PriceAxis,
): Box[] {
  const reach = (right - left) * MAX_PUSH;
  // A tag on the axis may look like it.
  const end = axis && axis.left > right ? axis.left : surface.width;
  const isFilled = (x: number, rise: number) =>
    alike(surface.at(x, Math.round(y + rise * textHeight)), colour);
  const boxes: Box[] = [];
  let gap = 0;
  for (let x = Math.floor(left - reach); x < Math.min(right + reach, end); x++) {
    const isLabel = [-1, 1].every((side) => MARK_ROWS.some((rise) => isFilled(x, rise * side)));
    if (!isLabel) gap++;
    // A candle may stand beside the label, or behind it.
    if (!isLabel || isFilled(x, -1.5) || isFilled(x, 1.5)) continue;
    const last = boxes.at(-1);
    if (last && gap < textHeight * MAX_BREAK) last.right = x + 1;
    else boxes.push({ left: x, right: x + 1, top: y, bottom: y });
    gap = 0;
  }
  return boxes;
}

/** The height at which a price stands on the chart as it is shown now, or `y` where that cannot be told. */
const placeOf = ({ price, y }: { price?: number; y: number }, axis?: PriceAxis): number =>
  axis && price !== undefined ? axis.yOf(price) : y;

export const heightIn = ({ entryPrice, line }: Anchor, axis?: PriceAxis): number =>
  placeOf({ price: entryPrice, y: line.y }, axis);

const isUnder = (panels: Box[], { left, right, y }: { left: number; right: number; y: number }): boolean =>
  panels.some((panel) => meet(panel, { left, right, top: y - 1, bottom: y + 1 }));

/** Whether a panel covers a level, which then still counts. */
export const isCoveredLevel = (level: PlacedLevel, panels: Box[], axis?: PriceAxis): boolean =>
  isUnder(panels, { ...level, y: placeOf(level, axis) });

/** Whether a row stands where the held position's did, and is drawn like it. */
export function isInPlaceOf(held: Anchor, { line, frame, inks = [] }: Row, axis?: PriceAxis): boolean {
  const { colour, isSolid } = held.line;
  const isAlike =
    (alike(line.colour, colour) && line.isSolid === isSolid) ||
    (held.isOwnLine === true && (frame ?? inks).some((own) => alike(own, colour)));
  return isAlike && Math.abs(line.y - heightIn(held, axis)) < held.textHeight * 0.4;
}

/** Whether a row of other colours lies over the held position's own, as that of a stop at its entry price does. */
export function isOver(held: Anchor, row: Row, surface: Surface, axis?: PriceAxis): boolean {
  const { line, textHeight, x } = held;
  const { frame = [], left, right } = row;
  const y = heightIn(held, axis);
  const isThere = Math.abs(row.line.y - y) < textHeight * 2 && left < x && right > x - textHeight * 4;
  if (!held.isOwnLine || !isThere) return false;
  // A little of the position's frame may show at the ends of the other.
  const others = frame.filter((colour) => !alike(colour, line.colour));
  if (others.length <= frame.length / 2) return false;
  // A position that has turned has other colours, too, but the line is gone then.
  return hasLineLike(surface, line, rowsAround(y, textHeight * 0.4), textHeight);
}

/** Whether the row at the position's entry price is out of view, or cut off; nothing when that cannot be told. */
export const isOutOfSight = ({ entryPrice }: Anchor, axis?: PriceAxis): boolean | undefined =>
  axis && entryPrice !== undefined
    ? Math.min(axis.yOf(entryPrice) - axis.top, axis.bottom - axis.yOf(entryPrice)) < axis.textHeight
    : undefined;

export interface Whereabouts extends Pick<ChartObservation, "positionOffScreen" | "positionLinePresent"> {
  /** Its place is in plain view, and empty. */
  isGone: boolean;
  /** Its place is in view, and nothing there can be read as its row, though its line or something else seems to be there. */
  isMissing?: boolean;
  /** Something of the chart shows, though its prices may be hidden. */
  hasChart?: boolean;
}

/** The page as it is, and without its crosshair, with what was found on it. */
interface Sight extends Texts {
  lifted: Surface;
  panels: Box[];
}

/** Looks for a held position whose row was not read: it may be covered, scrolled away, or gone. */
export function lookFor(
  held: Anchor,
  { surface, lifted, phrases, panels, reader }: Sight,
  { rows, panes, ...chart }: ShownChart & { rows: Row[] },
): Whereabouts {
  const { entryPrice, line, inks = [], levels, mark, textHeight } = held;
  // Prices beside its chart, as those of an order book, tell nothing of its place.
  const axis = panes.left < held.x ? chart.axis : undefined;
  // Is its place sure, and in sight?
  const hasChart = axis !== undefined || isDrawn(surface, line);
  const isPlaceSure = axis !== undefined || entryPrice === undefined;
  const positionOffScreen = isOutOfSight(held, axis);
  const unknown = { positionOffScreen, isGone: false, hasChart };
  if (positionOffScreen || (!isPlaceSure && (held.hasPrices || !hasChart))) return unknown;
  const y = heightIn(held, axis);
  const place = { left: held.left - textHeight, right: held.x, top: y - textHeight, bottom: y + textHeight };

  // What may hide it?
  const column = { ...place, top: axis?.top ?? 0, bottom: axis?.bottom ?? surface.height };
  const over = panels.filter((panel) => meet(panel, column));
  const isHidden = over.some((panel) => meet(panel, place));

  // What stands there? In plain view a label tells by its mark, whatever lines, zones and prices run there.
  const turned = turnedColours(line.colour);
  const hasLineAt = (places: number[]) =>
    [line.colour, ...inks, ...(line.isSolid || mark ? turned : [])].some((colour) =>
      // A crosshair may run on the line, or close beside it.
      [surface, lifted].some((picture) => hasLineLike(picture, { ...line, colour }, places, textHeight)),
    );
  const others = rows.filter((row) => isWhole(row) && !isOver(held, row, lifted, axis));
  const label = { ...line, left: held.left, length: held.x - held.left };
  const isInView =
    mark &&
    !isHidden &&
    !rows.some((row) => isWhole(row) && meet(row, place)) &&
    !isCovered(surface, label, y, axis);
  // The last price's name may stand in a box like it, or another position's size.
  const isOthers = (box: Box) =>
    rows.some((row) => isWhole(row) && meet(row, box)) ||
    phrases.some((phrase) => meet(phrase, box) && NAME.test(reader.read(lifted, phrase)?.text ?? ""));
  const isMarked =
    mark &&
    [surface, lifted].some((picture) => marksAt(picture, mark, held, y, axis).some((box) => !isOthers(box)));
  const isSeen =
    isMarked ||
    (!isInView &&
      (rows.some((row) => mayBeRowOf(held, row, axis)) || hasLineAt(placesOf(held, others, axis))));
  const isEmpty = !isSeen && (isInView || !isCovered(surface, line, y, axis));

  const known = [...rows.filter(isWhole).map((row) => row.line), ...(held.others ?? [])];
  const isUnknown = (row: number) => known.every((other) => Math.abs(row + 0.5 - placeOf(other, axis)) > 2.5);
  const runsInto = ({ top, bottom }: Box) =>
    hasLineAt(rowsAround((top + bottom) / 2, (bottom - top) / 2).filter(isUnknown));
  // An add moves the row, perhaps under the panel that tells of it. Its line still runs into that.
  if (isEmpty && over.some(runsInto)) return unknown;
  // A thin line on a darkened page may be too faint to be seen beside a dialog, and its tag is not. A white one is grey then.
  const tagColours = [line.colour, mixed(line.colour, 0), ...turned];
  // A stop-loss at the entry price hides both.
  const isUnderStop = Math.abs((levels?.stopLoss?.y ?? 0) - line.y) <= 2;
  const isTagSeen = axis && isTagged(axis, y, tagColours);
  const isTelling = () => !isUnderStop && !isTagSeen && isTellingBeside(panels, line, y, textHeight);

  // So is it there, gone, or missing? Of a bare text nobody can tell whether it is there and only not legible.
  const isRowless =
    !held.inks && !isHidden && rows.every((row) => Math.abs(middleOf(row) - y) >= textHeight * 2);
  const hasLeft = isEmpty && (!isHidden || isTelling());
  const isGone = hasLeft && isPlaceSure;
  const isMissing = isRowless && (axis !== undefined || hasLeft);
  // What hides its place may hide the line, too.
  const positionLinePresent = isGone ? false : (isSeen && !isMissing) || undefined;
  return { positionOffScreen, positionLinePresent, isGone, isMissing, hasChart };
}

/** Whether a row that was not read as the position's may be it. */
function mayBeRowOf(held: Anchor, row: Row, axis?: PriceAxis): boolean {
  const { label, left, right } = row;
  if (left < held.x && right > held.left) {
    // A dialog may darken its colours, and a stop at the entry price hide its line. That stop has no mark of its own.
    const isAtPlace = Math.abs(middleOf(row) - heightIn(held, axis)) < held.textHeight * 0.4;
    const size = typeof label !== "string" && label.amount && label.size;
    if (isAtPlace && size && size.value === held.size && row.cells[size.cell]!.isFilled) return true;
    // It may have been misread. One without an amount is an order.
    if (isInPlaceOf(held, row, axis)) return typeof label === "string" || label.amount !== undefined;
  }
  return (
    typeof row.label === "string" &&
    // The times below the chart may seem to stand on the border of its lowest label.
    (!axis || row.top < axis.bottom) &&
    !held.others?.some((other) => Math.abs(placeOf(other, axis) - row.line.y) <= 2) &&
    alike(row.line.colour, held.line.colour) &&
    row.line.isSolid === held.line.isSolid &&
    Math.abs(row.right - held.x) < held.textHeight * 4
  );
}

/** The rows of pixels that may hold the position's line: those of `others` and of other prices may lie among them. */
function placesOf(held: Anchor, others: Row[], axis?: PriceAxis): number[] {
  const { entryPrice, tolerance = 0, textHeight } = held;
  const y = heightIn(held, axis);
  const isOther = ({ price }: Tag) => Math.abs(price - (entryPrice ?? price)) > axis!.toleranceAt(y);
  const known = (held.isOwnLine && held.others) || [];
  const taken = [
    ...others.map(({ line }) => line),
    // Tags that crowd each other are pushed off their lines.
    ...(axis?.tags ?? []).filter(isOther).map(({ price }) => ({ y: axis!.yOf(price) })),
    ...known.map((other) => ({ y: placeOf(other, axis) })),
  ];
  const play = axis && entryPrice !== undefined ? Math.abs(axis.yOf(entryPrice + tolerance) - y) : 0;
  return rowsAround(y, Math.min(textHeight * 1.4, Math.max(textHeight * 0.4, play))).filter((row) =>
    taken.every((other) => Math.abs(row + 0.5 - other.y) > textHeight * 0.2),
  );
}

/** Whether enough of a line's place lies beside the panels that the line would be seen there. */
function isTellingBeside(panels: Box[], line: Line, y: number, textHeight: number): boolean {
  const { left, length } = line;
  const over = panels.filter((panel) => isUnder([panel], { left, right: left + length, y }));
  const ends = [left, ...over.flatMap((panel) => [panel.left, panel.right]), left + length];
  return ends.some((from) => {
    const next = Math.min(...ends.filter((end) => end > from));
    const isOpen = next < Infinity && !isUnder(over, { left: from + 1, right: next - 1, y });
    return isOpen && next - from > seenLength(line, textHeight) * 1.5;
  });
}

/** Any red or green is like one of these. */
const [REDS, GREENS] = [[0x4536f2], [0x50af4c, 0x50b000, 0x9aa626]];

/** Some charts turn a position from green to red and back with its P&L. */
function turnedColours(colour: Colour): Colour[] {
  const isOneOf = (colours: Colour[]) => colours.some((each) => alike(each, colour));
  return isOneOf(REDS) ? GREENS : isOneOf(GREENS) ? REDS : [];
}

/** How far from the line its ground is looked for, as shares of the chart's height. */
const GROUND_DISTANCES = [0.1, 0.16, 0.22, 0.28, 0.34, 0.4];

/** Whether something covers the chart where the line was: it has another ground than the line had, and than its surroundings. */
function isCovered(surface: Surface, line: Line, y: number, axis?: PriceAxis): boolean {
  const { top, bottom } = axis ?? { top: 0, bottom: surface.height };
  const isInside = (place: number) => place > top && place < bottom;
  // Evenly far above and below, a gradient's colours have its own one here between them.
  const around = GROUND_DISTANCES.map((share) => (bottom - top) * share).flatMap((distance) => {
    const sides = [y - distance, y + distance].filter(isInside);
    const [one, other = one] = sides.map((side) => commonest(coloursAlong(surface, line, side))!);
    return one === undefined ? [] : mixed(one, other!);
  });
  const plain = [line.ground, commonest(around) ?? line.ground];
  const colours = coloursAlong(surface, line, y);
  const open = colours.filter((colour) => plain.some((each) => contrast(colour, each) <= 5));
  return open.length < colours.length * 0.2;
}

/** The heights, as shares of the picture's, at which something of a chart is drawn; and the least share of it there. */
const [DRAWN_HEIGHTS, MIN_DRAWN] = [[0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8], 0.02];

/** Whether anything is drawn where the line's chart was: a page that loads is empty there. */
function isDrawn(surface: Surface, line: Line): boolean {
  const colours = DRAWN_HEIGHTS.flatMap((share) => coloursAlong(surface, line, surface.height * share));
  const ground = commonest(colours)!;
  return colours.filter((colour) => contrast(colour, ground) > 30).length > colours.length * MIN_DRAWN;
}

/** The colours beside a line. They are taken from three rows, as a grid line may hide one of them. */
const coloursAlong = (surface: Surface, { left, length }: Line, y: number): Colour[] =>
  Array.from({ length: 200 }, (_, step) =>
    surface.at(Math.floor(left + (length * step) / 200), Math.floor(y) + [-6, 6, 9][step % 3]!),
  );
