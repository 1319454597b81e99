import { expect, test } from "vitest";
import type { JournalDay, JournalTrade } from "./journal.ts";
import { journalDateKey } from "./journalDates.ts";
import { resultsByPeriod } from "./journalPeriods.ts";

/** Every day from Wednesday, 1 January 2025, on. */
const days = (count: number): JournalDay[] =>
  Array.from({ length: count }, (_, index) => ({
    date: journalDateKey(new Date(2025, 0, 1 + index, 12)),
    pnl: 1,
    cumulative: index + 1,
    wins: 1,
    losses: 1,
    trades: Array<JournalTrade>(2),
  }));

test.each([
  [90, "day", 90, { date: "2025-01-01", pnl: 1, wins: 1, count: 2 }],
  [91, "week", 14, { date: "2024-12-29", pnl: 4, wins: 4, count: 8 }],
  [730, "month", 24, { date: "2025-01-01", pnl: 31, wins: 31, count: 62 }],
])("%i trading days are drawn by the %s", (count, period, bars, first) => {
  const drawn = resultsByPeriod(days(count));
  expect([drawn.period, drawn.results.length, drawn.results[0]]).toEqual([period, bars, first]);
});
