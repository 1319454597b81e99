import { expect, test } from "vitest";
import type { ListedClip } from "../clip.ts";
import type { Size } from "../geometry.ts";
import { BUILT_IN_LAYOUTS } from "../layouts/builtInLayouts.ts";
import type { ClipLayout, LayoutElement } from "../layouts/layout.ts";
import { needsLook } from "./uncovered.ts";

const [LARGE, SMALL] = [
  { width: 1600, height: 900 },
  { width: 800, height: 600 },
];
const recorded = (id: string, ...windowSizes: Size[]) =>
  ({ id, template: "clean", durationSeconds: 10, windowSizes }) as ListedClip;

const chart: LayoutElement = { id: "chart", kind: "chart", rect: { x: 0, y: 0, width: 1, height: 1 }, z: 0 };
const layout = (...elements: LayoutElement[]) =>
  ({ ...BUILT_IN_LAYOUTS[0], id: "mine", elements }) as ClipLayout;
const crop = { x: 0, y: 0, width: 0.8, height: 1 };
const cropped = layout({ ...chart, crop: { ...crop, framedIn: LARGE } });
const detail: LayoutElement = {
  ...{ ...chart, id: "detail", z: 1 },
  crop: { x: 0.4, y: 0.4, width: 0.2, height: 0.2, framedIn: LARGE },
};
const OVER_CHART = { rect: { x: 0.8, y: 0, width: 0.2, height: 1 }, z: 1 };
const LOW = { width: 1600, height: 700 };

test.each([
  ["a crop that keeps its points", cropped, [SMALL], false],
  ["a crop for which the window has no room", cropped, [{ width: 400, height: 600 }], true],
  ["a crop in a window that was made smaller", cropped, [LARGE, { width: 800, height: 450 }], false],
  ["a crop in one that then lay between black bars", cropped, [LOW, LARGE], true],
  ["a crop at another side than such bars", cropped, [LARGE, LOW], false],
  ["a crop with an enlarged detail of it", layout(...cropped.elements, detail), [SMALL], false],
  ["an enlarged detail alone", layout(detail), [SMALL], true],
  ["a crop of an earlier version", layout({ ...chart, crop }), [SMALL], false],
  [
    "a box over the chart",
    layout(chart, { ...OVER_CHART, id: "a", kind: "text", background: "#000" }),
    [SMALL],
    false,
  ],
  ["a camera over the chart", layout(chart, { ...OVER_CHART, id: "a", kind: "webcam" }), [SMALL], false],
  [
    "a part of the chart over it",
    layout(chart, { ...cropped.elements[0]!, ...OVER_CHART, id: "a" }),
    [{ width: 400, height: 600 }],
    false,
  ],
] as const)("%s: the video is to be looked at first", (_, shownIn, sizes, isAsked) => {
  const clip = recorded("new", ...sizes);
  expect(needsLook({ clip, layout: shownIn })).toBe(isAsked);
  expect(needsLook({ clip: { ...clip, lookedAt: "2026-01-05T15:00:00.000Z" }, layout: shownIn })).toBe(false);
});
