/*
 * Checks the planner through whole plans for small made-up clips, and the splitting at holes and
 * the joining of cuts directly. The helpers build inputs on one shared clock: footage and price
 * bars both start at epoch second 1000, so the close at index i belongs to second i of the clip.
 * Fixed cases pin down exact speeds, notes and texts, and a seeded random run at the end checks
 * the rules that hold for any plan.
 */
import { expect, test } from "vitest";
import { AUTO_EDIT_SPEEDS, type AutoEditOptions } from "#contract/desktopApi.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import type { ClipMarker } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { MarketBar } from "./barsCache.ts";
import { type AutoEditInput, mergeCuts, planAutoEdit, withGapCuts } from "./planner.ts";

const options: AutoEditOptions = {
  targetSeconds: 10,
  slowNearLevels: true,
  keepEventsRealTime: true,
  maxSpeed: 16,
};
const marker = (type: ClipMarker["type"], offsetSeconds: number): ClipMarker => ({
  id: `${type}-${offsetSeconds}`,
  type,
  offsetSeconds,
  label: "",
});
/**
 * Changes replace whole properties, so a test that alters one option has to spread the default
 * options itself.
 */
const clip = (seconds: number, changes: Partial<AutoEditInput> = {}): AutoEditInput => ({
  sourceDurationSeconds: seconds,
  timeline: buildMediaTimeline(seconds > 0 ? [{ startedAt: 1000, endedAt: 1000 + seconds }] : []),
  trade: {},
  markers: [marker("entry", 10), marker("exit", 50)],
  options,
  ...changes,
});
/** The timeline of this many seconds of footage, in which half a minute was not recorded at each hole. */
const withHoles = (seconds: number, holes: readonly number[]) => {
  // Sorting allows holes in any order, and the added 0 and end turn n holes into n + 1 stretches
  // of footage.
  const edges = [0, ...holes.toSorted((a, b) => a - b), seconds];
  return buildMediaTimeline(
    edges.slice(1).flatMap((end, index) => {
      // Each stretch starts 30 seconds later on the clock than the footage before it accounts for.
      // With 100 seconds and a hole at 40, the fragments run from 1000 to 1040 and from 1070 to
      // 1130.
      const late = 1000 + 30 * index;
      // Equal edges would make an empty fragment, so they yield none.
      return end > edges[index]! ? { startedAt: late + edges[index]!, endedAt: late + end } : [];
    }),
  );
};
const barsOf = (closes: number[]): MarketBar[] =>
  closes.map((c, i) => ({ t: (1000 + i) * 1000, o: c, h: c, l: c, c }));

test("a trade without price data: both events in real time, the rest fast enough to fit", () => {
  const { plan, summary, source, notes } = planAutoEdit(clip(60));
  // The cuts leave seconds 9 to 51, which is 42 seconds. Six of them play in real time and 36 at
  // speed 10, so the plan lasts 6 + 3.6 = 9.6 seconds.
  expect(plan.segments.map(({ speed }) => speed)).toEqual([1, 10, 1]);
  expect(plan.segments.map(({ kind }) => kind)).toEqual(["entry", "context", "exit"]);
  expect(plan.estimatedDurationSeconds).toBeCloseTo(9.6, 3);
  expect({ summary, source, notes }).toEqual({
    summary: "Auto Edit · 1:00 → 0:10 · 3 segments · cut 0:18",
    source: "timing",
    notes: [
      { kind: "cut", atSeconds: 0, text: "Cut 0:09 of quiet chart at 0:00" },
      { kind: "cut", atSeconds: 51, text: "Cut 0:09 of quiet chart at 0:51" },
    ],
  });
});

test("price that never moves is cut, price near the target plays at half speed", () => {
  // Price stands at 100 for a minute, then climbs 0.25 a second and reaches the target of 105 at
  // second 80, hence a slowed time in the summary that begins with "1:".
  const closes = Array.from({ length: 100 }, (_, i) => (i < 60 ? 100 : 100 + (i - 60) * 0.25));
  const { plan, source, summary, notes } = planAutoEdit(
    clip(100, {
      bars: barsOf(closes),
      trade: { entryPrice: 100, takeProfitPrice: 105 },
      markers: [marker("entry", 30), marker("exit", 99)],
      options: { ...options, targetSeconds: 60 },
    }),
  );
  expect(source).toBe("bars");
  expect(notes.filter(({ kind }) => kind === "cut").length).toBeGreaterThan(0);
  expect(plan.segments.some(({ kind, speed }) => kind === "near-target" && speed === 0.5)).toBe(true);
  expect(summary).toContain("slowed near target at 1:");
});

