import type { PriceAxis } from "../axis/priceAxis.ts";
import type { Line } from "../picture/lines.ts";
import { contrast, hueOf } from "../picture/surface.ts";
import { type Label, says } from "../rows/labels.ts";
import type { Row, Setting } from "../rows/rowReader.ts";
import {
  type Entry,
  entryOf,
  hasFilledSize,
  hasLevelColour,
  hasSameUnit,
  isBlue,
  isProfit,
  mayBeShort,
  namesPosition,
  type Sighting,
} from "./entries.ts";
import { bracketsBy, hasLostItsMinus, isAttached, type Levels, sortLevels, withSign } from "./levels.ts";
import { evidenceFor, levelsOf } from "./liveAmount.ts";

/**
 * Which row is the position. Many charts draw its take-profit and stop-loss just like it, a size and an amount, so
 * the looks are weighed; and only a position's amount moves while its line stays.
 */

/** The weight of standing on the followed position's line, which is more than its looks can weigh. */
const FOLLOWED = 10;

export interface Roles extends Levels {
  position?: Entry & { size: number };
  entries: Entry[];
  log: string[];
  /** What an amount in plain brackets is here: 1 for a gain, -1 for a loss, 0 when the amounts disagree. */
  brackets?: number;
}

export function assignRoles(
  rows: Row[],
  earlier: Sighting[],
  { axis, symbol, panels = [], isOfHeld, isOverHeld, isHeldOutOfSight, brackets }: Setting = {},
): Roles {
  const orders = String(
    rows
      .filter(isOrder)
      .map(({ line }) => Math.round(line.y))
      .sort(),
  );
  const entries = rows.flatMap((row) => entryOf(row, earlier, orders, axis) ?? []);
  const lines = {
    read: rows.map(({ line }) => line.y),
    hidden: (axis?.tags ?? [])
      .map((tag) => tag.y)
      .filter((y) => panels.some(({ top, bottom }) => y > top && y < bottom)),
  };
  for (const entry of axis ? entries : []) {
    const others = entries.filter((other) => other !== entry && isBesideAxisWith(entry, other, axis));
    const namesPrice = says(entry.label, "price");
    const evidence = (amount: number) =>
      evidenceFor({ ...entry, amount, namesPrice }, others, lines, axis!, symbol);
    entry.evidence = evidence(entry.amount);
    // Many charts give the position's size a ground of its own, and its levels' not.
    if (hasFilledSize(entry) && others.some(({ size }) => size !== undefined) && !others.some(hasFilledSize))
      entry.evidence = Math.max(0, entry.evidence);
    // Only the prices can say that it is a long.
    if (mayBeShort(entry) && entry.role !== "position" && evidence(-entry.amount) >= entry.evidence)
      Object.assign(entry, { isLive: false, evidence: -1 } satisfies Partial<Entry>);
    if (!entry.label.amount.brackets) continue;
    const [forGain, forLoss] = [evidence(Math.abs(entry.amount)), evidence(-Math.abs(entry.amount))];
    entry.evidence = Math.max(forGain, forLoss);
    if (entry.evidence > 0) entry.sign = Math.sign(forGain - forLoss);
  }
  for (const entry of entries)
    if (entry.role !== "position" && !entry.isNoLevel && isOverHeld?.(entry.row))
      Object.assign(entry, { role: "level", isLive: false } satisfies Partial<Entry>);
  const candidates = entries.filter(
    (entry): entry is Entry & { size: number } =>
      entry.size !== undefined && mayBePosition(entry, axis) && !(isOfHeld && entry.role === "another"),
  );
  const rivals = [...candidates, ...entries.filter(({ named }) => named)];
  // The line of a stop-loss close by may be taken for the position's.
  const [followed] = candidates
    .filter(({ row }) => isOfHeld?.(row))
    .sort((a, b) => weigh(b, rivals) - weigh(a, rivals));
  // While the position's size stays, its levels' amounts do not move. So a row whose amount moves is another position.
  const isUnchanged = earlier.some(({ role, size }) => role === "position" && size === followed?.size);
  for (const entry of followed && isUnchanged ? entries : [])
    if (entry !== followed && !entry.named && (entry.isNoLevel || (entry.isLive && entry.size !== undefined)))
      entry.role = "another";
  const ranked = candidates
    .map((entry) => ({ entry, weight: weigh(entry, rivals) + (entry === followed ? FOLLOWED : 0) }))
    .sort((a, b) => b.weight - a.weight);
  const log = [`${rows.length} rows stand on lines; ${candidates.length} of them could be a position.`];
  const [best, second] = ranked;
  if (!best) return { entries, log };
  const doubt =
    isHeldOutOfSight && !best.entry.isLive
      ? "The open position is out of sight, and the row may be one of its levels."
      : second?.weight === best.weight
        ? "Two rows look alike, and neither amount has moved yet."
        : best.entry === followed || isBracketed(best.entry, rivals)
          ? undefined
          : doubtAbout(best.entry, rows);
  const position = best.entry;
  if (doubt) return { entries, log: [...log, doubt] };

  const others = entries.filter(
    (entry) => entry !== position && entry.role !== "another" && isBesideAxisWith(position, entry, axis),
  );
  const measured = axis ? levelsOf(position, others, axis, symbol) : [];
  const levels = others.filter((entry) => measured.includes(entry) || isAttached(entry, position, axis));
  const own = levels.filter((level) => ordersOwning(level, rows).length === 0);
  if (hasLostItsMinus(position, own))
    return { entries, log: [...log, "The size has no sign, but its levels are those of a short position."] };
  for (const entry of entries)
    if (entry.role !== "another") entry.role = levels.includes(entry) ? "level" : "unknown";
  position.role = "position";
  const meaning = bracketsBy(position, brackets);
  const told = withSign(position, position.sign || (position.label.amount.brackets === "both" ? meaning : 0));
  return {
    position: told,
    ...sortLevels(levels, told),
    entries,
    brackets: meaning,
    log: [...log, `The position is ${position.size} at ${position.label.amount.text}.`],
  };
}

