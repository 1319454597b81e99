import { expect, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import { createLayout } from "../../logic/layoutDocument.ts";
import { devClip } from "../../testing/clips.ts";
import { deferred, remoteClip, startStore, state, toastTitles } from "../testing/testStore.ts";
import { isLayoutUnsaved } from "../unsavedLayout.ts";

const layout = createLayout("mobile", "Mobile layout");
const edited = devClip(0, { userEdit: { segments: [], selectedLayoutId: layout.id } as never });

test("a clip exports through the layout its edit chose, or not at all when that is gone", async () => {
  await startStore({}, { clips: [edited], changes: { layouts: [layout] } });
  state().renderClip(edited);
  expect(state().exportDialog).toMatchObject({ clipId: edited.id, target: { kind: "layout", layout } });

  const unedited = devClip(0, { userEdit: undefined, layoutId: layout.id });
  for (const clip of [edited, unedited]) {
    await startStore({}, { clips: [clip] });
    state().renderClip(clip);
    expect(state().exportDialog).toBeUndefined();
    expect(toastTitles()).toEqual(["Layout unavailable"]);
    expect(await state().exportForUpload(clip.id)).toMatchObject({ ok: false });
  }

  // The editor's own line tells of the layout already, and shows no other failure.
  await startStore({}, { clips: [edited] });
  const stage = { clipId: edited.id, edit: null, template: "clean", layoutId: layout.id } as const;
  expect(await state().postFromStage(stage)).toMatchObject({ ok: false });
  expect(toastTitles()).toEqual(["Layout unavailable"]);
});

test.each([
  ["is made", "2026-05-05T10:00:00.000Z", true],
  ["is cancelled, and leaves the earlier video", "2026-05-04T10:00:00.000Z", false],
])("an upload whose export %s", async (_, completedAt, ok) => {
  const madeAt = (time: string) =>
    devClip(0, { lastExport: { completedAt: time } as ListedClip["lastExport"], userEdit: undefined });
  const before = madeAt("2026-05-04T10:00:00.000Z");
  await startStore({ renderClip: async () => madeAt(completedAt) as ClipRecord }, { clips: [before] });
  expect(await state().exportForUpload(before.id)).toMatchObject({ ok });
});

test("back from another layout, the export has the strategy that the editor chose", async () => {
  const clip = devClip(0, { template: "story", userEdit: undefined });
  await startStore({}, { clips: [clip], changes: { layouts: [layout] } });
  state().renderClip(clip);
  state().setExportLayout(layout.id);
  state().setExportLayout(undefined);
  expect(state().exportDialog?.target).toEqual({ kind: "template", template: "story" });
});

test("a clip still to be downloaded opens its download instead of the export dialog", async () => {
  await startStore({}, { clips: [remoteClip] });
  state().renderClip(remoteClip);
  await eventually(() => expect(state().editorClip?.id).toBe(remoteClip.id));
  expect(state().exportDialog).toBeUndefined();
});

test("a clip of another device exports in the cloud, whatever was chosen", async () => {
  const clip = {
    ...remoteClip,
    rawPath: "/clip.mp4",
    cloudSource: { ...remoteClip.cloudSource!, downloadState: "ready" as const },
  };
  const renderClip = vi.fn(async () => clip);
  await startStore({ renderClip }, { clips: [clip] });
  state().openExportDialog(clip, { kind: "template", template: "vertical" });
  await state().confirmExport({ ...DEFAULT_EXPORT_SETTINGS, exportMode: "local" });
  expect(renderClip).toHaveBeenCalledWith(
    clip.id,
    "vertical",
    expect.objectContaining({ exportMode: "cloud" }),
    undefined,
  );
  expect(state().exportDialog).toBeUndefined();
});

test("an export that fails because its clip is being deleted tells of no failure", async () => {
  const clip = devClip(0);
  const [exported, removed] = [deferred<typeof clip>(), deferred<boolean>()];
  const answers = { renderClip: () => exported.promise, deleteClip: () => removed.promise };
  await startStore(answers, { clips: [clip] });
  state().renderClip(clip);
  const end = state().confirmExport(DEFAULT_EXPORT_SETTINGS);
  const deletion = state().deleteClip(clip);
  exported.reject(new Error("The requested clip no longer exists."));
  await end;
  removed.resolve(true);
  await deletion;
  expect([state().boot?.clips, toastTitles()]).toEqual([[], []]);
});

test("a new layout takes the first free name", async () => {
  const second = { ...layout, id: "2", name: "Mobile layout 2" };
  await startStore({}, { changes: { layouts: [layout, second] } });
  state().newLayout("mobile");
  expect(state().layoutDraft?.name).toBe("Mobile layout 3");
});

test("changes made while a layout is being saved are kept", async () => {
  const answer = deferred<(typeof layout)[]>();
  await startStore({ saveLayout: () => answer.promise });
  state().editLayout(layout);
  const save = state().saveLayoutDraft();
  state().updateLayoutDraft({ ...layout, name: "Renamed meanwhile" });
  answer.resolve([layout]);
  await save;
  expect(state().layoutDraft?.name).toBe("Renamed meanwhile");
  expect(isLayoutUnsaved(state())).toBe(true);
  state().updateLayoutDraft({
    ...layout,
    elements: layout.elements.map((one) => ({ ...one, hidden: false })),
  });
  expect(isLayoutUnsaved(state()), "everything is as it was saved").toBe(false);
});

test.each([
  ["is posted when asked", true, "post"],
  ["stays here otherwise", false, undefined],
])("a finished export %s, which the core sees to", async (_, postToProfile, share) => {
  const clip = devClip(0);
  const renderClip = vi.fn(async () => clip);
  await startStore({ renderClip }, { clips: [clip] });
  state().renderClip(clip);
  const settings = { ...DEFAULT_EXPORT_SETTINGS, postToProfile };
  await state().confirmExport(settings);
  expect(renderClip.mock.calls).toEqual([[clip.id, clip.template, settings, share]]);
});

test("a post asks for a look first where the window was too small for what the layout crops away", async () => {
  const crop = { x: 0, y: 0, width: 0.7, height: 1, framedIn: { width: 1000, height: 900 } };
  const elements = layout.elements.map((one) => (one.kind === "chart" ? { ...one, crop } : one));
  const cropped = { ...layout, elements };
  const clip = devClip(0, { windowSizes: [{ width: 400, height: 900 }] });
  const renderClipWithLayout = vi.fn(async () => clip);
  await startStore({ renderClipWithLayout }, { clips: [clip], changes: { layouts: [cropped] } });
  state().openExportDialog(clip, { kind: "layout", layout: cropped });
  const end = state().confirmExport({ ...DEFAULT_EXPORT_SETTINGS, postToProfile: true });
  state().lookQuestion?.answer(false);
  await end;
  expect(renderClipWithLayout).not.toHaveBeenCalled();
  expect(state().exportDialog).toBeDefined();
});
