import { expect, test } from "vitest";
import type { ClipRecord, ClipUserEdit, ExportOutcome } from "../clip.ts";
import { BUILT_IN_LAYOUTS } from "../layouts/builtInLayouts.ts";
import type { ClipLayout } from "../layouts/layout.ts";
import { clipNeedsExport, versionsIn, withNotedLook } from "./exportFreshness.ts";

const at = (second: number) => `2026-01-01T10:00:${second}.000Z`;
const layout = BUILT_IN_LAYOUTS.find(({ elements }) => elements.some(({ kind }) => kind === "symbol"))!;
const edit = (fields: Partial<ClipUserEdit> = {}) => ({
  segments: [],
  overlays: [],
  updatedAt: at(10),
  ...fields,
});
/** As in libraries up to schema 4. */
const oldFile = { completedAt: at(40), encodeSeconds: 15, settings: {} };
/** The file of a clip with this edit. */
const fileOf = (userEdit?: object, design?: ClipLayout) => ({
  ...oldFile,
  layoutId: design?.id ?? null,
  madeFrom: versionsIn({ symbol: "NQ", userEdit } as ClipRecord, design),
});
const file = fileOf(edit());
const withLayout = edit({ selectedLayoutId: layout.id });
const inLayout = { userEdit: withLayout, lastExport: fileOf(withLayout, { ...layout, updatedAt: at(10) }) };
const inLayoutOfOld = { userEdit: withLayout, lastExport: oldFile, layoutId: layout.id };
const ofFuture = edit({ updatedAt: at(59) });
const inFuture = { userEdit: ofFuture, lastExport: fileOf(ofFuture) };
const filmed = { webcamPath: "/camera.mp4", webcamHasAudio: true };
const symbolCaption = edit({ overlays: [{ text: "{Symbol}!" }] as ClipUserEdit["overlays"] });
const neverEdited = { userEdit: undefined, lastExport: fileOf() };

test.each<[string, object, boolean, string?]>([
  ["edited before it", {}, false],
  ["never edited", neverEdited, false],
  ["edited for the first time", { ...neverEdited, userEdit: edit({ aspect: "1:1" }) }, true],
  ["edited for the first time, and back again", { ...neverEdited, userEdit: edit() }, false],
  ["edited while it ran", { userEdit: edit({ updatedAt: at(30), aspect: "1:1" }) }, true],
  [
    "edited while it ran, on a computer whose clock is slow",
    { userEdit: edit({ updatedAt: at(5), aspect: "1:1" }) },
    true,
  ],
  ["saved anew while it ran", { userEdit: edit({ updatedAt: at(30) }) }, false],
  ["edited before it, on a computer whose clock is fast", inFuture, false],
  ["followed by a failed one", { status: "failed" }, true],
  ["made through its layout", inLayout, false],
  ["made before its layout changed", inLayout, true, at(30)],
  ["made before its layout got another name", inLayout, false, "2026-01-01T10:00:10.002Z"],
  ["made through a layout that is gone", { lastExport: { ...file, layoutId: "gone" } }, true],
  ["made through another layout than the edit's", { lastExport: inLayout.lastExport }, false],
  ["made through another layout, which changed", { lastExport: inLayout.lastExport }, true, at(30)],
  ["made without the edit's layout", { ...inLayout, lastExport: file }, false],
  ["whose camera was taken out, without a layout", filmed, false],
  [
    "whose camera was taken out, in the file as well",
    { ...filmed, ...inLayout, lastExport: { ...inLayout.lastExport, showsTrader: false } },
    false,
  ],
  ["renamed after it, where no ticker shows", { symbol: "ES" }, false],
  ["renamed after it, with the ticker in a caption", { symbol: "ES", userEdit: symbolCaption }, true],
  ["renamed after it, with the ticker in its layout", { symbol: "ES", ...inLayout }, true],
  ["renamed, and back again", { symbolEditedAt: at(50), ...inLayout }, false],
  ["that notes only its end, edited before it", { lastExport: oldFile }, false],
  [
    "that notes only its end, edited while it ran",
    { userEdit: edit({ updatedAt: at(30) }), lastExport: oldFile },
    true,
  ],
  ["that notes only its end, made through its layout", inLayoutOfOld, false],
  ["that notes only its end, made before its layout changed", inLayoutOfOld, true, at(30)],
  ["whose camera was taken out, but may be in its layout", { ...filmed, ...inLayoutOfOld }, true],
  [
    "that notes only its end, renamed after it, with the ticker in its layout",
    { symbolEditedAt: at(50), ...inLayoutOfOld },
    true,
  ],
])("whether the export of a clip is stale: %s", (_, fields, stale, updatedAt = at(10)) => {
  const lastExport = file as unknown as ExportOutcome;
  const clip = { status: "ready", symbol: "NQ", userEdit: edit(), lastExport, ...fields } as ClipRecord;
  const background = updatedAt === at(30) ? "#123456" : layout.background;
  expect(clipNeedsExport(clip, [{ ...layout, background, updatedAt }])).toBe(stale);
});

test("a file with the camera shows the clip also after its first edit was undone, whatever the recording's length", () => {
  const design = BUILT_IN_LAYOUTS.find(({ elements }) => elements.some(({ kind }) => kind === "webcam"))!;
  const clip = { ...filmed, symbol: "NQ", status: "ready", durationSeconds: 118 / 3, layoutId: design.id };
  const lastExport = { ...oldFile, showsTrader: true, madeFrom: versionsIn(clip as ClipRecord, design) };
  const webcam = { startSeconds: 0, endSeconds: 39.333333 };
  const userEdit = edit({ selectedLayoutId: design.id, webcam });
  const edited = { ...clip, lastExport, userEdit } as unknown as ClipRecord;
  expect(clipNeedsExport(edited, [design])).toBe(false);
});

test("a camera that was taken out is in no file whose layout hides its place for it", () => {
  const elements = layout.elements.map((element) => ({ ...element, hidden: element.kind === "webcam" }));
  const hiding = { ...layout, elements, updatedAt: at(10) };
  const clip = { ...filmed, ...inLayoutOfOld, symbol: "NQ", status: "ready" } as unknown as ClipRecord;
  const needExport = [layout, hiding].map((each) => clipNeedsExport(clip, [{ ...each, updatedAt: at(10) }]));
  expect(needExport).toEqual([true, false]);
});

test("a file that notes only its end shows the clip also after an equal edit was saved, and only then", () => {
  const resaved = (fields: object, before = {}) => {
    const clip = { ...inLayout, status: "ready", symbol: "NQ", ...before } as unknown as ClipRecord;
    const layouts = [{ ...layout, updatedAt: at(10) }];
    const saved = { ...clip, ...withNotedLook(clip, layouts) };
    return clipNeedsExport(
      { ...saved, userEdit: { ...saved.userEdit!, updatedAt: at(50), ...fields } },
      layouts,
    );
  };
  expect([resaved({}), resaved({}, inLayoutOfOld), resaved({ aspect: "1:1" })]).toEqual([false, false, true]);
  expect(resaved({}, { ...inLayoutOfOld, userEdit: { ...withLayout, updatedAt: at(30) } })).toBe(true);
});
