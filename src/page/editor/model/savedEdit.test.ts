import { expect, test } from "vitest";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import { clipNeedsExport, isEdited, versionsIn } from "#model/exporting/exportFreshness.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import { showsCamera } from "#model/layouts/layoutCamera.ts";
import { plannedClip, segment } from "../testing/plannedClip.ts";
import { followRecord } from "./followRecord.ts";
import { createHistory, editorHistory } from "./history.ts";
import { createEditorState, toUserEdit } from "./savedEdit.ts";
import { setAspect } from "./segments.ts";

const oldEdit = (fields: Partial<ClipUserEdit> = {}): ClipUserEdit => ({
  sourceDurationSeconds: 40,
  estimatedDurationSeconds: 40,
  segments: [segment(0, 40)],
  overlays: [],
  updatedAt: "2026-01-01T10:00:00.000Z",
  ...fields,
});
const load = (userEdit?: ClipUserEdit, webcamPath: string | undefined = "/camera.webm") =>
  createEditorState(plannedClip({ userEdit, webcamPath, webcamOffsetSeconds: -3 }));

test("captions saved before there were rows stand at their top, middle or bottom, unless they were dragged", () => {
  const overlay = { text: "{pnl}", startSeconds: 1, endSeconds: 50, position: "top" } as const;
  const { tracks, elements } = load(
    oldEdit({
      overlays: [
        { id: "a", ...overlay },
        { id: "b", ...overlay, x: 0.3, y: 0.7 },
      ],
    }),
  );
  expect(tracks.at(-1)).toEqual({ id: "track-elements", kind: "element", name: "Row 1" });
  expect(elements).toMatchObject([
    { trackId: "track-elements", content: "{pnl}", endSeconds: 40, position: { x: 0.5, y: 0.12 } },
    { position: { x: 0.3, y: 0.7 } },
  ]);
});

const lane = { startSeconds: 4, endSeconds: 9 };
test.each([
  ["never edited", load(), [{ startSeconds: 0, endSeconds: 40 }]],
  ["saved in the flat form", load(oldEdit({ webcam: lane })), [lane]],
  ["saved as hidden", load(oldEdit({ webcam: { ...lane, hidden: true } })), []],
  ["saved without it", load(oldEdit()), []],
  ["whose recording is gone", load(oldEdit({ webcam: lane }), ""), []],
])("the camera of a clip %s", (_, { elements }, lanes) => {
  expect(elements).toMatchObject(lanes);
});

test("a merged clip in which nobody is seen offers no camera", () => {
  const offersCamera = (filmed: object[]) =>
    createEditorState({ ...plannedClip({ webcamPath: "/camera.webm" }), merge: { filmed } } as ClipRecord)
      .hasWebcamRecording;
  expect([offersCamera([]), offersCamera([{ start: 0, end: 9 }])]).toEqual([false, true]);
});

test("a shape is stored once the user has chosen one", () => {
  const stored = (userEdit?: ClipUserEdit) => toUserEdit(load(userEdit))!.aspect;
  expect([stored(), stored(oldEdit()), stored(oldEdit({ aspect: "original" }))]).toEqual([
    undefined,
    undefined,
    "original",
  ]);
});

const layout = BUILT_IN_LAYOUTS[0]!;

test("a clip exported by itself through a layout opens in it, even if that is gone, unless an edit says otherwise", () => {
  const opened = (fields: Partial<ClipRecord>, layouts = BUILT_IN_LAYOUTS) =>
    createEditorState(plannedClip({ layoutId: layout.id, ...fields }), layouts).selectedLayoutId;
  expect(opened({})).toBe(layout.id);
  expect(opened({}, [])).toBe(layout.id);
  expect(opened({ userEdit: oldEdit() })).toBeUndefined();
});

test("damaged footage is cut out, also of an edit that is open when it is found", () => {
  const clip = plannedClip({ userEdit: oldEdit() });
  const damaged = { ...clip, lostFootage: [{ start: 10, end: 12 }] };
  const kept = [segment(0, 10), segment(12, 40)];
  const stored = createEditorState(damaged);
  expect(stored.segments).toEqual(kept);
  const opened = createHistory(createEditorState(clip));
  const document = setAspect(opened.present, "9:16").state;
  const edited = editorHistory(opened, { type: "commit", document });
  expect(followRecord(edited, clip, damaged, stored, false).present).toMatchObject({
    aspect: "9:16",
    segments: kept,
  });
});

test("an automatic plan is put in order; the user's stays as it is, and cannot be saved while it overlaps", () => {
  const segments = [segment(5, 8), segment(0, 6), segment(7.95, 9), segment(9, 9.05)];
  const automatic = createEditorState(plannedClip({ autoEdit: { ...oldEdit(), segments } }));
  expect(automatic.segments).toEqual([segment(0, 6), segment(6, 8), segment(8, 9)]);
  const saved = load(oldEdit({ segments }));
  expect(saved.segments).toEqual(segments.slice(0, 3));
  expect(toUserEdit(saved)).toBeUndefined();
});

const withCameraBox = BUILT_IN_LAYOUTS.find(showsCamera)!;
const filmed = { webcamPath: "/camera.webm", webcamHasAudio: true, webcamOffsetSeconds: -0.2 };
const later = "2026-01-01T11:00:00.000Z";
test.each<[string, Partial<ClipRecord>, boolean]>([
  ["never edited", {}, false],
  ["never edited, in a layout with a place for the face", { ...filmed, layoutId: withCameraBox.id }, false],
  ["never edited, whose face only the stage showed", filmed, true],
  ["edited", { ...filmed, userEdit: oldEdit({ aspect: "9:16", webcam: lane }) }, false],
])("a change that is undone leaves the video of a clip %s as it was", (_, fields, isOutdated) => {
  const layouts = BUILT_IN_LAYOUTS;
  const clip = plannedClip({ status: "ready", ...fields });
  const layout = layouts.find(({ id }) => id === clip.layoutId);
  const madeFrom = versionsIn(clip, layout);
  const exported = { ...clip, lastExport: { layoutId: layout?.id ?? null, madeFrom } } as ClipRecord;
  const state = createEditorState(exported, layouts);
  const saved = (document = state): ClipRecord => ({ ...exported, userEdit: toUserEdit(document, later) });

  expect(clipNeedsExport(saved(), layouts)).toBe(isOutdated);
  expect(clipNeedsExport(saved(setAspect(state, "1:1").state), layouts)).toBe(true);
  expect(clipNeedsExport(saved({ ...state, selectedLayoutId: "another" }), layouts)).toBe(true);
  expect(isEdited(saved(setAspect(state, "1:1").state))).toBe(true);
});
