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
import { evidenceFor, isLevelOf } from "./liveAmount.ts";

/**
 * Which row is the position. Many charts draw its take-profit and stop-loss just like it, a size and an amount, so
 * the looks are weighed; and only a position's amount moves while its line stays.
 */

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
  const orders = rows.filter(isOrder);
  const places = String(orders.map(({ line }) => Math.round(line.y)).sort());
  const entries = rows.flatMap((row) => entryOf(row, earlier, places, axis) ?? []);
  const tagged = axis?.tags.map(({ y }) => y) ?? [];
  const hidden = tagged.filter((y) => panels.some(({ top, bottom }) => y > top && y < bottom));
  // The last price's tag is not that of its instrument's name, which stands on its line.
  const read = rows.filter((row) => !isName(row)).map(({ line }) => line.y);
  const lines = { read, hidden };
  for (const entry of axis ? entries : []) {
    const others = besideAxisWith(entry, entries, axis);
    const row = { ...entry, namesPrice: says(entry.label, "price") };
    const evidence = (amount: number, size = entry.size) =>
      evidenceFor({ ...row, amount, size }, others, lines, axis!, symbol);
    entry.evidence = evidence(entry.amount);
    // Many charts give the position's size a ground of its own, and its levels' not.
    const marked = [entry, ...others].filter(hasFilledSize);
    if (marked.length === 1 && others.some(({ size }) => size !== undefined))
      entry.evidence = marked[0] === entry ? Math.max(0, entry.evidence) : Math.min(0, entry.evidence);
    // Where a loss is red, too, only the prices can tell a short. A gain is red only there.
    const forShort = mayBeShort(entry)
      ? evidence(entry.amount, -entry.size!) + Number(entry.amount > 0)
      : -Infinity;
    if (forShort > entry.evidence && entry.role !== "position" && !isOfHeld?.(entry.row))
      Object.assign(entry, { isLive: false, evidence: -1 } satisfies Partial<Entry>);
    if (!entry.label.amount.brackets) continue;
    const [forGain, forLoss] = [evidence(Math.abs(entry.amount)), evidence(-Math.abs(entry.amount))];
    entry.evidence = Math.max(forGain, forLoss);
    if (entry.evidence > 0) entry.sign = Math.sign(forGain - forLoss);
  }
  for (const entry of entries.filter(({ row }) => isOverHeld?.(row)))
    if (entry.role !== "position" && !entry.isNoLevel && !(entry.evidence > 0 && hasFilledSize(entry)))
      Object.assign(entry, { role: "level", isLive: false } satisfies Partial<Entry>);
  const candidates = entries.filter(
    (entry): entry is Entry & { size: number } =>
      entry.size !== undefined && mayBePosition(entry, axis) && !(isOfHeld && entry.role === "another"),
  );
  const rivals = [...candidates, ...entries.filter(({ named }) => named)];
  const ranked = candidates
    .map((entry) => ({ entry, weight: weigh(entry, rivals, isOfHeld?.(entry.row)) }))
    .sort((a, b) => b.weight - a.weight);
  // The line of a stop-loss close by may be taken for the position's.
  const followed = ranked.find(({ entry }) => isOfHeld?.(entry.row))?.entry;
  // While the position's size stays, its levels' amounts do not move. So a row whose amount moves is another position.
  const isUnchanged = earlier.some(({ role, size }) => role === "position" && size === followed?.size);
  for (const entry of followed && isUnchanged ? entries : [])
    if (entry !== followed && !entry.named && (entry.isNoLevel || (entry.isLive && entry.size !== undefined)))
      entry.role = "another";
  const log = [`${rows.length} rows stand on lines; ${candidates.length} of them could be a position.`];
  const [best, second] = ranked;
  if (!best) return { entries, log };
  const position = best.entry;
  const doubt =
    position === followed
      ? undefined
      : isHeldOutOfSight && !position.isLive
        ? "The open position is out of sight, and the row may be one of its levels."
        : second?.weight === best.weight
          ? "Two rows look alike, and neither amount has moved yet."
          : doubtAbout(position, rivals, rows);
  if (doubt) return { entries, log: [...log, doubt] };

  const others = besideAxisWith(position, entries, axis).filter(({ role }) => role !== "another");
  const isMeasured = (entry: Entry) => axis && isLevelOf(entry, position, axis, symbol);
  const levels = others.filter((entry) => isMeasured(entry) || isAttached(entry, position, axis));
  const own = levels.filter((level) => ordersOwning(level, rows).length === 0);
  if (hasLostItsMinus(position, own))
    return { entries, log: [...log, "The size has no sign, but its levels are those of a short position."] };
  for (const entry of entries)
    if (entry.role !== "another") entry.role = levels.includes(entry) ? "level" : "unknown";
  position.role = "position";
  const meaning = bracketsBy(position, brackets);
  const told = withSign(position, position.sign || (position.label.amount.brackets === "both" ? meaning : 0));
  log.push(`The position is ${position.size} at ${position.label.amount.text}.`);
  return { position: told, ...sortLevels(levels, told), entries, brackets: meaning, log };
}

/** The others on the same side of the axis. Beyond it, an order ticket may show a take-profit, too. */
const besideAxisWith = (entry: Entry, entries: Entry[], axis?: PriceAxis): Entry[] =>
  entries.filter((other) => other !== entry && (!axis || isBeyond(other, axis) === isBeyond(entry, axis)));
const isBeyond = ({ row }: Entry, axis: PriceAxis): boolean => row.left > axis.left;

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

const isName = ({ label }: Row): boolean =>
  typeof label !== "string" && !label.size && !label.amount && label.words.length === 0;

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

function weigh(entry: Entry, entries: Entry[], isOfHeld = false): number {
  const signs: [sign: boolean | number, weight: number][] = [
    // More than its looks can weigh.
    [isOfHeld, 10],
    [Math.max(0, entry.evidence), 6],
    [entry.isLive, 8],
    [entry.role === "position", 4],
    [namesPosition(entry.label), 4],
    [isBracketed(entry, entries), 3],
    [entry.line.isSolid, 1],
    [!hasLevelColour(entry), 1],
    [isBlue(entry), 1],
    [hasFilledSize(entry), 2],
  ];
  return signs.reduce((sum, [sign, weight]) => sum + Number(sign) * weight, 0);
}

const LIKE_A_LEVEL = "The row is drawn like a take-profit or a stop-loss, and its amount has not moved yet.";

/** Orders that wait for their entry have levels too, and a position out of sight leaves its levels in view. */
function doubtAbout(entry: Entry, rivals: Entry[], rows: Row[]): string | undefined {
  const { label, isLive, evidence, role } = entry;
  if (isLive || evidence > 0 || role === "position" || says(label, "position", "profit")) return undefined;
  if (isBracketed(entry, rivals)) return undefined;
  if (ordersOwning(entry, rows).length > 0 && !hasFilledSize(entry)) return LIKE_A_LEVEL;
  // "Long 1", "Buy 1 at 1.0842": an order would tell its type.
  if (says(label, "long", "short") || (says(label, "buy", "sell") && says(label, "price"))) return undefined;
  const unread = rows.filter((row) => typeof row.label === "string");
  const mayHidePosition = unread.some(
    ({ cells }) => cells.some(({ isFilled }) => isFilled) && cells.some(({ text }) => /[+-].?\d/.test(text)),
  );
  const isPlain = !entry.line.isSolid || (mayHidePosition && !hasFilledSize(entry));
  return isPlain && hasLevelColour(entry) ? LIKE_A_LEVEL : undefined;
}
