import type { ProtectiveLevel } from "#model/clip.ts";
import type { PriceAxis } from "../axis/priceAxis.ts";
import { hasLineLike, type Line, rowsAround, seenLength } from "../picture/lines.ts";
import { alike, type Box, type Colour, commonest, contrast, meet, type Surface } from "../picture/surface.ts";
import { isWhole, type Row } from "../rows/rowReader.ts";

/** Where a position was last seen. */
export interface Anchor {
  symbol?: string;
  line: Line;
  /** The colours of its text; see `Row`. */
  inks?: Colour[];
  x: number;
  textHeight: number;
  entryPrice?: number;
  /** How far its place may be off, where another line runs beside its own. */
  tolerance?: number;
  levels?: Partial<Record<"takeProfit" | "stopLoss", PlacedLevel>>;
  /** Where other lines ran, which may look like its own: those of orders and drawings. */
  others?: { y: number; price?: number }[];
  /** The commonest colours beside the line, and far above and below it. */
  grounds?: Colour[];
  axisGround?: Colour;
}

interface PlacedLevel {
  told: ProtectiveLevel;
  /** The position's size when the level was read. */
  size: number;
  left: number;
  right: number;
  y: number;
  price?: number;
}

/** The height at which a price stands on the chart as it is shown now, or `y` where that cannot be told. */
const placeOf = ({ price, y }: { price?: number; y: number }, axis?: PriceAxis): number =>
  axis && price !== undefined ? axis.yOf(price) : y;

const isUnder = (panels: Box[], { left, right, y }: { left: number; right: number; y: number }): boolean =>
  panels.some((panel) => meet(panel, { left, right, top: y - 1, bottom: y + 1 }));

/** Whether a panel covers a level, which then still counts. */
export function isCoveredLevel(level: PlacedLevel, size: number, panels: Box[], axis?: PriceAxis): boolean {
  return level.size === size && isUnder(panels, { ...level, y: placeOf(level, axis) });
}

/** Whether a line stands where the held position's did, and is drawn like it. */
export const isInPlaceOf = (held: Anchor, line: Line, axis?: PriceAxis): boolean =>
  Math.abs(line.y - placeOf({ price: held.entryPrice, y: held.line.y }, axis)) < held.textHeight * 0.4 &&
  alike(line.colour, held.line.colour) &&
  line.isSolid === held.line.isSolid;

/** Whether the position's entry price lies beyond the prices in view; nothing when that cannot be told. */
export const isOutOfSight = ({ entryPrice }: Anchor, axis?: PriceAxis): boolean | undefined =>
  axis && entryPrice !== undefined
    ? !(axis.yOf(entryPrice) > axis.top && axis.yOf(entryPrice) < axis.bottom)
    : undefined;

