import { describe, expect, test } from "vitest";
import { createEditPlan, type PlanEvent } from "./defaultEditPlan.ts";
import { type EditMode, validateEditSegments } from "./editSegments.ts";
import { buildMediaTimeline } from "./mediaTimeline.ts";
import { clampSpeed, mapSourceToOutput, roundSeconds } from "./outputTime.ts";

const cut = (start: number, end: number, speed = 1) => ({ start, end, speed });

describe("an edit is refused", () => {
  test.each<[EditMode, ReturnType<typeof cut>[], number | undefined, string]>([
    ["user", [], 0, "At least one edit segment is required"],
    ["automatic", [], undefined, "At least one auto-edit segment is required"],
    ["user", [cut(0, 1)], 0, "Source duration must be greater than zero"],
    ["user", [cut(0, 1, Number.NaN)], 9, "Edit segment 0 contains a non-finite value"],
    ["user", [cut(5, 5)], 9, "Edit segment 0 has invalid bounds"],
    ["user", [cut(-0.1, 5)], 9, "Edit segment 0 has invalid bounds"],
    ["user", [cut(0, 1, 0)], 9, "Edit segment 0 speed must be greater than zero"],
    ["automatic", [cut(0, 1, 13)], 9, "Auto-edit segment 0 speed must be between 1x and 12x"],
    ["user", [cut(0, 10), cut(9, 12)], 12, "Edit segments must be ordered and non-overlapping"],
    ["user", [cut(0, 10 + 1e-6)], 10, "Edit segment 0 exceeds the source duration"],
  ])("%s %j of %s s: %s", (mode, segments, duration, message) => {
    expect(() => validateEditSegments(segments, duration, mode)).toThrow(message);
  });

  test("not for touching segments, a rounding error at the end, or a fast user segment", () => {
    validateEditSegments([cut(0, 5), cut(5, 8, 13), cut(9, 10 + 1e-10)], 10, "user");
  });
});

test.each([
  [[cut(0, 10), cut(20, 30, 2)], 5, [[5, 0]]],
  [[cut(0, 10), cut(20, 30, 2)], 25, [[12.5, 1]]],
  [[cut(0, 10), cut(20, 30, 2)], 15, []],
  [
    [cut(0, 10), cut(10, 20, 4)],
    10,
    [
      [10, 0],
      [10, 1],
    ],
  ],
  [[cut(0, 10)], 10 + 5e-7, [[10, 0]]],
  [[cut(0, 100, 200)], 100, [[0.5, 0]]],
  [[cut(0, 1)], Number.NaN, []],
])("over %j, source second %d plays at %j", (segments, source, expected) => {
  const places = mapSourceToOutput(segments, source);
  expect(places.map(({ outputSeconds, segmentIndex }) => [outputSeconds, segmentIndex])).toEqual(expected);
});

test("seconds and speeds are rounded as they are stored", () => {
  expect([-1e-7, 1.23456789, Number.NaN].map(roundSeconds)).toEqual([0, 1.234568, 0]);
  expect([1.23456, 1.2345, 0.1, 200, Number.NaN].map(clampSpeed)).toEqual([1.235, 1.234, 0.25, 100, 1]);
});

describe("the default plan", () => {
  const event = (type: PlanEvent["type"], atSeconds: number): PlanEvent => ({
    id: `${type}-${atSeconds}`,
    type,
    timestamp: 1_700_000_000_000 + atSeconds * 1000,
    symbol: "ES1!",
    direction: "long",
    quantity: 2,
  });
  const plan = (pre: number, trade: number, post: number, events: PlanEvent[]) =>
    createEditPlan({ preRollSeconds: pre, tradeDurationSeconds: trade, postRollSeconds: post, events });
  const stretches = ({ segments }: ReturnType<typeof plan>) =>
    segments.map(({ start, end, kind }) => `${kind} ${start}-${end}`);

  const trade = [event("entry", 0), event("close", 30)];

  test.each<[string, number, number, number, PlanEvent[], string[]]>([
    [
      "a plain trade",
      15,
      30,
      5,
      trade,
      [
        "context 0-9.5",
        "setup 9.5-13.5",
        "entry 13.5-17.5",
        "context 17.5-43",
        "exit 43-47",
        "context 47-50",
      ],
    ],
    [
      "an add stands between two quiet stretches",
      0,
      30,
      0,
      [...trade, event("add", 10)],
      ["entry 0-2.5", "context 2.5-8.75", "add 8.75-11.75", "context 11.75-28", "exit 28-30"],
    ],
    [
      "a partial close joins the exit it touches",
      0,
      30,
      5,
      [...trade, event("partial", 29)],
      ["entry 0-2.5", "context 2.5-27.75", "exit 27.75-32", "context 32-35"],
    ],
    [
      "a close and an entry at one instant are a reversal",
      15,
      0,
      0,
      [event("close", 0), event("entry", 0)],
      ["context 0-9.5", "reversal 9.5-15"],
    ],
    ["no footage", 0, 0, 0, trade, []],
  ])("%s", (_, pre, duration, post, events, expected) => {
    const made = plan(pre, duration, post, events);
    expect(stretches(made)).toEqual(expected);
    expect(made.estimatedDurationSeconds).toBe(made.sourceDurationSeconds);
    expect(made.markers).toHaveLength(events.length);
  });

  test("marks each event in words", () => {
    const { markers } = plan(15, 30, 5, [...trade, event("reversal", 10)]);
    expect(markers.map(({ offsetSeconds, label }) => [offsetSeconds, label])).toEqual([
      [15, "ES1! · Entry 2 · Long"],
      [25, "ES1! · Reversal · Long 2"],
      [45, "ES1! · Exit 2 · Long"],
    ]);
  });

  test("names the faulty input", () => {
    expect(() => plan(-1, 0, 0, [])).toThrow("preRollSeconds must be a finite, non-negative number");
    expect(() => plan(0, 1, 0, [event("entry", Number.NaN)])).toThrow(
      "Event entry-NaN has an invalid timestamp",
    );
  });
});

describe("the media timeline", () => {
  const fragment = (startedAt: number, endedAt: number) => ({ startedAt, endedAt });

  test("lays fragments end to end and measures the holes", () => {
    const timeline = buildMediaTimeline([fragment(111, 120), fragment(100, 110), fragment(120.05, 121)]);
    expect(timeline).toMatchObject({
      totalMediaSeconds: expect.closeTo(19.95),
      wallClockSeconds: 21,
      gaps: [{ startedAt: 110, endedAt: 111, missingSeconds: 1, mediaOffsetSeconds: 10 }],
      missingSeconds: 1,
    });
    expect(timeline.entries.map(({ mediaOffsetSeconds }) => mediaOffsetSeconds)).toEqual([0, 10, 19]);
  });

  test("of nothing is empty, and of a backward fragment refused", () => {
    expect(buildMediaTimeline([])).toMatchObject({
      entries: [],
      firstStartedAt: 0,
      lastEndedAt: 0,
      hasGaps: false,
    });
    expect(() => buildMediaTimeline([{ ...fragment(2, 1), durationSeconds: 0 }])).toThrow(
      "Media segment 0 has a non-positive duration",
    );
  });
});
