import { expect, test } from "vitest";
import type { ClipRecord } from "../clip.ts";
import type { ClipLayout } from "./layout.ts";
import { exportHasSound, layoutForClip } from "./layoutCamera.ts";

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

const bare = { ...layout, elements: [] };
test.each<[string, object, ClipLayout | undefined, boolean]>([
  ["never edited", {}, undefined, true],
  ["never edited, through a layout without a camera", {}, bare, false],
  ["with the camera in its lane, through that layout", { userEdit: { ...edit, webcam: lane } }, bare, true],
  ["without the camera that was taken out, but with its voice", { userEdit: edit }, undefined, true],
  ["without it through a layout that has a box for it", { userEdit: edit }, layout, false],
  ["of a merged clip that was edited", { userEdit: edit, merge: {} }, undefined, true],
])("whether an export has sound: %s", (_, fields, layout, heard) => {
  const clip = {
    template: "clean",
    webcamPath: "/camera.mp4",
    webcamHasAudio: true,
    ...fields,
  } as ClipRecord;
  expect(exportHasSound(clip, layout)).toBe(heard);
});
