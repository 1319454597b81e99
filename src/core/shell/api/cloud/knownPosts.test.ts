/*
 * Follows one clip on two computers of the same account and asks each, again and again, which edit
 * it believes to be public. An edit is recognised by its `updatedAt`, which `edit` returns and
 * `look` reads back from the project's post. Saving, uploading and posting are done one at a time,
 * so a belief that changes at the wrong step shows which of them caused it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { startService } from "#simulators/service/index.ts";
import {
  editIn,
  numberedEdit,
  renderAsTexts,
  type WholeComputer,
  wholeComputer,
} from "./testing/wholeComputer.ts";

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };

test("the other computer knows which edit is public, also after a later one was saved or posted", async () => {
  const service = await startService();
  onTestFinished(service.stop);
  vi.useFakeTimers({ toFake: ["Date"] });
  renderAsTexts(service);
  const desk = await wholeComputer(service, true);
  const laptop = await wholeComputer(service, false);
  const { id } = desk.clip!;
  const whole = { start: 0, end: 60, speed: 1, kind: "context" } as const;
  const autoEdit = { sourceDurationSeconds: 60, estimatedDurationSeconds: 60, segments: [whole] };
  // Gives the clip one segment over its full 60 seconds at normal speed, stored before either
  // computer signs in.
  await desk.store.upsertClip({ ...desk.clip!, autoEdit });
  for (const { signIn, send } of [desk, laptop]) {
    await signIn();
    await send({ type: "account.cloud.enable", ...CONSENT });
  }
  const edit = async (number: number) => {
    // Each edit comes a minute after the last, so two edits cannot share the time that identifies
    // them.
    vi.setSystemTime(Date.now() + 60_000);
    const edited = numberedEdit(number);
    await desk.request("saveClipEdit", id, edited);
    return edited.updatedAt;
  };
  const look = async (computer: WholeComputer) => {
    vi.setSystemTime(Date.now() + 60_000);
    await computer.look();
    // A computer that does not have the clip yet returns undefined, which makes `isPublic` try
    // again.
    if (computer.clip) await computer.request("ensureCloudClipSource", id);
    await computer.account.cloud.idle();
    return computer.clip?.cloudProject?.posted?.madeFrom?.edit;
  };
  // Each try looks anew and moves the clock by another minute, so work that waits for its time
  // gets its chance.
  const isPublic = (edited: string, computer = laptop) =>
    eventually(async () => expect(await look(computer)).toBe(edited));

  const first = await edit(1);
  await desk.request("renderClip", id, "clean", undefined, "post");
  await isPublic(first);
  const second = await edit(2);
  await desk.account.cloud.idle();
  expect((await desk.request("saveClipCloudEdits", id)).error).toBeUndefined();
  await eventually(() => expect(desk.clip?.cloudProject?.localEditsPending).toBe(false));
  await isPublic(first);
  // Uploads a video of the second edit without posting it, so the answer must remain the first.
  await desk.request("renderClip", id, "clean", undefined, "upload");
  await eventually(() =>
    expect(desk.account.cloud.view(id).exported_at).toBe(desk.clip?.lastExport?.completedAt),
  );
  await isPublic(first);
  // Posts what was uploaded just before, and from here on the second edit is the right answer.
  await desk.send({ type: "account.profile.post", clip_id: id });
  await isPublic(second);

  const third = numberedEdit(3);
  await laptop.request("saveClipEdit", id, third);
  await laptop.request("renderClip", id, "clean", undefined, "post");
  await eventually(() => expect(editIn(service.state.clips.find(service.trader, id)?.post?.video)).toBe(3));
  // The trader goes on with the clip before its project tells of the post.
  await laptop.request("ensureCloudClipSource", id);
  // The notebook may be closed right after its post.
  await isPublic(third.updatedAt, desk);
  // What the desk has posted itself no longer counts, whatever it saves.
  for (const computer of [desk, laptop, desk]) expect(await look(computer)).toBe(third.updatedAt);
});
