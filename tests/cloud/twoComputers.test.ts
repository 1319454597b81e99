/*
 * Runs two computers, a desk and a laptop, against one cloud account and checks that work done on
 * one reaches the other. Both tests put recordings on the desk's disk, upload them and wait until
 * the laptop lists them. After that a cut is stored with saveClipEdit, published with
 * saveClipCloudEdits and picked up on the other side. The end of the last segment shows which
 * version a computer holds. The first test fetches versions explicitly and provokes a conflict;
 * the second expects the desk's export and merge to use the laptop's cut unasked.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { ClipUserEdit } from "#model/clip.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { ask } from "../driver/bridge.ts";
import { editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { cloudViews, giveConsent, untilState } from "../driver/cloud.ts";
import { openInEditor } from "../driver/editor.ts";
import { skipGuides } from "../driver/guides.ts";
import { waitUntil } from "../driver/index.ts";
import { deskAndLaptop, type OnlineComputer } from "../driver/onlineComputer.ts";

/**
 * Keeps the stretch from 0 to end of a 2 s recording. The look is spread last, so it can override
 * the fields above it. Passing one replaces the whole default, so the call with selectedLayoutId
 * carries no aspect.
 */
const editTo = (end: number, look: Partial<ClipUserEdit> = { aspect: "original" }): ClipUserEdit => ({
  sourceDurationSeconds: 2,
  estimatedDurationSeconds: end,
  segments: [segment(0, end)],
  overlays: [],
  updatedAt: new Date().toISOString(),
  ...look,
});

test("a clip is edited on two computers in turn, and both say whether it is public", async ({
  onTestFinished,
}) => {
  const { service, desk, laptop } = await deskAndLaptop(onTestFinished);
  const clip = editableClip(desk.home, "ES1!", 2, [segment(0, 2)], {
    recordedSize: { width: 160, height: 90 },
  });
  const { id } = clip;
  ffmpeg("-f", "lavfi", "-i", "testsrc=s=160x90:r=30:d=2", "-pix_fmt", "yuv420p", clip.rawPath!);
  writeLibrary(desk.home, [clip]);
  const start = async (computer: OnlineComputer) => {
    await computer.open();
    await skipGuides(computer.page, service.trader);
    await computer.signIn(service.trader);
    await giveConsent(computer);
  };
  await start(desk);
  await desk.send({ type: "account.cloud.upload", clip_id: id, source: "raw" });
  await untilState(desk, id, "synced");
  await start(laptop);

  const storedOn = async ({ page }: OnlineComputer) =>
    (await ask(page, "bootstrap")).clips.find((stored) => stored.id === id);
  // Undefined while the clip is missing or has no edit, so a comparison with a number then fails.
  const endOn = async (computer: OnlineComputer) =>
    (await storedOn(computer))?.userEdit?.segments.at(-1)?.end;
  await waitUntil("the clip on the laptop", () => storedOn(laptop), 90_000);
  const opened = await ask(laptop.page, "ensureCloudClipSource", id);
  expect(readFileSync(opened.rawPath!).equals(readFileSync(clip.rawPath!))).toBe(true);
  const [layout] = (await ask(laptop.page, "bootstrap")).layouts;
  await ask(laptop.page, "saveClipEdit", id, editTo(1, { selectedLayoutId: layout!.id }));
  // The desk's upload came first, so the laptop's save is expected as revision 2.
  expect(await ask(laptop.page, "saveClipCloudEdits", id)).toMatchObject({ state: "synced", revision: 2 });

  await ask(desk.page, "ensureCloudClipSource", id);
  expect(await endOn(desk)).toBe(1);
  // An edit that was merely opened here must not become a newer version.
  await desk.send({ type: "account.cloud.upload", clip_id: id, source: "raw" });
  await untilState(desk, id, "synced");
  expect(service.state.clips.find(service.trader, id)?.project?.revision).toBe(2);
  await ask(desk.page, "saveClipEdit", id, editTo(1.5));
  await ask(desk.page, "saveClipCloudEdits", id);
  await ask(laptop.page, "ensureCloudClipSource", id);
  expect(await endOn(laptop)).toBe(1.5);

  // Both computers stand at 1.5 here. The laptop publishes 1.2 first, and the desk then cuts to
  // 1.8 without fetching that version. Its cloud save must be refused, with the latest revision
  // exactly one ahead of the one the desk knows.
  await ask(laptop.page, "saveClipEdit", id, editTo(1.2));
  await ask(laptop.page, "saveClipCloudEdits", id);
  await ask(desk.page, "saveClipEdit", id, editTo(1.8));
  const refused = await ask(desk.page, "saveClipCloudEdits", id);
  expect(refused).toMatchObject({ state: "error", latestRevision: refused.revision! + 1 });
  // Another ticker is no answer to the newer version, which still shows when the editor opens again.
  await ask(desk.page, "setClipSymbol", id, "NQ");
  expect(await ask(desk.page, "getClipCloudProjectState", id)).toEqual(refused);
  await openInEditor(desk.page, { ...clip, symbol: "NQ" });
  await desk.page.click({ role: "button", name: /^Synced/ });
  await desk.page.click({ role: "button", name: "Open cloud version" });
  // The clicks below don't hand back the stored edit, so the cut is polled: 1.2 once the cloud
  // version is opened, 1.8 again after Undo. The desk's cut can then be saved, because the newer
  // version has been seen.
  const untilDeskEndsOn = (end: number) =>
    waitUntil(`the cut to ${end} s`, async () => (await endOn(desk)) === end);
  await untilDeskEndsOn(1.2);
  await desk.page.click({ role: "button", name: "Undo" });
  await untilDeskEndsOn(1.8);
  expect(await ask(desk.page, "saveClipCloudEdits", id)).toMatchObject({ state: "synced" });

  await desk.send({ type: "account.profile.post", clip_id: id });
  expect((await cloudViews(desk))[0]).toMatchObject({ posted: true });
  await laptop.send({ type: "account.profile.unpost", clip_id: id });
  await waitUntil(
    "the news of the take-down",
    async () => (await cloudViews(desk))[0]?.posted === false,
    90_000,
  );

  // The trader deletes the clip on the web site.
  service.state.clips.remove(service.state.clips.find(service.trader, id)!);
  await waitUntil(
    "the news of the deletion, once the window has come to the front",
    async () => {
      // The blur and focus events are sent on every poll, standing in for a trader who returns to
      // the window.
      await desk.page.evaluate(`["blur", "focus"].forEach((type) => dispatchEvent(new Event(type)))`);
      return !(await desk.page.has({ role: "button", name: /^Synced/ }));
    },
    90_000,
  );
  // Also true if the clip itself is gone, since the optional chain then ends in undefined.
  await waitUntil("the end of its receipt", async () => !(await storedOn(desk))?.cloudProject?.revision);
});

