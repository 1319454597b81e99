import { expect, test } from "vitest";
import type { PnlUnit } from "#model/clip.ts";
import { TradeTimelines } from "./timelines.ts";

const trade = (id = "a") => ({ id, openedAt: 10_000, closedAt: null });

test("P&L keeps what changed at least half a second apart, on the clip's own seconds", () => {
  const timelines = new TradeTimelines();
  const scans: [number, number | undefined, PnlUnit | undefined][] = [
    [9000, 1, undefined],
    [9000, 1, "USD"],
    [10_400, 2, "USD"],
    [10_500, 3, undefined],
    [11_000, 3, "USD"],
    [11_500, undefined, "USD"],
    [12_123.4, 4, "USD"],
  ];
  for (const [atMs, pnl, unit] of scans) timelines.recordPnl(trade(), pnl, unit, atMs);
  expect(timelines.pnlTimeline("a", 15)).toEqual([
    { atSeconds: 15, pnl: 1, unit: "USD" },
    { atSeconds: 15.5, pnl: 3, unit: "USD" },
    { atSeconds: 17.123, pnl: 4, unit: "USD" },
  ]);
  expect(timelines.pnlTimeline("b", 15)).toBeUndefined();
});

test("a long trade keeps an evenly thinned curve", () => {
  const timelines = new TradeTimelines();
  for (let sample = 0; sample <= 1800; sample++)
    timelines.recordPnl(trade(), sample, "USD", 10_000 + sample * 500);
  expect(timelines.pnlTimeline("a", 0)).toHaveLength(901);
  timelines.recordPnl(trade(), 5, "USD", 10_000 + 1801 * 500);
  expect(timelines.pnlTimeline("a", 0)).toHaveLength(901);
});

test("only the latest eight trades are kept", () => {
  const timelines = new TradeTimelines();
  for (const id of "abcdefghi") timelines.recordPnl(trade(id), 1, "USD", 10_000);
  expect(timelines.pnlTimeline("a", 0)).toBeUndefined();
  expect(timelines.pnlTimeline("b", 0)).toHaveLength(1);
});

test("levels keep one entry per state, and none for a trade that never had any", () => {
  const timelines = new TradeTimelines();
  const takeProfit = { value: 100, unit: "USD" as const };
  for (const [atMs, levels] of [
    [10_000, {}],
    [11_000, { takeProfit }],
    [12_000, { takeProfit: { ...takeProfit, text: "+$100" } }],
    [13_000, {}],
  ] as const)
    timelines.recordLevels(trade(), levels, atMs);
  expect(timelines.levelTimeline("a", 0)).toEqual([{ atSeconds: 1, takeProfit }, { atSeconds: 3 }]);
  timelines.recordLevels(trade("b"), {}, 10_000);
  expect(timelines.levelTimeline("b", 0)).toBeUndefined();
});