/** Whether both stand on the same side of the axis. Beyond it, an order ticket may show a take-profit, too. */
const isBesideAxisWith = (one: Entry, other: Entry, axis?: PriceAxis): boolean =>
  !axis || one.row.left > axis.left === other.row.left > axis.left;

function mayBePosition(entry: Entry, axis?: PriceAxis): boolean {
  const { named, line, isLive, role, evidence, label } = entry;
  if (label.size?.isDoubtful && evidence <= 0) return false;
  if (named || isRule(line) || !isProfit(entry, axis)) return false;
  if (isLive || role === "position" || role === "another") return true;
  return role === "unknown" && (evidence >= 0 || says(label, "position", "profit"));
}

/** The faint grey of a grid, or of a list of quotes, whose rows hold a number and a moving percentage too. */
const isRule = ({ colour, ground }: Line): boolean =>
  hueOf(colour) === undefined && contrast(colour, ground) < 70;

const isOrder = ({ label }: Row): boolean =>
  typeof label !== "string" && !label.amount && says(label, "limit", "stop", "buy", "sell");

/** The waiting orders that the row may be a level of: of its size, and with its amount on the right side of them. */
function ordersOwning({ size, amount, line }: Entry, rows: Row[]): Row[] {
  return rows.filter(isOrder).filter((order) => {
    const label = order.label as Label;
    const gainsAbove = Math.sign(amount * (order.line.y - line.y));
    const isOfSize = !label.size || Math.abs(label.size.value) === Math.abs(size!);
    return isOfSize && !says(label, gainsAbove > 0 ? "sell" : "buy");
  });
}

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
    [entry.line.isSolid, 1],
    [!hasLevelColour(entry), 1],
    [isBlue(entry), 1],
    [hasFilledSize(entry) && entries.some((other) => !hasFilledSize(other)), 2],
  ];
  return signs.reduce(
    (sum, [holds, weight]) => (holds ? sum + weight : sum),
    Math.max(0, entry.evidence) * 6,
  );
}

const LIKE_A_LEVEL = "The row is drawn like a take-profit or a stop-loss, and its amount has not moved yet.";

/** Orders that wait for their entry have levels too, and a position out of sight leaves its levels in view. */
function doubtAbout(entry: Entry, rows: Row[]): string | undefined {
  const { label, isLive, evidence, role } = entry;
  if (isLive || evidence > 0 || role === "position" || says(label, "position", "profit")) return undefined;
  if (ordersOwning(entry, rows).length > 0 && !hasFilledSize(entry)) return LIKE_A_LEVEL;
  // "Long 1", "Buy 1 at 1.0842": an order would tell its type.
  if (says(label, "long", "short") || (says(label, "buy", "sell") && says(label, "price"))) return undefined;
  const mayHidePosition = rows.some(
    ({ label, cells }) =>
      typeof label === "string" &&
      cells.some(({ isFilled }) => isFilled) &&
      cells.some(({ text }) => /[+-].?\d/.test(text)),
  );
  const isPlain = !entry.line.isSolid || (mayHidePosition && !hasFilledSize(entry));
  return isPlain && hasLevelColour(entry) ? LIKE_A_LEVEL : undefined;
}
