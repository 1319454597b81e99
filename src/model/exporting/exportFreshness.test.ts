import { expect, test } from "vitest";
import type { ClipRecord, ClipUserEdit, ExportOutcome } from "../clip.ts";
import { BUILT_IN_LAYOUTS } from "../layouts/builtInLayouts.ts";
import { clipNeedsExport } from "./exportFreshness.ts";

const at = (second: number) => `2026-01-01T10:00:${second}.000Z`;
const layout = BUILT_IN_LAYOUTS.find(({ elements }) => elements.some(({ kind }) => kind === "symbol"))!;
const edit = (fields: Partial<ClipUserEdit> = {}) => ({
  segments: [],
  overlays: [],
  updatedAt: at(10),
  ...fields,
});
const file = { startedAt: at(20), completedAt: at(40), encodeSeconds: 15, layoutId: null, settings: {} };
const inLayout = {
  userEdit: edit({ selectedLayoutId: layout.id }),
  lastExport: { ...file, layoutId: layout.id },
};
const filmed = { webcamPath: "/camera.mp4", webcamHasAudio: true };
const symbolCaption = edit({ overlays: [{ text: "{Symbol}!" }] as ClipUserEdit["overlays"] });

test.each<[string, object, boolean, string?]>([
  ["edited before it", {}, false],
  ["never edited", { userEdit: undefined }, false],
  ["edited while it ran", { userEdit: edit({ updatedAt: at(22) }) }, true],
  [
    "edited while an export ran that did not note its start",
    { userEdit: edit({ updatedAt: at(30) }), lastExport: { ...file, startedAt: undefined } },
    true,
  ],
  ["followed by a failed one", { status: "failed" }, true],
  ["made through its layout", inLayout, false],
  ["made before its layout changed", inLayout, true, at(21)],
  ["made through a layout that is gone", { lastExport: { ...file, layoutId: "gone" } }, true],
  ["made through another layout than the edit's", { lastExport: inLayout.lastExport }, false],
  ["made through another layout, which changed", { lastExport: inLayout.lastExport }, true, at(21)],
  ["made without the edit's layout", { ...inLayout, lastExport: file }, false],
  [
    "made through its layout by a version that noted that on the clip alone",
    { ...inLayout, lastExport: { ...file, layoutId: undefined }, layoutId: layout.id },
    false,
  ],
  ["whose camera was taken out, without a layout", filmed, false],
  [
    "whose camera was taken out, in the file as well",
    { ...filmed, ...inLayout, lastExport: { ...inLayout.lastExport, withoutCamera: true } },
    false,
  ],
  ["whose camera was taken out, which earlier builds left in its layout", { ...filmed, ...inLayout }, true],
  ["renamed after it, where no ticker shows", { symbolEditedAt: at(50) }, false],
  [
    "renamed after it, with the ticker in a caption",
    { symbolEditedAt: at(50), userEdit: symbolCaption },
    true,
  ],
  ["renamed after it, with the ticker in its layout", { symbolEditedAt: at(50), ...inLayout }, true],
])("whether the export of a clip is stale: %s", (_, fields, stale, updatedAt = at(10)) => {
  const lastExport = file as unknown as ExportOutcome;
  const clip = { status: "ready", userEdit: edit(), lastExport, ...fields } as ClipRecord;
  expect(clipNeedsExport(clip, [{ ...layout, updatedAt }])).toBe(stale);
});
