/*
 * Turns clips into the statistics that the journal shows. Clips are first resolved to trades, then
 * trades without a usable time, result or unit are set aside, and one unit is picked, since
 * amounts in different units can't be added. The remaining trades are sorted by closing time and
 * grouped into days, and the weekdays are summed from those days. Sums go through one rounding
 * addition, so that totals which cancel out compare equal to zero.
 */
import type { ListedClip } from "#model/clip.ts";
import { PNL_UNITS, type PnlUnit } from "#model/pnlUnits.ts";
import { type LibraryTrade, tradesAcross } from "#model/trades.ts";
import { journalDateFromKey, journalDateKey, WEEKDAYS } from "./journalDates.ts";

/** The library as trading statistics: trades in one unit, by the local date on which they closed. */

export interface JournalTrade extends Pick<LibraryTrade, "id" | "clip" | "symbol" | "side"> {
  /** Milliseconds since the epoch. */
  closedAt: number;
  /**
   * Key of the local closing date, by which trades are grouped.
   */
  day: string;
  pnl: number;
  unit: PnlUnit;
}

interface Tally {
  pnl: number;
  wins: number;
}

export interface JournalDay extends Tally {
  date: string;
  /** This day's and all earlier days' results. */
  cumulative: number;
  /**
   * Breakeven trades are in neither `wins` nor `losses`, so the two may add up to less than
   * `trades.length`.
   */
  losses: number;
  trades: JournalTrade[];
}

export interface JournalWeekday extends Tally {
  day: string;
  count: number;
}

export interface TradingJournal {
  unit: PnlUnit;
  /**
   * Units with at least one measured trade, in the order of PNL_UNITS; empty when nothing is
   * measured.
   */
  availableUnits: PnlUnit[];
  /** Trades whose closing time, result or unit is not known. */
  pendingCount: number;
  otherUnitCount: number;
  /** Oldest first. */
  trades: JournalTrade[];
  days: JournalDay[];
  /** Monday first. */
  weekdays: JournalWeekday[];
  netPnl: number;
  grossProfit: number;
  /**
   * The size of the losses as a positive number.
   */
  grossLoss: number;
  wins: number;
  losses: number;
  breakevens: number;
  /** Percent; null without trades. */
  winRate: number | null;
  /**
   * Infinity when there is profit but no loss, null when there is neither.
   */
  profitFactor: number | null;
  expectancy: number | null;
  /**
   * Percent of days with trades that ended above zero; flat days count in the whole.
   */
  dayWinRate: number | null;
  greenDays: number;
  redDays: number;
  flatDays: number;
}

export function buildJournal(clips: readonly ListedClip[], selectedUnit?: PnlUnit): TradingJournal {
  const recorded = tradesAcross(clips);
  const measured = recorded.flatMap((trade) => measure(trade) ?? []);
  const counts = groupBy(measured, (trade) => trade.unit);
  const availableUnits = PNL_UNITS.filter((unit) => counts.has(unit));
  const countOf = (unit: PnlUnit) => counts.get(unit)?.length ?? 0;
  // toSorted is stable, so units with equally many trades keep the order of PNL_UNITS.
  const busiest = availableUnits.toSorted((a, b) => countOf(b) - countOf(a))[0] ?? "USD";
  const unit = selectedUnit && counts.has(selectedUnit) ? selectedUnit : busiest;

  // The id settles equal closing times, so the order doesn't depend on how the clips were listed.
  const trades = (counts.get(unit) ?? []).toSorted(
    (a, b) => a.closedAt - b.closedAt || a.id.localeCompare(b.id),
  );
  const days = daysOf(trades);
  const won = trades.filter((trade) => trade.pnl > 0);
  const lost = trades.filter((trade) => trade.pnl < 0);
  const netPnl = sumOf(trades);
  const grossProfit = sumOf(won);
  // Without losses the negated sum is −0, which `|| 0` turns into a plain 0.
  const grossLoss = -sumOf(lost) || 0;
  const greenDays = days.filter((day) => day.pnl > 0).length;
  const redDays = days.filter((day) => day.pnl < 0).length;
  const share = (part: number, whole: number) => (whole > 0 ? part / whole : null);
  const percentage = (part: number, whole: number) => (whole > 0 ? (part / whole) * 100 : null);
  return {
    unit,
    availableUnits,
    pendingCount: recorded.length - measured.length,
    otherUnitCount: measured.length - trades.length,
    trades,
    days,
    weekdays: weekdaysOf(days),
    netPnl,
    grossProfit,
    grossLoss,
    wins: won.length,
    losses: lost.length,
    breakevens: trades.length - won.length - lost.length,
    winRate: percentage(won.length, trades.length),
    profitFactor: share(grossProfit, grossLoss) ?? (grossProfit > 0 ? Number.POSITIVE_INFINITY : null),
    expectancy: share(netPnl, trades.length),
    dayWinRate: percentage(greenDays, days.length),
    greenDays,
    redDays,
    flatDays: days.length - greenDays - redDays,
  };
}

