import { isCounted } from "#model/pnlUnits.ts";
import type { PriceAxis } from "../axis/priceAxis.ts";
import type { Line } from "../picture/lines.ts";
import { alike, contrast, hueOf } from "../picture/surface.ts";
import type { Amount } from "../rows/amounts.ts";
import { type Label, says } from "../rows/labels.ts";
import type { Row } from "../rows/rowReader.ts";

/** A row with an amount: what it says, and how it is drawn. */

/** What one scan leaves of a row for the next, with where its amount began and ended. */
export interface Sighting extends Pick<Row, "left" | "right"> {
  line: Line;
  /** The price at which its line stands. */
  price?: number;
  size?: number;
  amount: number;
  /** "another" is a position beside the one that is followed. */
  role: "position" | "level" | "another" | "unknown";
  isLive: boolean;
  /** Where the chart's resting orders stood. */
  orders: string;
}

export interface Entry extends Sighting {
  row: Row;
  label: Label & { amount: Amount };
  /** What its words call it. */
  named?: "takeProfit" | "stopLoss";
  /** It was taken for a level, but its amount has moved by more than an exchange rate does, while its line stays. */
  isNoLevel: boolean;
  /** How much the amounts on the chart speak for the row as the position. Negative when they speak against it. */
  evidence: number;
  /** What the other amounts say of one in plain brackets: 1 for a gain, -1 for a loss. */
  sign?: number;
}

const MAX_EXCHANGE = 0.05;

export const namesPosition = (label: Label): boolean => says(label, "position", "profit", "long", "short");

export const hasSameUnit = (a: Entry, b: Entry): boolean => a.label.amount.unit === b.label.amount.unit;

export function entryOf(row: Row, earlier: Sighting[], orders: string, axis?: PriceAxis): Entry | undefined {
  const { label, line } = row;
  if (typeof label === "string" || !label.amount) return undefined;
  const { amount } = label;
  const { left, right } = row.cells[amount.cell]!;
  const written = label.size?.value;
  const isContradicted = written !== undefined && written < 0 && says(label, "long", "buy");
  const size =
    written === undefined || isContradicted
      ? undefined
      : says(label, "short", "sell")
        ? -Math.abs(written)
        : written;
  const twins = earlier.filter(
    (seen) => alike(seen.line.colour, line.colour) && seen.line.isSolid === line.isSolid,
  );
  // A price that runs may move the whole scale with every scan. A stop-loss at the entry price stands beside the position.
  const isInPlace = ({ line: { y }, price, ...seen }: Sighting) =>
    seen.left <= right &&
    seen.right >= left &&
    (Math.abs(y - line.y) < 1 ||
      (axis !== undefined && price !== undefined && Math.abs(axis.yOf(price) - line.y) < 1));
  const inPlace = earlier.find((seen) => seen.size === size && isInPlace(seen));
  // Another line may have lain on its own, or have gone from there.
  const unchanged = [...twins, ...(inPlace ? [inPlace] : [])].find(
    (seen) => seen.amount === amount.value && seen.size === size,
  );
  // The levels of an order that is dragged stay in place, and their amounts move too.
  const hasMoved = !unchanged && inPlace?.orders === orders && inPlace.role !== "level";
  return {
    row,
    left,
    right,
    line,
    price: axis?.priceAt(line.y),
    label: { ...label, amount },
    size,
    amount: amount.value,
    orders,
    named: nameOf(row, label),
    evidence: 0,
    isNoLevel:
      inPlace?.role === "level" &&
      Math.abs(inPlace.amount - amount.value) > Math.abs(inPlace.amount) * MAX_EXCHANGE,
    role:
      (inPlace?.role === "another" ? inPlace : unchanged)?.role ??
      (twins.length === 1 && twins[0]!.role === "position" ? "position" : "unknown"),
    isLive: hasMoved || (unchanged?.isLive ?? false),
  };
}

/** A position's row may carry plain buttons "TP" and "SL", with which those orders are made. */
function nameOf({ cells }: Row, label: Label): Entry["named"] {
  const isButton = (cell: number) =>
    label.size !== undefined &&
    cell < label.size.cell &&
    cell !== label.amount?.cell &&
    !cells[cell]!.isFilled &&
    cells[label.size.cell]!.isFilled;
  const named = { words: label.words.filter(({ cell }) => !isButton(cell)) };
  if (says(named, "takeProfit") && says(named, "stopLoss")) return undefined;
  if (says(named, "stopLoss") || says(label, "stop")) return "stopLoss";
  return says(named, "takeProfit", "target") || says(label, "limit") ? "takeProfit" : undefined;
}

/** An amount without a sign may be the line's own price, or a drawing's measure. */
export function isProfit({ label, line, role, isLive, evidence }: Entry, axis?: PriceAxis): boolean {
  const { value, unit, isSigned } = label.amount;
  if (isSigned) return true;
  // The comma of a small price label is easily taken for a point.
  const isNear = (price: number, reach: number) =>
    [1, 1000, 0.001].some((factor) => Math.abs(value * factor - price) <= reach);
  if (axis && isNear(axis.priceAt(line.y), axis.toleranceAt(line.y) * 4)) return false;
  if (isLive || role === "position" || evidence > 0 || namesPosition(label)) return true;
  if (label.size!.isSigned || (unit && isCounted(unit))) return true;
  if (!axis || unit === "PERCENT") return false;
  return !isNear(axis.priceAt(line.y), axis.priceAt(axis.top) - axis.priceAt(axis.bottom));
}

export const hasFilledSize = ({ row: { cells }, label }: Entry): boolean =>
  label.size !== undefined &&
  cells[label.size.cell]!.isFilled &&
  contrast(cells[label.size.cell]!.ground, cells[label.amount.cell]!.ground) > 30;
const hasHue = ({ line }: Entry, from: number, to: number): boolean =>
  ((hueOf(line.colour) ?? Number.NaN) - from + 360) % 360 <= to - from;
const isRed = (entry: Entry): boolean => hasHue(entry, 330, 380);
/** By a sign or a word. */
export const tellsSide = ({ label }: Entry): boolean =>
  label.size?.isSigned !== false || says(label, "long", "short", "buy", "sell");
/** Some charts tell a short by its red ground alone. */
export const mayBeShort = (entry: Entry): boolean =>
  !tellsSide(entry) && isRed(entry) && entry.row.cells[entry.label.amount.cell]!.isFilled;
export const isGreen = (entry: Entry): boolean => hasHue(entry, 80, 185);
export const isBlue = (entry: Entry): boolean => hasHue(entry, 195, 290);
/**
 * A level's colour is green, and where the row shows no gain also orange or red. Red counts only beside a positive
 * size, as short positions are red, too.
 */
export const hasLevelColour = (entry: Entry): boolean =>
  isGreen(entry) || (entry.amount <= 0 && (hasHue(entry, 20, 60) || (entry.size! > 0 && isRed(entry))));
