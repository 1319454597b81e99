import { groupBy, type JournalDay, sumOf } from "./journal.ts";
import { journalDateFromKey, journalDateKey, monthOf } from "./journalDates.ts";

/** The trading days of years as bars that can still be told apart. */

const MOST_BARS = 90;
const PERIODS = ["day", "week", "month"] as const;

export type Period = (typeof PERIODS)[number];

export interface PeriodResult {
  /** Its first day. */
  date: string;
  pnl: number;
  wins: number;
  count: number;
}

/** In days where they fit, else in weeks from Sunday on, else in months. */
export function resultsByPeriod(days: readonly JournalDay[]): { period: Period; results: PeriodResult[] } {
  const [daily, weekly, monthly] = PERIODS.map((period) => ({ period, results: gather(days, period) }));
  return [daily!, weekly!].find(({ results }) => results.length <= MOST_BARS) ?? monthly!;
}

function gather(days: readonly JournalDay[], period: Period): PeriodResult[] {
  const periods = groupBy(days, ({ date }) => firstDayOf(period, date));
  return [...periods].map(([date, within]) => ({
    date,
    pnl: sumOf(within),
    wins: within.reduce((wins, day) => wins + day.wins, 0),
    count: within.reduce((count, day) => count + day.trades.length, 0),
  }));
}

function firstDayOf(period: Period, day: string): string {
  if (period === "day") return day;
  if (period === "month") return `${monthOf(day)}-01`;
  const date = journalDateFromKey(day);
  date.setDate(date.getDate() - date.getDay());
  return journalDateKey(date);
}
