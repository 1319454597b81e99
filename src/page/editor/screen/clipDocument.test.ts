import { afterEach, expect, test, vi } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import { withCarriedEdit } from "#model/editing/laterFootage.ts";
import { withClip } from "../../store/stateHelpers.ts";
import { startStore, state, toastTitles } from "../../store/testing/testStore.ts";
import { addWebcamElement, removeWebcamElement } from "../model/camera.ts";
import { cameraElement } from "../model/document.ts";
import { addRegionElement, addTextElement } from "../model/elements.ts";
import { documentsEqual } from "../model/equality.ts";
import { canRedo, canUndo } from "../model/history.ts";
import { DEFAULT_TEXT_STYLE } from "../model/limits.ts";
import { createEditorState, toUserEdit } from "../model/savedEdit.ts";
import { setAspect, setLayout, setStrategy, splitSegmentAt } from "../model/segments.ts";
import { plannedClip, segment } from "../testing/plannedClip.ts";
import { randomOperation } from "../testing/randomOperation.ts";
import { ClipDocument, isDirty } from "./clipDocument.ts";

afterEach(() => void vi.useRealTimers());

const SAVE_MS = 100;
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

async function open(fields: Partial<ClipRecord> = {}) {
  const clip = plannedClip({ id: crypto.randomUUID(), ...fields });
  const core = { clip, saves: [] as ClipUserEdit[], refusal: "" };
  const saveClipEdit = async (_: string, userEdit: ClipUserEdit, template = core.clip.template) => {
    core.saves.push(userEdit);
    await new Promise((resolve) => setTimeout(resolve, SAVE_MS));
    if (core.refusal) throw new Error(core.refusal);
    core.clip = { ...core.clip, userEdit, template };
    return core.clip;
  };
  const { store } = await startStore({ saveClipEdit }, { clips: [clip] });
  vi.useFakeTimers();
  const update = (change: Partial<ClipRecord>) => {
    core.clip = { ...core.clip, ...change };
    store.setState((fields) => withClip(fields, core.clip));
  };
  /** The core carries the edit over to the footage. */
  const land = () => update(withCarriedEdit(core.clip, { ...core.clip, ...FINISHED }));
  const document = ClipDocument.of(clip);
  document.open();
  const split = (at: number) => document.run((state) => splitSegmentAt(state, 0, at));
  return { document, core, update, land, split };
}

test("each edit is newer than those before it, also than one of a computer whose clock is hours ahead", async () => {
  const ahead = { ...edit, updatedAt: new Date(Date.now() + 5 * 3_600_000).toISOString() };
  const { document, core, split } = await open({ userEdit: ahead });
  for (const second of [5, 6]) {
    split(second);
    document.send();
  }
  await pass(1000);
  const times = [ahead, ...core.saves].map(({ updatedAt }) => updatedAt);
  expect(times).toHaveLength(3);
  expect(times).toEqual([...new Set(times)].sort());
});

test("a change is saved once, 700 ms later, however the playhead moves meanwhile", async () => {
  const { document, core, split } = await open();
  split(5);
  for (let frame = 1; frame <= 69; frame++) {
    document.seek(frame / 100);
    await pass(10);
  }
  expect(core.saves).toHaveLength(0);
  await pass(10);
  expect(core.saves).toHaveLength(1);
  await pass(10_000);
  expect(core.saves).toHaveLength(1);
});

test("an undo while the save is under way is saved too, also when the editor is left at once", async () => {
  const { document, core, split } = await open();
  split(5);
  await pass(700 + SAVE_MS / 2);
  document.undo();
  void document.close();
  await pass(2 * SAVE_MS);
  expect(core.clip.userEdit!.segments).toHaveLength(2);
  expect(ClipDocument.of(core.clip)).not.toBe(document);
});

test("the editing strategy is saved and undone with the edit", async () => {
  const { document, core } = await open();
  document.run((edited) => setStrategy(edited, "story"));
  await pass(1000);
  expect([core.clip.template, isDirty(document.store.getState())]).toEqual(["story", false]);
  document.undo();
  await pass(1000);
  expect([core.clip.template, document.state.template]).toEqual(["clean", "clean"]);
});

