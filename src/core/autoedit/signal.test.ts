/*
 * Checks the per-second grading of a recording by running small made-up markers, price bars and
 * P&L readings through buildSignal and comparing the numbers of the cells that got flagged. One
 * cell is one second, so expected lists read as seconds of the source. Bars are placed by epoch
 * time and need a timeline to reach a cell, while markers and P&L readings already count from the
 * start of the recording.
 */
import { expect, test } from "vitest";
import type { ClipMarker } from "#model/clip.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import { type AutoEditSignal, buildSignal, gridLength, type SignalInput } from "./signal.ts";

/**
 * With the empty default timeline no second maps to an epoch, and every cell would repeat the
 * first bar's open, so tests with bars pass a timeline of their own.
 */
const signalOf = (input: Partial<SignalInput>): AutoEditSignal =>
  buildSignal({ sourceDurationSeconds: 60, timeline: { entries: [] }, trade: {}, markers: [], ...input });
const marker = (type: ClipMarker["type"], offsetSeconds: number) => ({ type, offsetSeconds });
const flagged = (flags: Uint8Array) => [...flags.keys()].filter((cell) => flags[cell] === 1);
/**
 * Starts are epoch seconds, as in the timeline, but a bar's `t` is in milliseconds.
 */
const barsFrom = (startedAt: number, closes: number[]) =>
  closes.map((c, i) => ({ t: (startedAt + i) * 1000, o: c, h: c, l: c, c }));

test("every second of a recording has its cell", () => {
  // A tail of 1e-10 is below the tolerance and adds no cell, while half a second does.
  expect([0, Number.NaN, 0.5, 10 + 1e-10, 10.5].map(gridLength)).toEqual([0, 0, 1, 10, 11]);
});

test("a marker claims the seconds around it, the nearest one wins", () => {
  const markers = [marker("entry", 10), marker("add", 20), marker("exit", 50), marker("partial", 52)];
  const { event, eventKind } = signalOf({ markers });
  expect(flagged(event)).toEqual([9, 10, 11, 19, 20, 21, 48, 49, 50, 51, 52, 53]);
  expect(eventKind.slice(48, 54)).toEqual(["exit", "exit", "exit", "partial", "partial", "partial"]);
});

test("without bars the P&L readings tell how near the levels came", () => {
  const pnlSamples = [0, 500, 528, 660, 700, -200, -225, -300].map((pnl, atSeconds) => ({ atSeconds, pnl }));
  const signal = signalOf({
    sourceDurationSeconds: 8,
    pnlSamples,
    levelsAt: () => ({ takeProfit: 660, stopLoss: -300 }),
  });
  expect(signal.source).toBe("pnl");
  // The target zone is the last 20% of the way: 528 / 660 = 0.8 just counts, and 700 is past the
  // level and does not. The stop zone is the last 25%, so -225 / -300 = 0.75 counts.
  expect([flagged(signal.nearTarget), flagged(signal.nearStop)]).toEqual([
    [2, 3],
    [6, 7],
  ]);
  expect([signal.closestTargetSecond, signal.closestStopSecond]).toEqual([3, 7]);
});

test("price bars do not tell how near a stop was that has moved since: its P&L of that moment does", () => {
  const timeline = buildMediaTimeline([{ startedAt: 1000, endedAt: 1060 }]);
  const down = Array.from({ length: 60 }, (_, i) => 100 - i / 6);
  const { source, nearStop, closestStopSecond } = signalOf({
    ...{ timeline, bars: barsFrom(1000, down), trade: { entryPrice: 100, stopLossPrice: 99 } },
    pnlSamples: [0, 30, 40].map((atSeconds) => ({ atSeconds, pnl: -10 * atSeconds })),
    levelsAt: (second) => ({ stopLoss: second < 30 ? -300 : -800 }),
  });
  // At second 23 the P&L is -230, or 0.77 of the way to -300; from second 30 on, -300 / -800 is
  // only 0.375. Prices measured against the stop of 99 would have flagged seconds 5 and 6 instead.
  expect([source, flagged(nearStop), closestStopSecond]).toEqual(["bars", [23, 24, 25, 26, 27, 28, 29], 29]);
});

test("a reversed trade's levels are not looked for at the prices of its first position", () => {
  const timeline = buildMediaTimeline([{ startedAt: 1000, endedAt: 1060 }]);
  const bars = barsFrom(
    1000,
    Array.from({ length: 60 }, (_, i) => 100 - i / 6),
  );
  const closestStop = (...markers: SignalInput["markers"]) =>
    signalOf({ bars, timeline, markers, trade: { entryPrice: 100, stopLossPrice: 90 } }).closestStopSecond;
  // The last close is about 90.17, 98% of the way from 100 to 90. A reversal marker rules out the
  // entry price, and without P&L readings nothing else can stand in.
  expect([closestStop(), closestStop(marker("reversal", 30))]).toEqual([59, undefined]);
});

test("chart that stands still for twelve seconds is quiet", () => {
  const timeline = buildMediaTimeline([{ startedAt: 1000, endedAt: 1060 }]);
  const bars = barsFrom(1000, Array(60).fill(100));
  // Between the markers' own seconds lie eleven still ones, then twelve.
  const markers = [marker("add", 1), marker("add", 15), marker("add", 30)];
  const stillAfter = flagged(signalOf({ bars, timeline, markers }).quiet);
  // The add at 15 claims cells 14 to 16 and the one at 30 claims 29 to 31, which leaves exactly
  // the minimum of twelve in between.
  expect(stillAfter).toEqual([...Array(60).keys()].filter((cell) => (cell >= 17 && cell < 29) || cell >= 32));
});

test("before the entry, moving chart matters little", () => {
  const timeline = buildMediaTimeline([{ startedAt: 1000, endedAt: 1060 }]);
  const bars = barsFrom(1000, [...Array(60).keys()]);
  const { interest, motion } = signalOf({ bars, timeline, markers: [marker("entry", 40)] });
  // The entry's window opens at 39, so second 38 is capped at 0.3 despite full motion.
  expect([motion[38], interest[38], interest[39], interest[45]]).toEqual([1, 0.3, 1, 1]);
});

test("bars made while nothing was recorded belong to the second before the hole", () => {
  const timeline = buildMediaTimeline([
    { startedAt: 1000, endedAt: 1005 },
    { startedAt: 1100, endedAt: 1105 },
  ]);
  const bars = [
    ...barsFrom(1000, [1, 1, 1, 1, 1]),
    ...barsFrom(1050, [9]),
    ...barsFrom(1100, [5, 5, 5, 5, 5]),
  ];
  const trade = { entryPrice: 1, takeProfitPrice: 9 };
  // Second 4 runs from epoch 1004 to 1100, because its end already maps to the start of the second
  // fragment. It therefore takes in the bar at 1050, whose close of 9 is the target.
  expect(flagged(signalOf({ sourceDurationSeconds: 10, timeline, bars, trade }).nearTarget)).toEqual([4]);
});
