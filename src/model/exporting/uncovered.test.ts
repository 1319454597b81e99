import { expect, test } from "vitest";
import type { ClipUserEdit, ListedClip } from "../clip.ts";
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
const early = layout({ ...chart, crop });
const boxed = layout(chart, {
  ...{ id: "box", kind: "text", text: " ", background: "#000", z: 1 },
  rect: { x: 0.8, y: 0, width: 0.2, height: 1 },
});
const CORNER = { rect: { x: 0.8, y: 0.8, width: 0.2, height: 0.2 } };
const filmed = layout(chart, {
  ...{ id: "camera", kind: "webcam", z: 1 },
  rect: { x: 0.8, y: 0, width: 0.2, height: 1 },
});

test.each([
  ["a crop that keeps its points", cropped, [SMALL], false],
  ["a crop for which the window has no room", cropped, [{ width: 400, height: 600 }], true],
  ["a crop in a window that was resized", cropped, [LARGE, SMALL], true],
  ["a crop in a window of unknown size", cropped, [], true],
  ["a crop of an earlier version", early, [LARGE], true],
  ["a box over the chart", boxed, [LARGE], true],
  ["a camera over the chart", filmed, [LARGE], true],
  ["a part of the chart over it", layout(chart, { ...chart, ...CORNER, id: "part", z: 1 }), [LARGE], true],
  ...BUILT_IN_LAYOUTS.map((each) => [`the starter ${each.name}`, each, [LARGE, SMALL], false] as const),
] as const)("%s: the video is to be looked at first", (_, shownIn, sizes, isAsked) => {
  const clip = recorded("new", ...sizes);
  expect(needsLook({ clip, layout: shownIn }, [])).toBe(isAsked);
});

test("a look counts for the videos of such a window, until the layout is changed", () => {
  const exported = { layoutId: "mine", madeFrom: { layout: boxed.updatedAt } };
  const seen = { ...recorded("seen", LARGE), lastExport: exported } as ListedClip;
  const isAsked = (window: Size, clips: ListedClip[], design = boxed) =>
    needsLook({ clip: recorded("new", window), layout: design }, clips);
  expect([isAsked(LARGE, [seen]), isAsked(SMALL, [seen])]).toEqual([false, true]);
  // Where the chart is cut to fill its box, this shows 80 points more of a panel at its left.
  expect([880, 855].map((height) => isAsked({ ...LARGE, height }, [seen]))).toEqual([false, true]);
  const together = (...windows: Size[]) =>
    needsLook({ clip: recorded("merged", ...windows), layout: boxed }, [seen]);
  expect([together(LARGE, { ...LARGE, height: 890 }), together(LARGE, SMALL)]).toEqual([false, true]);
  expect(isAsked(LARGE, [{ ...seen, awaitsLook: true }])).toBe(true);
  const userEdit = { overlays: [{ backgroundColor: "#000000" }] } as ClipUserEdit;
  expect(isAsked(LARGE, [{ ...seen, userEdit }]), "somebody has covered it by hand").toBe(true);
  expect(isAsked(LARGE, [seen], { ...boxed, updatedAt: "2026-02-01T00:00:00.000Z" })).toBe(true);
});

test("a camera covers nothing while it is off", () => {
  const exported = { layoutId: "mine", madeFrom: { layout: filmed.updatedAt } };
  const before = {
    ...recorded("before", LARGE),
    webcamPath: "/camera.webm",
    lastExport: exported,
  } as ListedClip;
  const isAsked = (camera: Partial<ListedClip>, seen = before) =>
    needsLook({ clip: { ...recorded("new", LARGE), ...camera }, layout: filmed }, [seen]);
  const { webcamPath } = before;
  expect([isAsked({ webcamPath }), isAsked({})]).toEqual([false, true]);
  expect(isAsked({ webcamPath, filmed: [{ start: 0, end: 8 }] })).toBe(true);
  const long = { webcamPath, durationSeconds: 600 };
  expect([599.5, 595].map((end) => isAsked({ ...long, filmed: [{ start: 0, end }] }))).toEqual([false, true]);
  expect(isAsked({}, { ...before, webcamPath: undefined })).toBe(false);
});
