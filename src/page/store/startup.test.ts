import { expect, onTestFinished, test, vi } from "vitest";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { devClip } from "../testing/clips.ts";
import { createDesktopStub } from "../testing/desktopStub.ts";
import { remoteClip, startStore, state, toastTitles } from "./testing/testStore.ts";
import { isLayoutUnsaved } from "./unsavedLayout.ts";

const notice = {
  type: "notice",
  payload: { level: "info", title: "Hello", message: "From the core" },
} as const;

test("of two start-ups only the later answer counts, and one subscription remains", async () => {
  const answers: ((boot: DesktopBootstrap) => void)[] = [];
  const { boot } = createDesktopStub();
  const { stub } = await startStore();
  stub.bootstrap = () => new Promise((resolve) => answers.push(resolve));

  const first = state().initialize();
  const second = state().initialize();
  answers[1]!({ ...boot, version: "second" });
  answers[0]!({ ...boot, version: "first" });
  await Promise.all([first, second]);

  expect(state().boot?.version).toBe("second");
  stub.push(notice);
  expect(toastTitles()).toEqual(["Hello"]);
});

test("after a start-up that failed its reason is shown, and of all events only preview frames count", async () => {
  const { stub } = await startStore();
  stub.bootstrap = async () => {
    throw new Error("The library file is locked.");
  };
  await state().initialize();
  expect(state()).toMatchObject({
    loading: false,
    boot: undefined,
    startupError: "The library file is locked.",
  });
  expect(toastTitles()).toEqual(["Velmora could not start"]);

  stub.push(notice);
  stub.push({
    type: "capture-preview",
    payload: { sourceId: "window:1", width: 16, height: 9, capturedAt: 1, frameIndex: 0, dataUrl: "data:," },
  });
  expect(toastTitles()).toHaveLength(1);
  expect(state().previewFramesReceived).toBe(1);
});

test.each([
  [1, "1 clip whose folder is gone"],
  [3, "3 clips whose folder is gone"],
])("a warning counts the clips that vanished while Velmora was closed: %i", async (removed, words) => {
  const library = { at: "", folders: 0, orphanFolders: 0, removed };
  await startStore({}, { changes: { library } });
  expect(state().toasts[0]?.message).toContain(words);
});

test("ending the subscription stops every event", async () => {
  const { stub } = await startStore();
  const end = await state().initialize();
  end();
  stub.push({ type: "clip-created", payload: devClip(9) });
  expect(state().boot?.clips).toHaveLength(3);
});

test("a layout that was not saved is open again after a restart, even while it has no name", async () => {
  const stored = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => stored.get(key),
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  };
  const restart = async () => {
    const { stub } = await startStore();
    vi.stubGlobal("window", { velmora: stub, localStorage });
    await state().initialize();
  };
  await restart();
  state().newLayout("square");
  const unsaved = { ...state().layoutDraft!, name: "" };
  state().updateLayoutDraft(unsaved);
  await restart();
  expect(state().layoutDraft).toEqual(unsaved);
  expect(isLayoutUnsaved(state())).toBe(true);
  state().closeLayoutEditor();
  await restart();
  expect(state().layoutDraft).toBeUndefined();
});

test("opening another view closes what stood over the last one", async () => {
  await startStore();
  const clip = state().boot!.clips[0]!;
  await state().openEditor(clip);
  state().openLayoutPicker(clip);
  state().openExportDialog(clip, { kind: "template", template: "clean" });
  state().setView("library");
  expect(state()).toMatchObject({
    view: "library",
    editorClip: undefined,
    layoutPickerClipId: undefined,
    exportDialog: undefined,
  });
});

test("clips of a cloud library that arrive together change the page once, and before the next event", async () => {
  const { stub, store } = await startStore();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const counts: number[] = [];
  store.subscribe(({ boot }) => counts.push(boot!.clips.length));
  const list = (ids: string[]) => {
    for (const id of ids) stub.push({ type: "clip-created", payload: { ...remoteClip, id } });
  };
  list(["a", "b", "c"]);
  vi.advanceTimersByTime(100);
  list(["d", "e"]);
  stub.push(notice);
  vi.advanceTimersByTime(100);
  expect(counts).toEqual([6, 8]);
});