test("an undo that brings back a deleted layout can be saved, without it", async () => {
  const { document, core } = await open();
  const [layout] = state().boot!.layouts;
  document.run((edited) => setLayout(edited, layout!.id));
  document.run((edited) => setLayout(edited, undefined));
  state().boot!.layouts = [];
  document.undo();
  await pass(1000);
  expect(core.clip.userEdit).toBeDefined();
  expect(core.clip.userEdit!.selectedLayoutId).toBeUndefined();
  expect(document.state.selectedLayoutId).toBeUndefined();
});

test("a merged clip's camera, which begins without a lane, can be taken out", async () => {
  const { userEdit } = plannedClip({ userEdit: toUserEdit(createEditorState(plannedClip())) });
  const merge: ClipRecord["merge"] = { mergedAt: userEdit!.updatedAt, parts: [], join: "copy" };
  const { document, core, split } = await open({ webcamPath: "/camera.webm", merge, userEdit });
  split(5);
  await pass(1000);
  expect(core.clip.userEdit!.webcam).toBeUndefined();
  document.run(addWebcamElement);
  await pass(1000);
  document.undo();
  await pass(1000);
  expect(core.clip.userEdit!.webcam, "as before the lane was added").toBeUndefined();
  document.redo();
  document.run(removeWebcamElement);
  await pass(1000);
  expect(core.clip.userEdit!.webcam).toMatchObject({ hidden: true });
  expect(isDirty(document.store.getState())).toBe(false);
});

const PROVISIONAL = {
  durationSeconds: 50,
  rawPath: undefined,
  segments: [],
  autoEdit: { sourceDurationSeconds: 50, estimatedDurationSeconds: 50, segments: [segment(0, 50)] },
};
const { durationSeconds, autoEdit, rawPath } = plannedClip();
const FINISHED = { durationSeconds, autoEdit, rawPath, webcamPath: "/camera.webm", webcamOffsetSeconds: 1 };

test("a clip opened before its footage arrived takes the finished record, and saves nothing", async () => {
  const { document, core, land } = await open(PROVISIONAL);
  land();
  await pass(10_000);
  expect(document.state).toMatchObject({ segments: autoEdit!.segments, elements: [{ kind: "webcam" }] });
  expect(core.saves).toEqual([]);
});

test("what was edited before the footage arrived stays, on the finished plan, and is not saved again", async () => {
  const { document, core, land } = await open(PROVISIONAL);
  const caption = { content: "Hi", startSeconds: 2, endSeconds: 45, style: DEFAULT_TEXT_STYLE };
  document.run((state) => addTextElement(state, caption));
  await pass(1000);
  land();
  await pass(10_000);
  expect(core.saves).toHaveLength(1);
  expect(core.clip.userEdit).toMatchObject({
    sourceDurationSeconds: 40,
    segments: autoEdit!.segments,
    overlays: [{ text: "Hi", endSeconds: 40 }],
    webcam: { startSeconds: 1, endSeconds: 40 },
  });
  document.undo();
  expect(document.state).toMatchObject({ sourceDurationSeconds: 40, elements: [{ kind: "webcam" }] });
});

test("what lasts to the recording's end, the cut too, lasts to its new one whenever more footage arrives", async () => {
  const userEdit = { ...autoEdit!, segments: [segment(5, 40, 2)], overlays: [], updatedAt: "2026-01-02" };
  const { document, core, update } = await open({ userEdit });
  const caption = { content: "Hi", startSeconds: 20, endSeconds: 23, style: DEFAULT_TEXT_STYLE };
  document.run((state) => addTextElement(state, caption));
  document.run((state) => addRegionElement(state, { x: 0, y: 0, width: 0.5, height: 0.1 }));
  await pass(1000);
  for (const length of [130 / 3, 90]) {
    const plan = {
      sourceDurationSeconds: length,
      estimatedDurationSeconds: length,
      segments: [segment(0, length)],
    };
    update(withCarriedEdit(core.clip, { ...core.clip, durationSeconds: length, autoEdit: plan }));
  }
  const grown = {
    segments: [segment(5, 90, 2)],
    elements: [
      { kind: "region", startSeconds: 0, endSeconds: 90 },
      { kind: "text", startSeconds: 20, endSeconds: 23 },
    ],
  };
  expect([document.state, core.clip.userEdit]).toMatchObject([grown, grown]);
});

test("an edit whose editor was left before the footage arrived is carried over to it all the same", async () => {
  const { document, core, land } = await open(PROVISIONAL);
  document.run((state) => setAspect(state, "9:16"));
  void document.close();
  await pass(5000);
  land();
  await pass(1000);
  expect(core.clip.userEdit).toMatchObject({
    aspect: "9:16",
    segments: autoEdit!.segments,
    webcam: { endSeconds: 40 },
  });
  expect(ClipDocument.of(core.clip)).not.toBe(document);
});

