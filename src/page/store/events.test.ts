import { beforeEach, expect, test } from "vitest";
import type { DesktopEvent, DesktopNotice } from "#contract/desktopApi.ts";
import { listedClip } from "#model/clip.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import { devClip } from "../testing/clips.ts";
import { applyDesktopEvent, applyDesktopEvents } from "./events.ts";
import { remoteClip, startStore, state, toastTitles } from "./testing/testStore.ts";

const fold = (event: DesktopEvent) => setState(applyDesktopEvent(state(), event));
let setState: (change: ReturnType<typeof applyDesktopEvent>) => void;
const ids = () => state().boot!.clips.map((clip) => clip.id);

beforeEach(async () => {
  const { store } = await startStore();
  setState = store.setState;
});

test("a layout that is open in the designer follows what another computer removes from it", () => {
  const [layout] = BUILT_IN_LAYOUTS;
  const box = { x: 0, y: 0, width: 1, height: 0.1 };
  const [account, title] = ["4711", "Mine"].map((text) => ({
    id: text,
    kind: "text" as const,
    rect: box,
    z: 50,
    text,
  }));
  const before = { ...layout!, elements: [...layout!.elements, account!, title!] };
  fold({ type: "layouts-changed", payload: [before] });
  state().editLayout(before);
  const moved = { ...title!, z: 60 };
  const elements = before.elements.map((element) => (element === title ? moved : element));
  state().updateLayoutDraft({ ...before, name: "Renamed", elements });
  const cleaned = before.elements.filter((element) => element !== account);
  fold({ type: "layouts-changed", payload: [{ ...before, background: "#fff", elements: cleaned }] });
  expect(state().layoutDraft).toEqual({
    ...before,
    name: "Renamed",
    background: "#fff",
    elements: [...layout!.elements, moved],
  });
});

test("a new clip goes to the top, is announced once, and waits to be seen", () => {
  const clip = devClip(9);
  fold({ type: "clip-created", payload: clip });
  expect(ids()[0]).toBe(clip.id);
  expect(state().unseenClipIds).toEqual([clip.id]);
  expect(state().toasts).toMatchObject([
    { title: "Clip saved to your library", action: { view: "library", label: "Open clip library" } },
  ]);
  fold({ type: "clip-created", payload: clip });
  expect(ids()).toHaveLength(4);
  expect(state().unseenClipIds).toEqual([clip.id]);
});

test("the thousands of clips that a sign-in lists find their places in no time, and each is one new clip", () => {
  const all = Array.from({ length: 30_000 }, (_, index) => {
    const closedAt = new Date(Date.UTC(2010, 0, 1) + ((index * 7919) % 30_000) * 3_600_000).toISOString();
    return { ...remoteClip, id: `${index}`, closedAt };
  });
  const before = ids();
  const listed = [...all, ...all.slice(0, 100)].map((payload) => ({
    type: "clip-created" as const,
    payload,
  }));
  const began = process.cpuUsage();
  setState(applyDesktopEvents(state(), listed));
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(3000);
  const newestFirst = all.toSorted((a, b) => b.closedAt.localeCompare(a.closedAt)).map(({ id }) => id);
  expect(ids()).toEqual([...before, ...newestFirst]);
  expect(state().unseenClipIds).toHaveLength(30_000);
});

test("a merged clip is announced by all its trades, not as a new one of its first", () => {
  const parts = ["ES", "NQ"].map((symbol) => ({ symbol, clipId: symbol }));
  fold({ type: "clip-created", payload: devClip(9, { symbol: "ES", merge: { parts } as never }) });
  expect(state().toasts).toMatchObject([{ message: "ES + NQ - the capture is in the clip library." }]);
});

test("a clip that appears before the user's eyes is not announced, unless an editor covers the library", async () => {
  state().setView("library");
  fold({ type: "clip-created", payload: devClip(9) });
  expect([state().unseenClipIds, toastTitles()]).toEqual([[], []]);
  await state().openEditor(devClip(0));
  fold({ type: "clip-created", payload: devClip(10) });
  expect(state().unseenClipIds).toEqual([devClip(10).id]);
  expect(toastTitles()).toHaveLength(1);
  state().closeEditor();
  expect(state().unseenClipIds).toEqual([]);

  await state().openEditor(devClip(0));
  fold({ type: "clip-created", payload: devClip(11) });
  fold({ type: "clips-removed", payload: { ids: [devClip(0).id] } });
  expect(state().unseenClipIds).toEqual([]);
});

test("a clip of another device is counted as new without a word", () => {
  fold({ type: "clip-created", payload: remoteClip });
  expect(state().unseenClipIds).toEqual([remoteClip.id]);
  expect(toastTitles()).toEqual([]);
});

