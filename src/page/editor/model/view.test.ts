import { expect, test } from "vitest";
import { segment } from "../testing/plannedClip.ts";
import { newElementRange } from "./plan.ts";
import {
  buildPnlCurve,
  buildTicks,
  describePlan,
  elementView,
  formatTimecode,
  placeMarkers,
} from "./view.ts";

const PLAN = [segment(0, 10), segment(20, 30, 2)];
const REPLAY = [segment(0, 10), segment(5, 8)];

test.each([
  [-3, "0:00.0"],
  [7.25, "0:07.3"],
  [59.97, "1:00.0"],
  [3599.97, "60:00.0"],
  [3725.9, "1:02:05"],
  [Number.NaN, "—"],
])("%d seconds read %s", (seconds, text) => {
  expect(formatTimecode(seconds)).toBe(text);
});

test.each([
  [PLAN, "2 segments · 0:20.0 kept, 0:20.0 cut out · exports as 0:15.0"],
  [[segment(0, 39.96)], "1 segment · 0:40.0 kept · exports as 0:40.0"],
  [REPLAY, "2 segments · 0:10.0 kept, 0:30.0 cut out, 0:03.0 replayed · exports as 0:13.0 · reordered"],
])("the summary of a plan", (segments, summary) => {
  expect(describePlan({ segments, sourceDurationSeconds: 40 })).toBe(summary);
});

test.each([
  [
    "ends where the camera did",
    [{ start: 0, end: 10 }],
    [25],
    "There is no camera picture for a part of this.",
  ],
  ["is empty without one", [], [], "There is no camera picture here, so it never appears in the export."],
  ["is whole", [{ start: 0, end: 42 }], [100], undefined],
])("the camera's lane %s", (_, filmed, widths, note) => {
  const view = elementView([segment(0, 40)], { startSeconds: 0, endSeconds: 40 }, filmed);
  expect(view.windows.map(({ widthPercent }) => widthPercent)).toEqual(widths);
  expect(view.note).toBe(note);
});

test("a range over a cut is one window, inside a cut none, and in a replay two", () => {
  const view = (segments: typeof PLAN, startSeconds: number, endSeconds: number) =>
    elementView(segments, { startSeconds, endSeconds });
  expect(view(PLAN, 7.5, 30)).toEqual({ windows: [{ startPercent: 50, widthPercent: 50 }] });
  expect(view(PLAN, 10, 20)).toEqual({ windows: [], note: expect.stringContaining("never appears") });
  expect(view(REPLAY, 6, 7).note).toBe("Appears 2 times, because the cut splits its range.");
});

test.each([
  ["at normal speed", PLAN, 2, [2, 5]],
  ["over a cut", PLAN, 9, [9, 24]],
  ["up to a cut", PLAN, 7, [7, 10]],
  ["of sped-up footage", [segment(0, 100, 20)], 1, [20, 80]],
  ["at the end", [segment(0, 10)], 9.5, [7, 10]],
  ["of a shorter video", [segment(0, 1)], 0.5, [0, 1]],
])("a new caption shows for three seconds of the video: %s", (_, segments, at, range) => {
  expect(Object.values(newElementRange(segments, at)!)).toEqual(range);
});

test("markers take the first lane with room, and know whether they are cut", () => {
  const markers = [12, 0, 5, 10].map((offsetSeconds) => ({
    id: "",
    type: "add" as const,
    label: "",
    offsetSeconds,
  }));
  const placed = placeMarkers(markers, 100, PLAN);
  expect(placed.map(({ lane }) => lane)).toEqual([0, 1, 0, 1]);
  expect(placed.map(({ kept }) => kept)).toEqual([true, true, true, false]);
  expect(placeMarkers(markers, 100, []).every(({ kept }) => kept)).toBe(true);
});

test("the curve has its peak at the top and its zero line where it crosses", () => {
  const samples = [-10, 0, 30].map((pnl, index) => ({ atSeconds: index * 5, pnl, unit: "USD" as const }));
  const points = "0.000,100.000 50.000,75.000 100.000,0.000";
  const extremes = { min: -10, max: 30, unit: "USD" };
  expect(buildPnlCurve(samples, 10)).toEqual({ points, extremes, zeroPercent: 75 });
  const [first, ...others] = samples;
  expect(buildPnlCurve([{ ...first!, unit: "TICKS" }, ...others], 10)).toEqual({ points, zeroPercent: 75 });
});

test("the ruler has about eight round ticks", () => {
  expect(buildTicks(45).map(({ label }) => label)).toEqual(["0:00", "0:10", "0:20", "0:30", "0:40"]);
  expect(buildTicks(600).at(-1)).toEqual({ label: "10:00", percent: 100 });
});