/** Looks for a held position whose row was not read: it may be covered, scrolled away, or gone. */
export function lookFor(
  held: Anchor,
  { surface, lifted }: { surface: Surface; lifted: Surface },
  rows: Row[],
  panels: Box[],
  axis?: PriceAxis,
) {
  const { entryPrice, tolerance = 0, line, inks = [], textHeight } = held;
  if (entryPrice !== undefined && !axis) return { isGone: false };
  const y = placeOf({ price: entryPrice, y: line.y }, axis);
  const positionOffScreen = isOutOfSight(held, axis);
  // The times below the chart may seem to stand on the border of its lowest label.
  const mayBeIt = (row: Row) =>
    (!axis || row.top < axis.bottom) &&
    alike(row.line.colour, line.colour) &&
    row.line.isSolid === line.isSolid &&
    typeof row.label === "string" &&
    Math.abs(row.right - held.x) < textHeight * 4;
  const turned = turnedColours(line.colour);
  // The lines of other rows and of other prices may lie on the position's place. A row without an amount may be its own.
  const others = [
    ...rows.filter(isWhole).map((row) => row.line.y),
    ...(axis?.tags ?? [])
      .filter(({ price }) => Math.abs(price - (entryPrice ?? price)) > axis!.toleranceAt(y))
      .map((tag) => tag.y),
  ];
  const play = axis && entryPrice !== undefined ? Math.abs(axis.yOf(entryPrice + tolerance) - y) : 0;
  const places = rowsAround(y, Math.min(textHeight * 1.4, Math.max(textHeight * 0.4, play))).filter((row) =>
    others.every((other) => Math.abs(row + 0.5 - other) > textHeight * 0.2),
  );
  const hasLineAt = (places: number[]) =>
    [line.colour, ...inks, ...(line.isSolid ? turned : [])].some((colour) =>
      // A crosshair may run on the line, or close beside it.
      [surface, lifted].some((picture) => hasLineLike(picture, { ...line, colour }, places, textHeight)),
    );
  const positionLinePresent = rows.some(mayBeIt) || (!positionOffScreen && hasLineAt(places));
  const isUnseen = !positionOffScreen && !positionLinePresent && !isCovered(held, surface, y, axis);
  const column = { left: held.x - textHeight * 4, right: held.x };
  const isRowHidden = isUnder(panels, { ...column, y });
  const known = [
    ...rows.filter(isWhole).map((row) => Math.floor(row.line.y)),
    ...(held.others ?? []).map((other) => Math.floor(placeOf(other, axis))),
  ];
  const isBeside = (row: number) => known.some((other) => Math.abs(row - other) <= 2);
  // An add moves the row, perhaps under the panel that tells of it. Its line still runs into that.
  const mayHaveMoved =
    isUnseen &&
    panels
      .filter(({ left, right }) => left < column.right && right > column.left)
      .some(({ top, bottom }) =>
        hasLineAt(rowsAround((top + bottom) / 2, (bottom - top) / 2).filter((row) => !isBeside(row))),
      );
  const hasLeft = isUnseen && !mayHaveMoved && (!isRowHidden || isTellingBeside(panels, line, y, textHeight));
  // What hides its place may hide the line, too.
  return {
    positionOffScreen,
    positionLinePresent: positionLinePresent || (hasLeft ? false : undefined),
    isGone: hasLeft,
  };
}

/** Whether enough of a line's place lies beside the panels that the line would be seen there. */
function isTellingBeside(panels: Box[], line: Line, y: number, textHeight: number): boolean {
  const { left, length } = line;
  const over = panels.filter((panel) => isUnder([panel], { left, right: left + length, y }));
  const ends = [left, ...over.flatMap((panel) => [panel.left, panel.right]), left + length];
  return ends.some((from) => {
    const next = Math.min(...ends.filter((end) => end > from));
    const isOpen = !isUnder(over, { left: from + 1, right: next - 1, y });
    return isOpen && next - from > seenLength(line, textHeight) * 1.5;
  });
}

const REDS = [0x4536f2];
const GREENS = [0x50af4c, 0x81cb0e, 0x9aa626];

/** Some charts turn a position from green to red and back with its P&L. */
function turnedColours(colour: Colour): Colour[] {
  const isOneOf = (colours: Colour[]) => colours.some((each) => alike(each, colour));
  return isOneOf(REDS) ? GREENS : isOneOf(GREENS) ? REDS : [];
}

export const groundsAround = (surface: Surface, line: Line): Colour[] =>
  [line.y, surface.height / 4, surface.height * 0.75].map((y) => commonest(coloursAlong(surface, line, y))!);

/** Whether something covers the chart where the line was. Only told near its old place, as the ground may be a gradient. */
function isCovered(held: Anchor, surface: Surface, y: number, axis?: PriceAxis): boolean {
  const { line, grounds, axisGround } = held;
  if (!grounds || Math.abs(y - line.y) > surface.height * 0.05) return false;
  // The chart may have been turned from dark to light since, and its axis with it.
  const ground = groundOf(axis);
  const isRecoloured = ground !== undefined && axisGround !== undefined && contrast(ground, axisGround) > 5;
  const plain = isRecoloured ? [ground] : [line.ground, ...grounds];
  const colours = coloursAlong(surface, line, y);
  const open = colours.filter((colour) => plain.some((each) => contrast(colour, each) <= 5));
  return open.length < colours.length * 0.2;
}

export const groundOf = (axis?: PriceAxis): Colour | undefined =>
  commonest((axis?.ticks ?? []).map(({ ground }) => ground));

/** The colours beside a line. They are taken from three rows, as a grid line may hide one of them. */
const coloursAlong = (surface: Surface, { left, length }: Line, y: number): Colour[] =>
  Array.from({ length: 200 }, (_, step) =>
    surface.at(Math.floor(left + (length * step) / 200), Math.floor(y) + [-6, 6, 9][step % 3]!),
  );