test("in a fast cut of a long trade the closest price still plays no faster than it happened", () => {
  const closes = Array.from({ length: 1800 }, (_, i) => 100 + i / 100 + 3 * Math.sin(i / 40));
  // The target is the highest close, so price touches it exactly and the closest second is known.
  const trade = { entryPrice: 100, takeProfitPrice: Math.max(...closes) };
  const markers = [marker("entry", 10), marker("exit", 1790)];
  const { segments } = planAutoEdit(clip(1800, { bars: barsOf(closes), trade, markers })).plan;
  const closest = closes.indexOf(trade.takeProfitPrice);
  expect(segments.find(({ start, end }) => start <= closest && closest < end)?.speed).toBe(1);
});

test("hours in which price waits near the target do not take the place of the way there", () => {
  // Price climbs in the first of every ten minutes, and after twelve climbs stays close to the target.
  const closes = Array.from({ length: 10_800 }, (_, i) => {
    // Counts finished climbs plus the share of the current one: at second 630 it is 1 + 0.5, a
    // price near 104.5. From second 6660 on it stays at 12, so price waits around 136, four below
    // the target, for more than an hour.
    const climbs = Math.min(12, Math.floor(i / 600) + Math.min(1, (i % 600) / 60));
    return 100 + 3 * climbs + 0.1 * Math.sin(i / 3);
  });
  const trade = { entryPrice: 100, takeProfitPrice: 140 };
  const markers = [marker("entry", 10), marker("exit", 10_790)];
  const { segments } = planAutoEdit(
    clip(10_800, {
      ...{ bars: barsOf(closes), trade, markers },
      options: { ...options, targetSeconds: 30, maxSpeed: 100 },
    }),
  ).plan;
  // Climb n takes the minute from second 600n, and showing any piece of that minute is enough.
  const shown = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10].filter((climb) =>
    segments.some(({ start, end }) => start < climb * 600 + 60 && end > climb * 600),
  );
  expect(shown).toHaveLength(10);
});

test("what is lost of the footage is left out, and the length filled with the rest", () => {
  const closes = Array.from({ length: 600 }, (_, i) => 100 + 5 * Math.sin(i / 50));
  const lost = { start: 60, end: 100 };
  // The target equals the close at second 79, inside the lost stretch, so closeness to the level
  // speaks for showing exactly what cannot be shown.
  const bars = { bars: barsOf(closes), trade: { entryPrice: 100, takeProfitPrice: closes[79]! } };
  const markers = [marker("entry", 10), marker("exit", 590)];
  const { plan } = planAutoEdit(clip(600, { lostFootage: [lost], markers, ...bars }));
  expect(plan.segments.filter(({ start, end }) => end > lost.start && start < lost.end)).toEqual([]);
  // Leaving the stretch out must not leave the plan short of its ten seconds.
  expect(plan.estimatedDurationSeconds).toBeGreaterThan(9);
});

test.each([0, 2, 5])("half an hour with %i holes fits into ten seconds, with a reserve for each", (count) => {
  const holes = Array.from({ length: count }, (_, index) => 40 + index * 75);
  const markers = [marker("entry", 600), marker("exit", 1200)];
  const { plan } = planAutoEdit(clip(1800, { timeline: withHoles(1800, holes), markers }));
  // Time is held back for every hole, even one in a stretch that ends up cut, so the lower bound
  // drops with the count: five holes allow anything above 6 seconds.
  expect(plan.estimatedDurationSeconds).toBeGreaterThan(8 - count * 0.4);
  expect(plan.estimatedDurationSeconds).toBeLessThanOrEqual(10);
});

test("an empty clip has an empty plan", () => {
  expect(planAutoEdit(clip(0))).toEqual({
    plan: { sourceDurationSeconds: 0, estimatedDurationSeconds: 0, segments: [] },
    source: "timing",
    summary: "Auto Edit · 0:00 → 0:00 · 0 segments",
    notes: [],
  });
});

