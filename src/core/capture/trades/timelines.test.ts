import { expect, test } from "vitest";
import type { PnlUnit } from "#model/clip.ts";
import { TradeTimelines } from "./timelines.ts";

test("P&L keeps what changed at least half a second apart and what came last, on the clip's own seconds", () => {
  const timelines = new TradeTimelines(10_000);
  const scans: [number, number | undefined, PnlUnit | undefined][] = [
    [9000, 1, undefined],
    [9000, 1, "USD"],
    [10_400, 2, "USD"],
    [10_500, 3, undefined],
    [11_000, 3, "USD"],
    [11_500, undefined, "USD"],
    [12_123.4, 4, "USD"],
    [12_300, -5, "USD"],
  ];
  for (const [atMs, pnl, unit] of scans) timelines.recordPnl(pnl, unit, atMs);
  expect(timelines.describe(15).pnlTimeline).toEqual([
    { atSeconds: 15, pnl: 1, unit: "USD" },
    { atSeconds: 15.5, pnl: 3, unit: "USD" },
    { atSeconds: 17.123, pnl: 4, unit: "USD" },
    { atSeconds: 17.3, pnl: -5, unit: "USD" },
  ]);
});

test("a long trade keeps an evenly thinned curve, and all that was read around its fills", () => {
  const timelines = new TradeTimelines(10_000);
  const [hours, filledAt] = [8 * 3600, 5 * 3600];
  // Each scan reads another P&L: its own second.
  for (let at = 0; at <= hours; at += 0.75) {
    if (at === filledAt) timelines.fill(10_000 + at * 1000);
    timelines.recordPnl(at, "USD", 10_000 + at * 1000);
  }
  const { pnlTimeline = [] } = timelines.describe(0);
  expect(pnlTimeline.length).toBeLessThan(1850);
  const lateBy = (at: number) => at - pnlTimeline.findLast(({ atSeconds }) => atSeconds <= at)!.pnl;
  for (const moment of [2, filledAt - 2, filledAt + 2, hours - 2, hours])
    expect(lateBy(moment), `at ${moment} s`).toBeLessThan(0.75);
  expect(Math.max(...[1, 2, 3, 4, 6, 7].map((hour) => lateBy(hour * 3600)))).toBeLessThan(20);
});

test("levels keep one entry per state, and none for a trade that never had any", () => {
  const timelines = new TradeTimelines(10_000);
  const takeProfit = { value: 100, unit: "USD" as const };
  for (const [atMs, levels] of [
    [10_000, {}],
    [11_000, { takeProfit }],
    [12_000, { takeProfit: { ...takeProfit, text: "+$100" } }],
    [13_000, {}],
  ] as const)
    timelines.recordLevels(levels, atMs);
  expect(timelines.describe(0).levelTimeline).toEqual([{ atSeconds: 1, takeProfit }, { atSeconds: 3 }]);
  const bare = new TradeTimelines(10_000);
  bare.recordLevels({}, 10_000);
  expect(bare.describe(0)).toEqual({});
});

test("a stop that trails the price for hours is told as it stands to the end", () => {
  const timelines = new TradeTimelines(10_000);
  const stopAt = (move: number) => ({ stopLoss: { value: move, unit: "USD" as const } });
  for (let move = 0; move <= 1300; move++) timelines.recordLevels(stopAt(move), 10_000 + move * 3000);
  const { levelTimeline = [] } = timelines.describe(0);
  expect(levelTimeline.length).toBeLessThanOrEqual(500);
  expect([levelTimeline[0], levelTimeline.at(-1)]).toEqual([
    { atSeconds: 0, ...stopAt(0) },
    { atSeconds: 3900, ...stopAt(1300) },
  ]);
});
