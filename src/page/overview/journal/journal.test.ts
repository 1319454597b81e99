/*
 * Checks how a list of clips becomes trading statistics, and how those become the texts on the
 * page. The journal cases build clips, pass them to buildJournal and compare the few result fields
 * that matter, while the date and axis helpers are called directly with values at the edges of
 * their ranges. Clips made by `trade` close at a local time, so the expected day keys hold in
 * whatever time zone the tests run.
 */
import { expect, test } from "vitest";
import type { ClipRecord, MergeInfo, PnlUnit } from "#model/clip.ts";
import { devClip } from "../../testing/clips.ts";
import { buildJournal, sumOf } from "./journal.ts";
import {
  journalCalendarCells,
  journalDateFromKey,
  journalDateKey,
  shiftJournalMonth,
} from "./journalDates.ts";
import {
  axisDates,
  dateLabel,
  formatAxis,
  journalMetrics,
  omissionNote,
  roundTicks,
} from "./journalTexts.ts";

/**
 * Runs on across the tests, so that no two calls of `trade` hand devClip the same number.
 */
let next = 0;
/**
 * `changes` is spread last and so overrides any default, the result included.
 */
const trade = (pnl: number | undefined, changes: Partial<ClipRecord> = {}) => {
  next += 1;
  // The date is built from local parts and stored as UTC; read back locally it is 4 March 2025
  // again, a Tuesday.
  return devClip(next, { pnl, pnlUnit: "USD", closedAt: new Date(2025, 2, 4, 15).toISOString(), ...changes });
};
const units = (...list: PnlUnit[]) => list.map((pnlUnit) => trade(1, { pnlUnit }));

test("an empty library has an empty journal", () => {
  const journal = buildJournal([]);
  expect(journal).toMatchObject({ unit: "USD", winRate: null, profitFactor: null, expectancy: null });
  expect(journal.weekdays).toHaveLength(7);
  expect(journalMetrics(journal).map(({ value }) => value)).toEqual(["—", "—", "—", "—", "—"]);
});

// Gross profit over gross loss: 2 / 1 gives 2, profit without loss is infinite, neither gives
// null, and 0 / 4 gives 0.
test.each([
  [[2, -1, 0], 2, "2.00"],
  [[5, 3], Number.POSITIVE_INFINITY, "∞"],
  [[0, 0], null, "—"],
  [[-4], 0, "0.00"],
])("trades of %j have a profit factor of %s", (results, factor, shown) => {
  const journal = buildJournal(results.map((pnl) => trade(pnl)));
  expect(journal.profitFactor).toBe(factor);
  expect(journalMetrics(journal)[2]?.value).toBe(shown);
});

test("results that cancel out make a flat day, cents included", () => {
  // Plain floating-point addition leaves about 5.6e-17 here, which would count as a green day.
  expect(buildJournal([0.1, 0.2, -0.3].map((pnl) => trade(pnl)))).toMatchObject({
    netPnl: 0,
    flatDays: 1,
    greenDays: 0,
    dayWinRate: 0,
  });
});

// The first two rows are ties, settled by the order of PNL_UNITS. In the last, the chosen unit has
// no trades, so the choice is passed over.
test.each<[PnlUnit[], PnlUnit | undefined, PnlUnit]>([
  [["TICKS", "USD"], undefined, "USD"],
  [["PIPS", "POINTS"], undefined, "POINTS"],
  [["PIPS", "PIPS", "USD"], undefined, "PIPS"],
  [["PIPS", "USD", "USD"], "PIPS", "PIPS"],
  [["USD"], "PIPS", "USD"],
])("of %j with %s chosen, %s is shown", (present, chosen, shown) => {
  expect(buildJournal(units(...present), chosen).unit).toBe(shown);
});

test("clips without a usable result are left out, and a note says how many", () => {
  const journal = buildJournal([
    trade(1),
    trade(undefined),
    trade(Number.NaN),
    trade(1, { closedAt: "soon" }),
    trade(1, { pnlUnit: "PIPS" }),
  ]);
  // Pending are the missing result, the NaN and the unreadable date. Dollars and pips have one
  // measured trade each, so one is left over whichever unit is shown.
  expect(journal).toMatchObject({ pendingCount: 3, otherUnitCount: 1 });
  expect(omissionNote(journal)).toBe(
    "3 clips are excluded until P&L, unit and closing date are known. 1 clip uses another P&L unit; switch units to review them.",
  );
});

test("a clip that is listed twice counts once, as it was listed last", () => {
  const clip = trade(1);
  // The copy keeps its id, so the two are one clip: 7, not 8.
  expect(buildJournal([clip, { ...clip, pnl: 7 }]).netPnl).toBe(7);
});

test("a position that was recorded in two clips counts once, with its last result", () => {
  const first = trade(50);
  const closedAt = new Date(2025, 2, 5, 9).toISOString();
  const second = trade(80, { closedAt, continuesClipId: first.id });
  // The later clip is listed first, yet its 80 counts, not 50 or the sum of 130.
  expect(buildJournal([second, first])).toMatchObject({ netPnl: 80, trades: [{ pnl: 80 }], pendingCount: 0 });
  // Without a result in the later clip the trade is pending; it does not fall back to the earlier
  // 50.
  expect(buildJournal([first, { ...second, pnl: undefined }])).toMatchObject({ trades: [], pendingCount: 1 });
});