test("segments split at holes of the recording, and no piece flashes by", () => {
  const fast: EditSegment = { start: 0, end: 30, speed: 16, kind: "context" };
  const spans = (gaps: number[], segment = fast) =>
    withGapCuts([segment], gaps, 30).map(({ start, end, speed }) => [start, end, speed]);
  expect(spans([10])).toEqual([
    [0, 10, 16],
    [10, 30, 16],
  ]);
  // Both holes would leave a piece of one second, so neither splits the segment.
  expect(spans([1, 29])).toEqual([[0, 30, 16]]);
  // At speed 8 the first 1.5 seconds would flash by in 0.19 seconds; at 3.5 they last about 0.43.
  expect(spans([1.5], { ...fast, speed: 8 })[0]).toEqual([0, 1.5, 3.5]);
});

test("touching cuts are told as one", () => {
  // The later cut is passed first, so this also covers the sorting. A cut of 5 seconds at 10 ends
  // at 15: one that starts there touches it, one at 15.5 does not.
  const cuts = (second: number) =>
    mergeCuts([
      { atSeconds: second, sourceSeconds: 3 },
      { atSeconds: 10, sourceSeconds: 5 },
    ]);
  expect(cuts(15)).toEqual([{ atSeconds: 10, sourceSeconds: 8 }]);
  expect(cuts(15.5)).toHaveLength(2);
});

test("1,000 random clips: every plan is in order, inside the clip, on the speed grid and shows the trade", () => {
  // The fixed seed yields the same clips on every run, so a failure can be repeated.
  const random = seededRandom(7);
  const between = (low: number, high: number) => low + random() * (high - low);
  for (let round = 0; round < 1000; round++) {
    const seconds = between(5, 900);
    const entry = between(0, seconds * 0.6);
    const exit = between(entry, seconds);
    let price = 100;
    const closes = Array.from({ length: Math.ceil(seconds) }, () => {
      // About three in ten seconds keep the price still, which gives the planner quiet stretches
      // to cut.
      price += random() < 0.3 ? 0 : between(-0.5, 0.5);
      return price;
    });
    const maxSpeed = AUTO_EDIT_SPEEDS[Math.floor(random() * 4)]!;
    const holes = Array.from({ length: Math.floor(between(1, 30)) }, () => between(1, seconds - 1));
    const input = clip(seconds, {
      timeline: withHoles(seconds, holes),
      markers: [marker("entry", entry), marker("add", between(entry, exit)), marker("exit", exit)],
      ...(random() < 0.7 && { bars: barsOf(closes) }),
      trade: { entryPrice: closes[0], takeProfitPrice: closes[0]! + 3, stopLossPrice: closes[0]! - 3 },
      options: {
        targetSeconds: Math.round(between(10, 600)),
        slowNearLevels: random() < 0.5,
        keepEventsRealTime: random() < 0.5,
        maxSpeed,
      },
    });
    const result = planAutoEdit(input);
    const { segments, estimatedDurationSeconds } = result.plan;

    // Carries the end of the previous segment, so each start is checked for order and overlap at
    // once.
    let end = 0;
    for (const segment of segments) {
      expect(segment.start).toBeGreaterThanOrEqual(end);
      expect(segment.end).toBeGreaterThan(segment.start);
      // Doubling turns the grid of half steps into whole numbers, so 3.5 passes and 3.25 fails.
      expect((segment.speed * 2) % 1).toBe(0);
      expect(segment.speed).toBeGreaterThanOrEqual(0.5);
      expect(segment.speed).toBeLessThanOrEqual(maxSpeed);
      end = segment.end;
    }
    expect(end).toBeLessThanOrEqual(seconds);
    if (result.overBudgetSeconds === undefined)
      expect(estimatedDurationSeconds).toBeLessThanOrEqual(input.options.targetSeconds);
    // Entry and exit are only promised when the plan reports no overrun. The small tolerance
    // allows for rounded segment ends.
    if (result.overBudgetSeconds === undefined)
      for (const at of [entry, exit])
        expect(segments.some((segment) => segment.start <= at && at <= segment.end + 1e-6)).toBe(true);
    // A second run on the same input also shows that planning leaves nothing behind in it.
    expect(planAutoEdit(input)).toEqual(result);
  }
});