test("an edit from an earlier visit takes over the footage, too, but no camera of another computer", async () => {
  const provisional = { ...PROVISIONAL.autoEdit, overlays: [], updatedAt: "2026-01-02" };
  const userEdit: ClipUserEdit = { ...provisional, aspect: "9:16" };
  const here = await open({ ...PROVISIONAL, userEdit });
  here.land();
  here.update({ thumbnailPath: "/still.jpg" });
  await pass(10_000);
  expect([here.document.state, here.core.saves]).toMatchObject([
    {
      aspect: "9:16",
      segments: autoEdit!.segments,
      elements: [{ kind: "webcam", startSeconds: 1, endSeconds: 40 }],
    },
    [],
  ]);

  vi.useRealTimers();
  const cloudSource = { accountId: "me", remote: true, downloadState: "ready" } as ClipRecord["cloudSource"];
  const remote = await open({
    userEdit: { ...autoEdit!, overlays: [], updatedAt: "2026-01-02" },
    cloudSource,
  });
  remote.update({ webcamPath: "/camera.webm" });
  expect(remote.document.state.elements).toEqual([]);
});

test("a merge that is opened while it is joined keeps the edits of its parts", async () => {
  const { document, core, update } = await open({ ...PROVISIONAL, durationSeconds: 0, autoEdit: undefined });
  document.run((state) => setAspect(state, "9:16"));
  const userEdit = { ...autoEdit!, segments: [segment(2, 3)], overlays: [], updatedAt: "2026-01-02" };
  update({ durationSeconds, autoEdit, rawPath, userEdit });
  await pass(10_000);
  expect([document.state.segments, core.saves]).toEqual([userEdit.segments, []]);
});

test("another edit in the record does not replace one that is being worked on", async () => {
  const { core, update, split } = await open();
  split(5);
  await pass(1000);
  update({ userEdit: { ...core.saves[0]!, aspect: "1:1" } });
  await pass(1000);
  expect(core.clip.userEdit!.aspect).toBeUndefined();
});

test("an edit from another computer is taken over until something is done here", async () => {
  const { document, core, update, split } = await open();
  const edit = { ...autoEdit!, segments: [segment(0, 40)], overlays: [], updatedAt: "2026-01-02" };
  document.seek(7);
  update({ userEdit: edit });
  update({ userEdit: { ...edit, segments: [segment(3, 40)] } });
  expect(document.state).toMatchObject({ segments: [segment(3, 40)], playheadOutputSeconds: 7 });
  split(5);
  update({ userEdit: edit });
  await pass(1000);
  expect([core.saves.length, core.clip.userEdit!.segments]).toEqual([1, [segment(3, 5), segment(5, 40)]]);
});

const ownFolder = { directory: "/clip", adoptedAt: "", fileCount: 1, sourceBytes: 1, cameraCopied: true };
test.each<[string, (version: number) => Partial<ClipRecord>]>([
  ["in the cloud", (revision) => ({ cloudProject: { accountId: "me", localEditsPending: false, revision } })],
  ["in the folder that they share", (lastHeard) => ({ vault: { ...ownFolder, lastHeard } })],
])(
  "what another computer has saved since %s takes the place of a saved edit, and Undo brings that back",
  async (_, saved) => {
    const { document, core, update, split } = await open(saved(1));
    split(5);
    await pass(1000);
    const { segments } = document.state;
    update(saved(2));
    expect(document.state.segments).toEqual(segments);

    const userEdit = { ...core.saves[0]!, segments: [segment(3, 40)], updatedAt: "2026-01-03" };
    update({ userEdit, ...saved(3) });
    await pass(1000);
    expect([document.state.segments, core.saves.length]).toEqual([userEdit.segments, 1]);
    expect(document.store.getState().notice).toContain("edited on another computer");
    document.undo();
    expect(document.state.segments).toEqual(segments);
  },
);