test("an update keeps an export's progress while it runs, and drops the clip from a merge it cannot join", () => {
  const clip = devClip(1);
  state().toggleMergeSelection(devClip(0).id);
  state().toggleMergeSelection(clip.id);
  fold({ type: "render-progress", payload: { clipId: clip.id, ratio: 0.4, stage: "uploading" } });
  fold({ type: "clip-updated", payload: { ...clip, status: "rendering" } });
  expect(state().renderProgress).toEqual({ [clip.id]: 0.4 });
  expect(state().mergeSelection).toEqual([devClip(0).id]);

  fold({ type: "render-progress", payload: { clipId: clip.id, ratio: 0.5 } });
  expect(state().renderStages).toEqual({});
  fold({ type: "clip-updated", payload: { ...clip, status: "ready" } });
  expect(state().renderProgress).toEqual({});
});

test("an update for a clip the library does not hold still reaches the editor that shows it", () => {
  const clip = devClip(9);
  setState({ editorClip: clip });
  fold({ type: "clip-updated", payload: { ...clip, symbol: "GC1!" } });
  expect(state().editorClip?.symbol).toBe("GC1!");
  expect(ids()).not.toContain(clip.id);
});

test("removed clips leave every place, and late news about them is dropped", async () => {
  const clip = devClip(0);
  await state().openEditor(clip);
  state().openExportDialog(clip, { kind: "template", template: "clean" });
  state().toggleMergeSelection(clip.id);
  fold({ type: "clips-removed", payload: { ids: [clip.id] } });
  expect(state()).toMatchObject({ editorClip: undefined, exportDialog: undefined, mergeSelection: [] });

  fold({ type: "clip-created", payload: clip });
  fold({ type: "render-progress", payload: { clipId: clip.id, ratio: 0.1 } });
  expect(ids()).not.toContain(clip.id);
  expect(state().renderProgress).toEqual({});
});

test("clips hidden with their account come back with it", () => {
  fold({ type: "clips-removed", payload: { ids: [devClip(0).id], transient: true } });
  fold({ type: "clip-created", payload: devClip(0) });
  expect(ids()).toContain(devClip(0).id);
});

test("events that change nothing keep every value as it is", () => {
  expect(applyDesktopEvent(state(), { type: "clips-removed", payload: { ids: [] } })).toEqual({});
  const { renderProgress } = state();
  fold({ type: "render-progress-cleared", payload: { clipId: "unknown" } });
  expect(state().renderProgress).toBe(renderProgress);
});

test("the preview ends with the session", () => {
  setState({ previewFramesReceived: 7 });
  fold({ type: "capture-status", payload: { ...state().boot!.capture, phase: "idle" } });
  expect(state().previewFramesReceived).toBe(0);
});

test("a clip of another computer takes its place in time, and is not news when it is listed again", () => {
  const old = { ...remoteClip, id: "old", closedAt: "2001-01-01T00:00:00.000Z" };
  fold({ type: "clip-created", payload: old });
  expect(ids().at(-1)).toBe("old");
  state().setView("library");
  state().setView("home");
  fold({ type: "clip-created", payload: old });
  expect([ids().length, state().unseenClipIds]).toEqual([4, []]);
});

test("what is said of a clip takes the place of what was said before, unless that was a warning or an error", () => {
  const [clip, other] = [devClip(9), devClip(10)];
  const tell = (title: string, level: DesktopNotice["level"] = "info", clipId?: string) =>
    fold({ type: "notice", payload: { level, title, message: "", clipId } });
  for (const payload of [clip, other]) fold({ type: "clip-created", payload });
  tell("Rendering on this PC", "info", clip.id);
  expect(toastTitles()).toEqual(["Clip saved to your library", "Rendering on this PC"]);
  expect(state().toasts[1]).toMatchObject({ action: { view: "library", label: "Open clip library" } });
  tell("Automatic export failed", "error", clip.id);
  tell("Rendering on this PC", "info", clip.id);
  tell("Clip saved", "success", clip.id);
  expect(toastTitles()).toEqual(["Clip saved to your library", "Automatic export failed", "Clip saved"]);
  for (const title of ["Exported at 1080x1920", "Exported at 1080x1920"]) tell(title);
  expect(toastTitles()).toEqual([
    "Automatic export failed",
    "Clip saved",
    "Exported at 1080x1920",
    "Exported at 1080x1920",
  ]);
});

test("older clips come in parts below the newest, without those that are here already or were deleted", () => {
  const [shown, gone, older] = [devClip(0), devClip(20), devClip(21)];
  fold({ type: "clips-removed", payload: { ids: [gone.id] } });
  const before = ids();
  fold({ type: "older-clips", payload: { clips: [shown, gone, older].map(listedClip), olderClips: 7 } });
  expect([ids(), state().boot!.olderClips]).toEqual([[...before, older.id], 7]);
});
