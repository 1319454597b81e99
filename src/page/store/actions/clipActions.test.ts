import { afterEach, expect, test, vi } from "vitest";
import type { AccountSection } from "#contract/account/section.ts";
import { devClip } from "../../testing/clips.ts";
import { useAccountStore } from "../account/accountStore.ts";
import { deferred, remoteClip, startStore, state, toastTitles } from "../testing/testStore.ts";

const signIn = (id: string | undefined, status = "active") =>
  useAccountStore.setState({
    section: id ? ({ account: { status, safe_profile: { id } } } as AccountSection) : null,
  });
afterEach(() => signIn(undefined));

test("a deleted clip leaves the merge selection too", async () => {
  await startStore();
  const clip = devClip(0);
  state().toggleMergeSelection(clip.id);
  await state().deleteClip(clip);
  expect(state()).toMatchObject({ mergeSelection: [], deletedClipIds: [clip.id] });
  expect(state().boot?.clips).toHaveLength(2);
});

test("a clip the core did not remove stays, with a warning", async () => {
  await startStore({ deleteClip: async () => false });
  await state().deleteClip(devClip(0));
  expect(state().boot?.clips).toHaveLength(3);
  expect(toastTitles()).toEqual(["Clip not deleted"]);
});

test("a clip whose deletion is asked for twice is deleted without a warning", async () => {
  const { stub } = await startStore();
  const removed = deferred<boolean>();
  vi.spyOn(stub, "deleteClip").mockReturnValueOnce(removed.promise).mockResolvedValue(false);
  const both = [state().deleteClip(devClip(0)), state().deleteClip(devClip(0))];
  removed.resolve(true);
  await Promise.all(both);
  expect([state().boot?.clips.length, toastTitles()]).toEqual([2, []]);
});

test("a clip that is deleted while its recording is prepared tells of no failure", async () => {
  await startStore({
    ensureClipPreview: () => Promise.reject(new Error("That clip is no longer in the library.")),
  });
  await state().deleteClip(devClip(0));
  await state().ensureClipPreview(devClip(0).id);
  expect(toastTitles()).toEqual([]);
});

test("a clip of another device is fetched once, however often it is asked for, and then opens", async () => {
  const { stub } = await startStore({}, { clips: [remoteClip] });
  const answer = deferred<typeof remoteClip>();
  const ask = vi.spyOn(stub, "ensureCloudClipSource").mockReturnValue(answer.promise);
  await state().openEditor(remoteClip);
  const again = state().ensureCloudClipSource(remoteClip.id);
  expect(state().editorClip?.cloudSource?.downloadState).toBe("downloading");

  const source = { ...remoteClip.cloudSource!, downloadState: "ready" as const };
  answer.resolve({ ...remoteClip, rawPath: "/clip.mp4", cloudSource: source });
  await again;
  expect(ask).toHaveBeenCalledTimes(1);
  expect(state().editorClip).toMatchObject({ rawPath: "/clip.mp4", cloudSource: { downloadState: "ready" } });
});

test("a download that brings no recording has failed", async () => {
  await startStore({ ensureCloudClipSource: async () => remoteClip }, { clips: [remoteClip] });
  await state().ensureCloudClipSource(remoteClip.id);
  expect(state().boot?.clips[0]?.cloudSource).toMatchObject({
    downloadState: "failed",
    error: "The full recording is not ready yet. Retry the download to open the editor.",
  });
});

test("saved edits that arrive after the account changed are not written", async () => {
  const clip = devClip(0, { cloudProject: { accountId: "owner", localEditsPending: false } });
  const answer = deferred<typeof clip>();
  await startStore({ ensureCloudClipSource: () => answer.promise }, { clips: [clip] });
  signIn("owner");
  const refresh = state().ensureCloudClipSource(clip.id);
  expect(state().cloudProjectLoadingId).toBe(clip.id);
  signIn("someone else");
  answer.resolve({ ...clip, symbol: "OTHER" });
  await refresh;
  expect(state().boot?.clips[0]?.symbol).toBe(clip.symbol);
  expect(state().cloudProjectLoadingId).toBeUndefined();
});

test("a clip opens without a look at the cloud once its account has signed out", async () => {
  const clip = devClip(0, { cloudProject: { accountId: "owner", localEditsPending: false } });
  const { stub } = await startStore({}, { clips: [clip] });
  const ask = vi.spyOn(stub, "ensureCloudClipSource");
  signIn("owner", "signed_out");
  await state().openEditor(clip);
  expect([state().cloudProjectLoadingId, ask.mock.calls]).toEqual([undefined, []]);
});

test("a saved edit reaches the library, and the editor only while it shows that clip", async () => {
  const [first, second] = [devClip(0), devClip(1)];
  const answer = deferred<typeof first>();
  await startStore({ saveClipEdit: () => answer.promise });
  await state().openEditor(first);
  const save = state().saveClipEdit(first.id, {} as never);
  await state().openEditor(second);
  answer.resolve({ ...first, symbol: "SAVED" });
  await save;
  expect(state().boot?.clips[0]?.symbol).toBe("SAVED");
  expect(state().editorClip?.id).toBe(second.id);
});

test("a refused merge keeps the order the user built", async () => {
  await startStore();
  state().toggleMergeSelection("b");
  await state().mergeSelectedClips();
  expect(toastTitles()).toEqual([]);
  state().toggleMergeSelection("a");
  state().moveMergeSelection(1, 0);
  state().moveMergeSelection(0, 5);
  await state().mergeSelectedClips();
  expect(toastTitles()).toEqual(["Merge failed"]);
  expect(state()).toMatchObject({ mergeSelection: ["a", "b"], mergeInFlight: false });
});
