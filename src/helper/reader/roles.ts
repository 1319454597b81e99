import { type Amount, type Label, says } from "./labels.ts";
import type { Line } from "./lines.ts";
import { evidenceFor, levelsOf } from "./liveAmount.ts";
import type { PriceAxis } from "./priceAxis.ts";
import type { Row, Setting } from "./rowReader.ts";
import { alike, contrast, hueOf } from "./surface.ts";

/**
 * Which row is the position. Many charts draw its take-profit and stop-loss just like it, a size and an amount, so
 * the looks are weighed; and only a position's amount moves while its line stays.
 */

/** What one scan leaves of a row for the next. */
export interface Sighting {
  line: Line;
  size?: number;
  amount: number;
  role: "position" | "level" | "unknown";
  isLive: boolean;
  /** Where the chart's resting orders stood. */
  orders: string;
}

export interface Entry extends Sighting {
  row: Row;
  label: Label & { amount: Amount };
  /** What its words call it. */
  named?: "takeProfit" | "stopLoss";
  /** What the amounts on the chart say for it, or against it when negative. */
  evidence: number;
  /** What they say of an amount in plain brackets: 1 for a gain, -1 for a loss. */
  sign?: number;
}

export interface Roles {
  position?: Entry & { size: number };
  takeProfit?: Entry;
  stopLoss?: Entry;
  entries: Entry[];
  log: string[];
}

export function assignRoles(rows: Row[], earlier: Sighting[], { axis, symbol }: Setting = {}): Roles {
  const orders = String(
    rows
      .filter(isOrder)
      .map(({ line }) => Math.round(line.y))
      .sort(),
  );
  const entries = rows.flatMap((row) => entryOf(row, earlier, orders) ?? []);
  const lines = rows.map(({ line }) => line.y);
  for (const entry of axis ? entries : []) {
    const others = entries.filter((other) => other !== entry);
    const evidence = (amount: number) => evidenceFor({ ...entry, amount }, others, lines, axis!, symbol);
    entry.evidence = evidence(entry.amount);
    if (!entry.label.amount.isInBrackets) continue;
    const forGain = evidence(-entry.amount);
    if (Math.max(forGain, entry.evidence) > 0) entry.sign = Math.sign(forGain - entry.evidence);
    entry.evidence = Math.max(forGain, entry.evidence);
  }
  const candidates = entries.filter(
    (entry): entry is Entry & { size: number } => entry.size !== undefined && mayBePosition(entry, axis),
  );
  const rivals = [...candidates, ...entries.filter(({ named }) => named)];
  const ranked = candidates
    .map((entry) => ({
      entry,
      weight: weigh(entry, rivals),
    }))
    .sort((a, b) => b.weight - a.weight);
  const log = [`${rows.length} rows stand on lines; ${candidates.length} of them could be a position.`];
  const [best, second] = ranked;
  if (!best) return { entries, log };
  const doubt =
    second?.weight === best.weight
      ? "Two rows look alike, and neither amount has moved yet."
      : isBracketed(best.entry, rivals)
        ? undefined
        : doubtAbout(best.entry, candidates, rows);
  const position = best.entry;
  if (doubt) return { entries, log: [...log, doubt] };

  const others = entries.filter((entry) => entry !== position);
  const measured = axis ? levelsOf(position, others, axis, symbol) : [];
  const levels = others.filter((entry) => measured.includes(entry) || isAttached(entry, position, axis));
  if (
    hasLostItsMinus(
      position,
      levels.filter((level) => ordersOwning(level, rows).length === 0),
    )
  )
    return { entries, log: [...log, "The size has no sign, but its levels are those of a short position."] };
  for (const entry of entries) entry.role = levels.includes(entry) ? "level" : "unknown";
  position.role = "position";
  const { takeProfit, stopLoss } = sortLevels(levels, position);
  const signed = (level?: Entry) =>
    level &&
    withSign(
      hasThousands(level, position) ? withThousands(level) : level,
      Math.sign((position.line.y - level.line.y) * position.size),
    );
  return {
    position: withSign(position, position.sign),
    takeProfit: signed(takeProfit),
    stopLoss: signed(stopLoss),
    entries,
    log: [...log, `The position is ${position.size} at ${position.label.amount.text}.`],
  };
}

/** Where nothing tells what the brackets mean, the amount has no unit, and so is not told. */
function withSign<Kind extends Entry>(entry: Kind, sign = 0): Kind {
  const { amount } = entry.label;
  if (!amount.isInBrackets) return entry;
  const told = sign ? { value: Math.abs(amount.value) * sign } : { unit: undefined };
  return { ...entry, label: { ...entry.label, amount: { ...amount, ...told } } };
}

function mayBePosition(entry: Entry, axis?: PriceAxis): boolean {
  const { named, line, isLive, role, evidence, label } = entry;
  if (label.size?.isDoubtful && evidence <= 0) return false;
  if (named || isRule(line) || !isProfit(entry, axis)) return false;
  if (isLive || role === "position") return true;
  return role === "unknown" && (evidence >= 0 || says(label, "position", "profit"));
}