test("what was last done on one computer is in the videos of the other, also of clips that nobody opens there", async ({
  onTestFinished,
}) => {
  const { service, desk, laptop } = await deskAndLaptop(onTestFinished);
  const clips = [0, 1].map(() => {
    const clip = editableClip(desk.home, "ES1!", 2, [segment(0, 2)], {
      recordedSize: { width: 160, height: 90 },
    });
    ffmpeg("-f", "lavfi", "-i", "testsrc=s=160x90:r=30:d=2", "-pix_fmt", "yuv420p", clip.rawPath!);
    return clip;
  });
  const [id, other] = clips.map((clip) => clip.id) as [string, string];
  writeLibrary(desk.home, clips);
  // The desk comes first and has both clips synced before the laptop signs in. The laptop uploads
  // nothing, hence the continue.
  for (const computer of [desk, laptop]) {
    await computer.open();
    await skipGuides(computer.page, service.trader);
    await computer.signIn(service.trader);
    await giveConsent(computer);
    if (computer === laptop) continue;
    for (const clip_id of [id, other]) {
      await desk.send({ type: "account.cloud.upload", clip_id, source: "raw" });
      await untilState(desk, clip_id, "synced");
    }
  }
  const cutOnLaptop = async (end: number) => {
    await ask(laptop.page, "ensureCloudClipSource", id);
    await ask(laptop.page, "saveClipEdit", id, editTo(end));
    expect(await ask(laptop.page, "saveClipCloudEdits", id)).toMatchObject({ state: "synced" });
  };
  const onDesk = async (wanted: string) =>
    (await ask(desk.page, "bootstrap")).clips.find((clip) => clip.id === wanted);
  await waitUntil(
    "the clip on the laptop",
    async () => (await ask(laptop.page, "bootstrap")).clips.some((clip) => clip.id === id),
    90_000,
  );

  // The desk doesn't call ensureCloudClipSource in this test, so the export itself has to bring in
  // the 1 s cut and the new ticker. closeTo(1, 1) allows a difference of less than 0.05 s.
  await cutOnLaptop(1);
  await ask(laptop.page, "setClipSymbol", id, "NQ1!");
  const exported = await ask(desk.page, "renderClip", id, "clean");
  expect([exported.verified?.durationSeconds, exported.symbol]).toEqual([expect.closeTo(1, 1), "NQ1!"]);

  await cutOnLaptop(0.5);
  const { clipId } = await ask(desk.page, "mergeClips", [id, other]);
  const merged = () => onDesk(clipId);
  // The merge answers with an id before the clip need be ready, so its status is awaited. The
  // length is 0.5 s from the laptop's second cut plus the other clip's full 2 s, which makes 2.5.
  await waitUntil("the merged clip", async () => (await merged())?.status === "raw");
  expect((await merged())?.userEdit?.estimatedDurationSeconds).toBeCloseTo(2.5, 1);
});