test.each([1, 2, 3, 4, 5])(
  "after random edits (seed %d) the clip opens as it was left, with nothing to undo",
  async (seed) => {
    const random = seededRandom(seed);
    const { document, core } = await open({ webcamPath: "/camera.webm" });
    for (let step = 0; step < 60; step++)
      document.run(randomOperation(random, document.state, core.clip, ["layout"]));
    void document.close();
    await pass(3 * SAVE_MS);

    const reopened = ClipDocument.of(core.clip);
    expect(documentsEqual(reopened.state, document.state)).toBe(true);
    const { history } = reopened.store.getState();
    expect([canUndo(history), canRedo(history)]).toEqual([false, false]);
  },
);

test("going back to the automatic plan takes back the cut alone, in one step", async () => {
  const { document, split } = await open();
  const { segments } = document.state;
  split(5);
  document.run((edited) => setAspect(edited, "9:16"));
  document.run((edited) =>
    addTextElement(edited, { content: "Hi", startSeconds: 2, endSeconds: 5, style: DEFAULT_TEXT_STYLE }),
  );
  const { state: edited } = document;
  document.backToAutomatic();
  expect(documentsEqual(document.state, { ...edited, segments })).toBe(true);
  document.undo();
  expect(documentsEqual(document.state, edited)).toBe(true);
});

test("an edit that cannot be saved outlives the screen, and is saved when it can be", async () => {
  const { document, core, split } = await open();
  core.refusal = "The disk is full.";
  split(5);
  await pass(2 * (700 + SAVE_MS));
  expect(core.saves).toHaveLength(2);
  expect(document.store.getState().saveError).toBe("The disk is full.");
  const flushed = document.flushSave();
  await pass(SAVE_MS);
  expect(await flushed).toBe(false);

  void document.close();
  await pass(SAVE_MS);
  expect(toastTitles()).toEqual([`Edit of ${core.clip.symbol} not saved`]);
  expect(ClipDocument.of(core.clip).state.segments).toHaveLength(3);
  core.refusal = "";
  await pass(11_000);
  expect(state().boot!.clips[0]!.userEdit!.segments).toHaveLength(3);
});

test("a failed save that is undone is saved over, for the core may hold it; nothing is exported before", async () => {
  const { document, core, split } = await open();
  core.refusal = "The disk is full.";
  split(5);
  await pass(700 + SAVE_MS);
  core.refusal = "";
  document.undo();
  expect(await document.flushSave()).toBe(false);
  await pass(10_000);
  expect(core.saves.map(({ segments }) => segments.length)).toEqual([3, 2]);
  expect(document.store.getState().saveError).toBeUndefined();
});

test("a failure that comes after the editor was left is told in a toast", async () => {
  const { document } = await open();
  document.reportFailure("Not posted", "Refused.");
  expect([document.store.getState().notice, toastTitles()]).toEqual(["Refused.", []]);
  await document.close();
  document.reportFailure("Not posted", "Refused.");
  expect(toastTitles()).toEqual(["Not posted"]);
});

const joined = { ...plannedClip().autoEdit!, overlays: [], updatedAt: "2026-01-01T10:00:00.000Z" };

test.each([
  ["never edited", undefined],
  ["only merged", joined],
])("before an export the edit of a clip %s is stored only once there is one", async (_, userEdit) => {
  const { document, core } = await open({ userEdit });
  const flush = async () => {
    const flushed = document.flushSave();
    await pass(2 * SAVE_MS);
    return [await flushed, core.saves.length, isDirty(document.store.getState())];
  };
  expect(await flush()).toEqual([true, 0, false]);
  document.run((state) => setAspect(state, "9:16"));
  await pass(700 + SAVE_MS / 2);
  expect(await flush()).toEqual([true, 1, false]);
});

const shown = { startSeconds: 5, endSeconds: 20 };
const edit = toUserEdit(createEditorState(plannedClip()))!;
test.each([
  ["never edited", undefined, { startSeconds: 0, endSeconds: 40 }],
  ["shown for a while", { ...edit, webcam: shown }, shown],
  ["taken out", edit, undefined],
])("a cut leaves a camera as it was that only the recording computer has: %s", async (_, userEdit, lane) => {
  const cloudSource = { accountId: "mine", remote: true, downloadState: "ready" } as const;
  const { document, core, split } = await open({ cloudSource, userEdit });
  split(5);
  await pass(1000);
  const there = createEditorState({ ...core.clip, cloudSource: undefined, webcamPath: "/camera.webm" });
  expect(cameraElement(there)).toEqual(lane && expect.objectContaining(lane));
  expect([core.clip.userEdit?.segments.length, isDirty(document.store.getState())]).toEqual([3, false]);
});