/**
 * Gives undefined for a trade that can't be counted; the caller's flatMap drops it, and the
 * difference in length becomes `pendingCount`.
 */
function measure(trade: LibraryTrade): JournalTrade | undefined {
  const closedAt = Date.parse(trade.closedAt);
  const { id, clip, symbol, side, pnl, pnlUnit: unit } = trade;
  if (Number.isNaN(closedAt) || typeof pnl !== "number" || !Number.isFinite(pnl) || !unit) return;
  return { id, clip, symbol, side, closedAt, day: journalDateKey(new Date(closedAt)), pnl, unit };
}

/**
 * Parts keep their order within a group, so the trades of a day stay sorted by closing time.
 */
function groupBy<Part, Key>(parts: readonly Part[], keyOf: (part: Part) => Key): Map<Key, Part[]> {
  const groups = new Map<Key, Part[]>();
  for (const part of parts) {
    const key = keyOf(part);
    const group = groups.get(key);
    if (group) group.push(part);
    else groups.set(key, [part]);
  }
  return groups;
}

/**
 * Adds without the tiny error of binary fractions, so that a day of +0.10, +0.20 and −0.30 comes to exactly
 * 0.
 */
const add = (sum: number, value: number) => Math.round((sum + value) * 1e8) / 1e8;
/**
 * Rounds to eight decimals after each addition, so errors can't pile up over a long list.
 */
export const sumOf = (parts: readonly { pnl: number }[]) =>
  parts.reduce((sum, part) => add(sum, part.pnl), 0);

/**
 * Sorting must come before the mapping, which carries `cumulative` from one day to the next. Keys
 * with four-digit years sort by date as plain text.
 */
function daysOf(trades: readonly JournalTrade[]): JournalDay[] {
  let cumulative = 0;
  return [...groupBy(trades, (trade) => trade.day)]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([date, closed]) => {
      const pnl = sumOf(closed);
      cumulative = add(cumulative, pnl);
      const count = (holds: (trade: JournalTrade) => boolean) => closed.filter(holds).length;
      return {
        date,
        pnl,
        cumulative,
        wins: count((trade) => trade.pnl > 0),
        losses: count((trade) => trade.pnl < 0),
        trades: closed,
      };
    });
}

function weekdaysOf(days: readonly JournalDay[]): JournalWeekday[] {
  const byWeekday = groupBy(days, (day) => journalDateFromKey(day.date).getDay());
  // getDay counts from Sunday as 0, so 0 comes last here. A weekday without trades still gets its
  // entry, with zeros.
  return [1, 2, 3, 4, 5, 6, 0].map((weekday) => {
    const on = byWeekday.get(weekday) ?? [];
    return {
      day: WEEKDAYS[weekday]!,
      pnl: sumOf(on),
      count: on.reduce((sum, day) => sum + day.trades.length, 0),
      wins: on.reduce((sum, day) => sum + day.wins, 0),
    };
  });
}
