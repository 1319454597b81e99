import { expect, test } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { formatDuration, formatPnl, formatQuantity } from "./amounts.ts";
import {
  clipStateFromRecord,
  type OverlayClipState,
  type OverlayState,
  type OverlayTradeState,
  overlayModel,
  overlayRowGroups,
} from "./viewModel.ts";

const NOW = Date.parse("2026-03-02T15:00:00Z");
const STARTED = "2026-03-02T14:50:00Z";
const clip: OverlayClipState = {
  id: "clip-1",
  symbol: "NQ1!",
  side: "short",
  status: "raw",
  durationSeconds: 65,
  quantity: 2,
};
const trade: OverlayTradeState = {
  symbol: "NQ1!",
  confirmed: true,
  openedAt: NOW - 5000,
  quantity: -2,
  side: "short",
};
const chartWatcher = { phase: "watching" } as const;

test.each<[string, OverlayState, object]>([
  ["an idle capture", { phase: "idle" }, { hidden: true }],
  [
    "an idle capture without a detector",
    { phase: "idle", chartWatcher: { phase: "unsupported" } },
    { hidden: true },
  ],
  [
    "a saved clip, also while idle",
    { phase: "idle", clip },
    {
      state: "saved",
      detail: "NQ1! · 1m 05s of footage",
      clipId: "clip-1",
      metrics: { quantity: "2 short" },
    },
  ],
  ["a saved clip during the post-roll", { phase: "post-roll", clip }, { title: "Clip saved" }],
  [
    "a clip that failed without a reason",
    { phase: "buffering", message: "Disk full", clip: { ...clip, status: "failed" } },
    { title: "Clip failed", detail: "Disk full", tone: "error" },
  ],
  [
    "an error that is stalled too",
    { phase: "error", stalled: true, message: "No access", trade },
    { title: "Capture needs attention", detail: "No access" },
  ],
  [
    "a stalled capture",
    { phase: "stalled", lastFrameAt: NOW - 12_400 },
    { state: "stalled", detail: "No new frames for 12s" },
  ],
  [
    "a last frame in the future",
    { phase: "stalled", lastFrameAt: NOW + 9000 },
    { detail: "No new frames for 0s" },
  ],
  [
    "a trade",
    { phase: "in-trade", chartWatcher, trade },
    {
      title: "NQ1!",
      fullTitle: "In trade · NQ1!",
      elapsedSinceMs: NOW - 5000,
      tradeStartedAtMs: NOW - 5000,
      metrics: { quantity: "2 short" },
    },
  ],
  [
    "a position the chart shows before the trade is known",
    {
      phase: "buffering",
      chartWatcher: {
        phase: "trade-open",
        currentPosition: -3,
        lastObservation: { pnl: 12, currency: "TICKS", positionOffScreen: true },
      },
    },
    {
      title: "In trade",
      detail: "Position off screen · still recording",
      metrics: { quantity: "3 short", pnl: "+12 ticks", pnlDirection: "up" },
    },
  ],
  [
    "a trade nobody confirms",
    { phase: "in-trade", startedAt: STARTED },
    { title: "Watching", elapsedSinceMs: Date.parse(STARTED), elapsedLabel: "Capturing" },
  ],
  [
    "a detector that fails",
    { phase: "buffering", chartWatcher: { phase: "error" } },
    { title: "Not detecting trades", detail: "Chart detector is not connected" },
  ],
  [
    "a session that prepares",
    { phase: "arming", message: "Arming…", chartWatcher },
    { title: "Preparing capture", detail: "Arming…", tone: "neutral" },
  ],
])("%s", (_, state, expected) => {
  expect(overlayModel(state, NOW)).toMatchObject(expected);
});

test("levels carry what the editor prices with, and stay on the pill only while there is something to say", () => {
  const instrument = { kind: "futures", label: "NQ", pointValue: 20, currency: "USD" } as const;
  const manualLevels = { entryPrice: 100, takeProfitPrice: 110 };
  const takeProfit = { value: 200, unit: "USD" } as const;
  const model = overlayModel({
    phase: "in-trade",
    trade: { ...trade, instrument, manualLevels, takeProfit, entryPrice: 99, currentQuantity: 3 },
  });
  expect(model.levels).toMatchObject({
    takeProfit: "+$200.00",
    canEdit: true,
    entryPrice: 100,
    direction: "short",
    quantity: 3,
    computable: true,
    pointValue: 20,
  });
  const groups = (state: OverlayState) => overlayRowGroups(overlayModel(state)).map(({ id }) => id);
  expect(groups({ phase: "in-trade", trade })).toContain("levels");
  expect(groups({ phase: "post-roll", trade: null })).not.toContain("levels");
});

test.each([
  [formatPnl(-0.004, "USD"), "-$0.00"],
  [formatPnl(0, "GBP"), "£0.00"],
  [formatPnl(1.225, "PERCENT"), "+1.23%"],
  [formatPnl(-2.5, "PIPS"), "-2.50 pips"],
  [formatPnl(1, "TICKS"), "+1 ticks"],
  [formatPnl(7, undefined), "+7"],
  [formatQuantity(1.5), "1.50 long"],
  [formatQuantity(-0.004), "0.004 short"],
  [formatQuantity(0), "0"],
  [formatDuration(59.5), "1m 00s"],
  [formatDuration(-3), "0s"],
])("%s reads %s", (text, expected) => {
  expect(text).toBe(expected);
});

test("the result of a merged clip is not told as that of its first trade", () => {
  const trades = ["ES1!", "NQ1!"].map((symbol) => rawClip({ id: symbol, symbol, quantity: 2 }));
  const merge = { mergedAt: "", join: "copy" as const, parts: trades.flatMap(mergePartsOf) };
  const merged = { ...trades[0]!, id: "merged", merge, pnl: -7915, pnlUnit: "USD" as const };
  const clip = clipStateFromRecord({ ...merged, status: "rendering" });
  const watcher = { ...chartWatcher, currentPosition: 0 };
  const { detail, metrics } = overlayModel({ phase: "buffering", chartWatcher: watcher, clip }, NOW);
  expect(detail).toBe("Rendering ES1! + NQ1!");
  expect(metrics).toEqual({ pnl: "-$7915.00", pnlDirection: "down" });
});
