import { expect, test } from "vitest";
import type { ClipRecord } from "../clip.ts";
import { withDrawnBoxes } from "../editing/drawnEdit.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import type { Rect } from "../geometry.ts";
import { BUILT_IN_LAYOUTS } from "./builtInLayouts.ts";
import type { ClipLayout } from "./layout.ts";
import { cameraInExport, layoutForClip } from "./layoutCamera.ts";

const rect = { x: 0, y: 0, width: 0.5, height: 0.5 };
const layout = { id: "own", aspect: "mobile", elements: [{ id: "box", kind: "webcam", rect }] } as ClipLayout;
const edit = { segments: [] };
const lane = { startSeconds: 1, endSeconds: 2 };
const gone = { startSeconds: 0, endSeconds: 0, hidden: true };
const placement = { frame: { ...rect, x: 0.5 } };

test.each<[string, object, string[]]>([
  ["was never edited", {}, ["box"]],
  ["has the camera in its lane", { userEdit: { ...edit, webcam: lane } }, ["box"]],
  [
    "has the camera in a place of its own",
    { userEdit: { ...edit, webcam: { ...lane, placement } } },
    ["editor-webcam"],
  ],
  ["had its camera taken out", { userEdit: edit }, []],
  ["was merged, which gives it no lane", { userEdit: edit, merge: {} }, ["box"]],
  ["was merged, and had its camera taken out", { userEdit: { ...edit, webcam: gone }, merge: {} }, []],
])("a layout's camera box, for a clip that %s", (_, fields, drawn) => {
  const clip = { template: "clean", webcamPath: "/camera.mp4", ...fields } as ClipRecord;
  expect(layoutForClip(layout, clip).elements.map(({ id }) => id)).toEqual(drawn);
});

test.each([
  ["builtin-desktop-chart-focus", { x: 0.026, y: 0.618, width: 0.2, height: 0.3556 }],
  ["builtin-mobile-vertical", { x: 0.055, y: 0.045, width: 0.33, height: 0.1856 }],
  ["builtin-square-post", { x: 0.045, y: 0.045, width: 0.22, height: 0.22 }],
])("a camera that kept its place in an earlier %s leaves the read-outs of this one free", (id, frame) => {
  const starter = BUILT_IN_LAYOUTS.find((each) => each.id === id)!;
  const own = starter.elements.find(({ kind }) => kind === "webcam")!.rect;
  const placed = (frame: Rect) => {
    const webcam = { ...lane, placement: { frame, cornerRadius: 0 } };
    const userEdit = { ...edit, selectedLayoutId: id, webcam };
    const clip = { template: "clean", webcamPath: "/camera.mp4", userEdit } as object as ClipRecord;
    const drawn = layoutForClip(starter, clip).elements.at(-1)!.rect;
    const forService = withDrawnBoxes(clip, "clean", starter).userEdit!.webcam!.placement!.frame;
    return [drawn, forService];
  };
  expect(placed(frame)).toEqual([own, own]);
  const moved = { ...frame, x: 0.5 };
  expect(placed(moved)).toEqual([moved, moved]);
});

const bare = { ...layout, elements: [] };
const boxHidden = { ...layout, elements: layout.elements.map((box) => ({ ...box, hidden: true })) };
const [second, third] = [lane, { startSeconds: 2, endSeconds: 3 }].map((each) => ({
  start: each.startSeconds,
  end: each.endSeconds,
}));
const placed = { userEdit: { ...edit, webcam: { ...lane, placement } } };
const voices = { filmed: [], voiced: [second] };
const mixed = { filmed: [second], voiced: [second, third] };

test.each<[string, object, ClipLayout | undefined, string]>([
  ["never edited", {}, undefined, "heard"],
  ["never edited, through a layout that has a box for it", {}, layout, "seen heard"],
  ["never edited, through a layout without one", {}, bare, ""],
  ["in its lane", { userEdit: { ...edit, webcam: lane } }, undefined, "seen 1-2 heard 1-2"],
  ["in its lane, through a layout without a box", { userEdit: { ...edit, webcam: lane } }, bare, ""],
  ["placed by hand, through a layout without a box", placed, bare, ""],
  ["placed by hand, through a layout that hides its box", placed, boxHidden, ""],
  ["taken out", { userEdit: edit }, undefined, "heard"],
  ["taken out, through a layout that has a box for it", { userEdit: edit }, layout, ""],
  ["a voice alone", { userEdit: edit, ...voices }, undefined, "heard 1-2"],
  [
    "a voice alone, through a layout that has a box for it",
    { userEdit: edit, ...voices },
    layout,
    "heard 1-2",
  ],
  ["a voice alone, through a layout without a box", { userEdit: edit, ...voices }, bare, ""],
  ["merged, with voices alone", { userEdit: { ...edit, webcam: lane }, merge: voices }, layout, "heard 1-2"],
  [
    "merged",
    { userEdit: { ...edit, webcam: { startSeconds: 1, endSeconds: 3 } }, merge: mixed },
    layout,
    "seen 1-2 heard 1-2 heard 2-3",
  ],
  [
    "merged, and taken out",
    { userEdit: { ...edit, webcam: gone }, merge: mixed },
    undefined,
    "heard 1-2 heard 2-3",
  ],
  ["merged, and taken out of a layout", { userEdit: { ...edit, webcam: gone }, merge: mixed }, layout, ""],
])("where an export has a camera that is %s", (_, fields, layout, expected) => {
  const clip = {
    template: "clean",
    webcamPath: "/camera.mp4",
    webcamHasAudio: true,
    ...fields,
  } as ClipRecord;
  const { camera } = effectiveEdit(clip);
  const { seen, heard } = cameraInExport(clip, camera, layout);
  const told = (what: string, stretches: typeof seen) =>
    stretches.map(({ start, end }) => (end < Number.POSITIVE_INFINITY ? `${what} ${start}-${end}` : what));
  expect([...told("seen", seen), ...told("heard", heard)].join(" ")).toBe(expected);
  expect(cameraInExport({ ...clip, webcamHasAudio: false }, camera, layout)).toEqual({ seen, heard: [] });
});