const namesPosition = (label: Label): boolean => says(label, "position", "profit", "long", "short");

/** The faint grey of a grid, or of a list of quotes, whose rows hold a number and a moving percentage too. */
const isRule = ({ colour, ground }: Line): boolean =>
  hueOf(colour) === undefined && contrast(colour, ground) < 70;

const isOrder = ({ label }: Row): boolean =>
  typeof label !== "string" && !label.amount && says(label, "limit", "stop", "buy", "sell");

/** The waiting orders whose level it may be: of its size, and on the side where its amount is made or lost. */
function ordersOwning({ size, amount, line }: Entry, rows: Row[]): Row[] {
  return rows.filter(isOrder).filter((order) => {
    const label = order.label as Label;
    const gainsAbove = Math.sign(amount * (order.line.y - line.y));
    const isOfSize = !label.size || Math.abs(label.size.value) === Math.abs(size!);
    return isOfSize && !says(label, gainsAbove > 0 ? "sell" : "buy");
  });
}

const hasSameUnit = (a: Entry, b: Entry): boolean => a.label.amount.unit === b.label.amount.unit;

function entryOf(row: Row, earlier: Sighting[], orders: string): Entry | undefined {
  const { label, line } = row;
  if (typeof label === "string" || !label.amount) return undefined;
  const { amount } = label;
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
  const unchanged = twins.find((seen) => seen.amount === amount.value && seen.size === size);
  const inPlace = earlier.find((seen) => seen.size === size && Math.abs(seen.line.y - line.y) < 1);
  // The levels of an order that is dragged stay in place, and their amounts move too.
  const hasMoved =
    !unchanged && inPlace?.orders === orders && inPlace.role !== "level" && inPlace.amount !== amount.value;
  return {
    row,
    line,
    label: { ...label, amount },
    size,
    amount: amount.value,
    orders,
    named: nameOf(row, label),
    evidence: 0,
    role: unchanged?.role ?? (twins.length === 1 && twins[0]!.role === "position" ? "position" : "unknown"),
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
function isProfit({ label, line, role, isLive, evidence }: Entry, axis?: PriceAxis): boolean {
  const { value, unit, isSigned } = label.amount;
  if (isSigned) return true;
  // The comma of a small price label is easily taken for a point.
  const isNear = (price: number, reach: number) =>
    [1, 1000, 0.001].some((factor) => Math.abs(value * factor - price) <= reach);
  if (axis && isNear(axis.priceAt(line.y), axis.toleranceAt(line.y) * 4)) return false;
  if (isLive || role === "position" || evidence > 0 || namesPosition(label)) return true;
  if (label.size!.isSigned || (unit === "PERCENT" && says(label, "buy", "sell"))) return true;
  if (unit === "TICKS" || unit === "PIPS" || unit === "POINTS") return true;
  const isMoney = unit === "USD" || unit === "EUR" || unit === "GBP";
  return (
    isMoney &&
    value === Number(value.toFixed(2)) &&
    axis !== undefined &&
    !isNear(axis.priceAt(line.y), axis.priceAt(axis.top) - axis.priceAt(axis.bottom))
  );
}

const hasFilledSize = ({ row: { cells }, label }: Entry): boolean =>
  label.size !== undefined &&
  cells[label.size.cell]!.isFilled &&
  contrast(cells[label.size.cell]!.ground, cells[label.amount.cell]!.ground) > 30;
const hasHue = ({ line }: Entry, from: number, to: number): boolean => {
  const hue = hueOf(line.colour);
  return hue !== undefined && hue >= from && hue <= to;
};
const isGreen = (entry: Entry): boolean => hasHue(entry, 80, 185);
const isBlue = (entry: Entry): boolean => hasHue(entry, 195, 290);
/** Red is also the colour of a short position, whose size has a sign. */
const hasLevelColour = (entry: Entry): boolean =>
  entry.amount > 0
    ? isGreen(entry)
    : hasHue(entry, 20, 60) || (entry.size! > 0 && (hasHue(entry, 0, 20) || hasHue(entry, 330, 360)));

function isBracketed(entry: Entry, entries: Entry[]): boolean {
  const others = entries.filter((other) => hasSameUnit(other, entry));
  const above = others.filter(({ line }) => line.y < entry.line.y);
  const below = others.filter(({ line }) => line.y > entry.line.y);
  return above.some((upper) => below.some((lower) => upper.amount * lower.amount < 0));
}

function weigh(entry: Entry, entries: Entry[]): number {
  const signs: [boolean, number][] = [
    [entry.isLive, 8],
    [entry.role === "position", 4],
    [namesPosition(entry.label), 4],
    [isBracketed(entry, entries), 3],
    [hasFilledSize(entry), 1],
    [entry.line.isSolid, 1],
    [!hasLevelColour(entry), 1],
    [isBlue(entry), 1],
  ];
  return signs.reduce(
    (sum, [holds, weight]) => (holds ? sum + weight : sum),
    Math.max(0, entry.evidence) * 6,
  );
}

const LIKE_A_LEVEL = "The row is drawn like a take-profit or a stop-loss, and its amount has not moved yet.";

/** Orders that wait for their entry have levels too, and a position out of sight leaves its levels in view. */
function doubtAbout(entry: Entry, candidates: Entry[], rows: Row[]): string | undefined {
  const { label, isLive, evidence, role } = entry;
  if (isLive || evidence > 0 || role === "position" || says(label, "position", "profit")) return undefined;
  if (ordersOwning(entry, rows).length > 0 && !hasFilledSize(entry)) return LIKE_A_LEVEL;
  // "Long 1", "Buy 1 at 1.0842": an order would tell its type.
  if (says(label, "long", "short") || (says(label, "buy", "sell") && says(label, "price"))) return undefined;
  const orders = rows.filter(isOrder);
  const isDrawnAlike = (other: Entry) =>
    other.size === entry.size &&
    says(other.label, "price") === says(entry.label, "price") &&
    other.line.isSolid === entry.line.isSolid &&
    hasFilledSize(other) === hasFilledSize(entry);
  const pair =
    candidates.length === 2 &&
    candidates.find((other) => other.amount * entry.amount < 0 && isDrawnAlike(other));
  if (
    pair &&
    (!isBlue(entry) || orders.some(({ line }) => (line.y - entry.line.y) * (line.y - pair.line.y) < 0))
  )
    return "The rows may be the two levels of an order.";
  const mayHidePosition = rows.some(
    ({ label, cells }) =>
      typeof label === "string" &&
      cells.some(({ isFilled }) => isFilled) &&
      cells.some(({ text }) => /[+-].?\d/.test(text)),
  );
  const isPlain = !entry.line.isSolid || (mayHidePosition && !hasFilledSize(entry));
  return isPlain && hasLevelColour(entry) ? LIKE_A_LEVEL : undefined;
}

/** The side that a level speaks for: 1 where it gains above the position or loses below it. */
const sideOf = (level: Entry, position: Entry): number =>
  Math.sign(level.amount * (position.line.y - level.line.y));

const hasLostItsMinus = (position: Entry, levels: Entry[]): boolean =>
  !position.label.size!.isSigned &&
  !says(position.label, "long", "short", "buy", "sell") &&
  levels.length > 0 &&
  levels.every((level) => level.label.amount.isSigned && sideOf(level, position) < 0);

/** Of its size and unit, and on the side where the amount is made or lost. */
const isLevelOf = (level: Entry, position: Entry): boolean =>
  Math.abs(level.size!) === Math.abs(position.size!) &&
  hasSameUnit(level, position) &&
  sideOf(level, position) === Math.sign(position.size!);

function isAttached(level: Entry, position: Entry, axis?: PriceAxis): boolean {
  if (level.label.amount.unit === undefined || level.isLive) return false;
  // A drawing may be called a target too.
  if (
    says(level.label, "target") &&
    !(hasSameUnit(level, position) && (level.size === undefined || isLevelOf(level, position)))
  )
    return false;
  if (level.size === undefined) return level.named !== undefined;
  if (
    mayBeThousands(level) &&
    !hasThousands(level, position) &&
    Math.abs(level.size) !== Math.abs(position.size!)
  )
    return false;
  const isPart = hasSameUnit(level, position) && Math.abs(level.size) <= Math.abs(position.size!);
  return level.named
    ? hasSameUnit(level, position) || Math.abs(level.size) === Math.abs(position.size!)
    : isPart && (level.label.amount.isSigned || (isLevelOf(level, position) && isProfit(level, axis)));
}

/** "TP 3 375.00 USD" */
const mayBeThousands = ({ label: { size, amount } }: Entry): boolean =>
  size?.cell === amount.cell && !size.isDoubtful && /^\d{3}(?!\d)/.test(amount.text);

/** "TP" and "3 375.00 USD" in cells of their own, on a chart that gives a size its own cell too. */
const hasThousands = (level: Entry, { label: { size, amount } }: Entry): boolean =>
  mayBeThousands(level) &&
  size?.cell !== amount.cell &&
  level.label.words.length > 0 &&
  level.label.words.every(({ cell }) => cell !== level.label.amount.cell);

function withThousands(level: Entry): Entry {
  const { amount } = level.label;
  const value = level.size! * 1000 + amount.value;
  const text = `${level.size} ${amount.text}`;
  return {
    ...level,
    size: undefined,
    amount: value,
    label: { ...level.label, size: undefined, amount: { ...amount, value, text } },
  };
}

/** Of several targets the nearest counts. A stop may have been moved into profit. */
function sortLevels(levels: Entry[], position: Entry): Pick<Roles, "takeProfit" | "stopLoss"> {
  const isStop = (level: Entry) =>
    level.named
      ? level.named === "stopLoss"
      : level.amount <= 0 || (level.amount < position.amount && !isGreen(level));
  const nearestFirst = levels.toSorted(
    (a, b) => Math.abs(a.line.y - position.line.y) - Math.abs(b.line.y - position.line.y),
  );
  return { takeProfit: nearestFirst.find((level) => !isStop(level)), stopLoss: nearestFirst.find(isStop) };
}