test("a trade late in the evening belongs to its local date, and the total runs on from day to day", () => {
  // At 23:30 local time the UTC date may already be the next one, so a key cut from the ISO string
  // could name the wrong day.
  const late = (day: number, pnl: number) =>
    trade(pnl, { closedAt: new Date(2025, 2, day, 23, 30).toISOString() });
  // Listed newest first, to show that days are sorted before the total runs: 3, then 3 − 1 = 2.
  const { days, weekdays } = buildJournal([late(5, -1), late(4, 3)]);
  expect(days.map(({ date, cumulative }) => [date, cumulative])).toEqual([
    ["2025-03-04", 3],
    ["2025-03-05", 2],
  ]);
  expect(weekdays[1]).toEqual({ day: "Tue", pnl: 3, count: 1, wins: 1 });
});

// February 2015 starts on a Sunday and fills exactly four weeks. March 2025 starts on a Saturday:
// 6 + 31 = 37 days need 42 cells.
test.each([
  [2015, 1, 28, "2015-02-01", "2015-02-28"],
  [2025, 2, 42, "2025-02-23", "2025-04-05"],
  [1900, 0, 35, "1899-12-31", "1900-02-03"],
  [9999, 11, 35, "9999-11-28", "10000-01-01"],
])("month %i-%i has whole weeks", (year, month, cells, first, last) => {
  const grid = journalCalendarCells(year, month);
  expect([grid.length, grid[0]?.key, grid.at(-1)?.key]).toEqual([cells, first, last]);
});

// The last two rows would leave the supported range and stop at its first and last month.
test.each([
  ["2024-01", -1, "2023-12"],
  ["2023-11", 12, "2024-11"],
  ["1900-03", -12, "1900-01"],
  ["9999-05", 12, "9999-12"],
])("%s moved by %i months", (month, months, moved) => {
  expect(shiftJournalMonth(month, months)).toBe(moved);
});

test("years below 100 are taken as written", () => {
  expect(journalDateKey(journalDateFromKey("0050-06-15"))).toBe("0050-06-15");
});

test("an axis shortens its amounts, and writes the same minus sign as the rest of the page", () => {
  expect([-1234, 0, 250].map(formatAxis)).toEqual(["−1.2K", "0", "250"]);
});

// Marks are multiples of a round step that lie within the range, so −99.8 gets no mark below 0.
test.each([
  [-99.8, 19_165, [0, 5000, 10_000, 15_000]],
  [-2.4, 3.7, [-2, -1, 0, 1, 2, 3]],
  [-997, 1373, [-500, 0, 500, 1000]],
  [0, 0.12, [0, 0.1]],
  [0, 0, [0]],
])("an axis from %f to %f is marked at round figures", (low, high, ticks) => {
  expect(roundTicks(low, high)).toEqual(ticks);
});

// Each row is a set of clips that remain; "ab" is a clip merged from a and b. The trades stay 100,
// −60 and 0, which make 40.
test.each([
  ["all clips", ["a", "b", "c", "ab", "abc"]],
  ["one part of a merged clip", ["a", "c", "ab"]],
  ["two merged clips", ["ab", "abc"]],
  ["a merged clip and the end of a position that it begins", ["abc", "b2"]],
])("the trades and their total are the same with %s left", (_, ids) => {
  // With b2 present, b holds an interim 20 that b2 must replace; counting both would give 60, and
  // b alone 120.
  const results: Record<string, number> = { a: 100, b: ids.includes("b2") ? 20 : -60, b2: -60, c: 0 };
  // The id's length is the day of closing, so b2 closes a day after b.
  const facts = (id: string) => ({
    pnl: results[id]!,
    pnlUnit: "USD" as const,
    closedAt: `2026-01-0${id.length}`,
  });
  const clips = ids.map((id) => {
    if (id in results)
      return devClip(0, { id, ...facts(id), continuesClipId: id === "b2" ? "b" : undefined });
    const parts = [...id].map((clipId) => ({ clipId, symbol: clipId, ...facts(clipId) }));
    // A merged clip carries the sum of its parts, so counting it beside them would double their
    // results.
    return devClip(0, { id, merge: { parts } as MergeInfo, pnl: sumOf(parts) });
  });
  expect(buildJournal(clips)).toMatchObject({
    netPnl: 40,
    wins: 1,
    losses: 1,
    breakevens: 1,
    pendingCount: 0,
  });
});

test("another computer's clips count before they are downloaded, but a merged one not beside its originals", () => {
  const cloudSource = { accountId: "me", remote: true, downloadState: "pending" } as const;
  // The ids differ only in the UUID's version digit, 5 against 4. A total of 100 shows that one of
  // the two was dropped, and it is not reported as pending either.
  const clips = [
    trade(100, { id: "94792a7a-8688-576e-956a-be1455d57c79", cloudSource }),
    trade(100, { id: "94792a7a-8688-476e-956a-be1455d57c79", cloudSource }),
  ];
  expect(buildJournal(clips)).toMatchObject({ netPnl: 100, pendingCount: 0 });
});

test("a chart's axis labels few of many days, and tells their year where one of them would not say which", () => {
  // Built and cut in UTC, so that no time zone shifts a key.
  const days = (count: number) =>
    Array.from({ length: count }, (_, day) =>
      new Date(Date.UTC(2020, 0, 1 + day)).toISOString().slice(0, 10),
    );
  // Thirty days keep their labels; 3000 are thinned to 60, the last day among them, and span
  // several years.
  const [weeks, years] = [axisDates(days(30)), axisDates(days(3000))];
  expect([weeks.dates, weeks.label("2020-01-08")]).toEqual([days(30), dateLabel("2020-01-08")]);
  expect([years.dates.length, years.dates.at(-1)]).toEqual([60, days(3000).at(-1)]);
  expect(years.label("2022-01-08")).toContain("2022");
});
