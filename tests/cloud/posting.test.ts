/*
 * The tests press Post in the window of one or two computers and compare by checksum what the
 * simulated service publishes with the exported file on disk. Each makes clips with generated
 * footage, writes them into the library before the start and signs in. Many then hold, fail or cut
 * off requests, so that a kill, an edit, a sign-out or another computer comes in between. A held
 * request is awaited through `reached` before the disturbance and released after it; without that
 * the order under test would be left to chance.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { sha256Of } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { type Service, startService } from "#simulators/service/index.ts";
import { ask } from "../driver/bridge.ts";
import { editableClip, ffmpeg, streamsOf, writeLibrary } from "../driver/clips.ts";
import { cloudViews, giveConsent, STORAGE, untilState } from "../driver/cloud.ts";
import { openInEditor, savedEdit, storedClip } from "../driver/editor.ts";
import { skipGuides } from "../driver/guides.ts";
import { waitUntil } from "../driver/index.ts";
import { deskAndLaptop, OnlineComputer } from "../driver/onlineComputer.ts";
import { testWithKeychain } from "../driver/secretStore.ts";

const button = (name: string | RegExp) => ({ role: "button", name });
/**
 * While this request is held, a clip cannot become synced and its post keeps waiting.
 */
const FINALIZE = "POST /v1/clips/:clipId/uploads/:uploadId/finalize";
const POST_SWITCH = { role: "switch", name: "Post to your profile when it finishes" };

const testOn = testWithKeychain.extend<{ service: Service; desk: OnlineComputer }>({
  // biome-ignore lint/correctness/noEmptyPattern: Vitest reads the names of the fixtures from it
  service: async ({}, use) => {
    const service = await startService();
    await use(service);
    await service.stop();
  },
  // The desk depends on the service, so Vitest takes it down first and the computer is removed
  // while the service still runs.
  desk: async ({ service, keychain }, use) => {
    const desk = new OnlineComputer(service, keychain);
    await use(desk);
    await desk.remove();
  },
});

function clipOn({ home }: OnlineComputer, symbol: string): ClipRecord {
  // Three pieces of one second each, with gaps of half a second, make 3 s out of 4 s of footage. A
  // test can delete one piece and still has something to export.
  const cut = [segment(0, 1), segment(1.5, 2.5), segment(3, 4)];
  const clip = editableClip(home, symbol, 4, cut, { recordedSize: { width: 160, height: 90 } });
  ffmpeg("-f", "lavfi", "-i", "testsrc=s=160x90:r=30:d=4", "-pix_fmt", "yuv420p", clip.rawPath!);
  return clip;
}

function filmed(clip: ClipRecord): ClipRecord {
  const webcamPath = join(clip.vault!.directory, "camera.mp4");
  // Only the fixed arguments are split at spaces. The path is passed by itself and stays one
  // argument even if the folder has a space in its name. The sine tone gives the file the sound
  // that `webcamHasAudio` claims.
  ffmpeg(..."-f lavfi -i color=magenta:s=160x120:r=10:d=4 -f lavfi -i sine=440:d=4".split(" "), webcamPath);
  // A changed copy is answered, so the caller has to put this one into the library and not the
  // clip that was passed in.
  return { ...clip, webcamPath, webcamHasAudio: true };
}

async function start(computer: OnlineComputer, clips: ClipRecord[] = [], consents = true) {
  // The library is written while the application is closed, so that the start reads it. Without
  // clips no library is written at all.
  if (clips.length > 0) writeLibrary(computer.home, clips);
  await computer.open();
  await computer.page.resize(1180, 780);
  await skipGuides(computer.page, computer.service.trader);
  await computer.signIn(computer.service.trader);
  // With `consents` false the trader is signed in but has agreed to nothing, and the first Post
  // has to ask.
  if (consents) await giveConsent(computer);
}

/** The checksum of the video that everybody sees. */
const published = ({ state, trader }: Service, { id }: ClipRecord) =>
  state.clips.find(trader, id)?.post?.video.checksum_sha256;
/**
 * Reads the stored clip and its file anew at each call, so the answer changes once a later export
 * has taken the place of an earlier one. It throws while the clip has no export.
 */
const exportOf = async ({ page }: OnlineComputer, clip: ClipRecord) =>
  sha256Of(readFileSync((await storedClip(page, clip)).exportPath!));

testOn(
  "Post publishes the video it was pressed for, and says when the clip has a newer one",
  async ({ service, desk }) => {
    const clip = clipOn(desk, "XYZ");
    await start(desk, [clip]);
    const { page } = desk;
    await openInEditor(page, clip);
    // Answered as JSON text, so that two measurements can be compared as plain strings.
    const stage = () =>
      page.evaluate("JSON.stringify(document.querySelector('.ce-stage').getBoundingClientRect())");
    const picture = await stage();
    // The hold keeps the first post waiting for as long as it takes to edit the clip and export it
    // again.
    const upload = service.faults.hold(FINALIZE);
    await page.click(button("Post"));
    await page.locate(button("Waiting to post"), 90_000);
    await upload.reached;
    // Has to be taken before the second export, after which the clip's record points to another
    // video.
    const first = await exportOf(desk, clip);

    await page.press("Delete");
    await page.waitForText("An earlier version waits to be posted.");
    await page.click(button("Export"));
    await page.click(button("Export clip"));
    // The clip has an export all along, so only a changed checksum tells that the second one is
    // done.
    await waitUntil("the second export", async () => (await exportOf(desk, clip)) !== first, 90_000);
    upload.release();
    await page.locate(button("Posted"), 90_000);
    await untilState(desk, clip.id, "synced");
    // At the release the clip already has a newer video. What goes public must still be the one
    // that Post was pressed for.
    expect(published(service, clip)).toBe(first);

    await page.waitForText("Your public page shows an earlier version.");
    // The notice about the earlier version must not push or shrink the picture.
    expect(await stage()).toBe(picture);
    // As on a small screen with its texts at 200 %.
    await page.resize(590, 390);
    expect(
      await page.evaluate(
        () =>
          document.querySelector("[data-tour=editor-export]")!.getBoundingClientRect().right <= innerWidth,
      ),
    ).toBe(true);
    await page.resize(1180, 780);
    await page.click(button("Posted"));
    await page.click({ role: "menuitem", name: "Post this version" });
    const second = await exportOf(desk, clip);
    await waitUntil("the newer version", () => published(service, clip) === second, 90_000);
    await waitUntil("its notice to go", async () => !(await page.text()).includes("an earlier version"));
  },
);

testOn(
  "a finished video is posted though its recording was deleted to save room",
  async ({ service, desk }) => {
    const clip = clipOn(desk, "XYZ");
    await start(desk, [clip]);
    await ask(desk.page, "renderClip", clip.id, "clean", { exportMode: "local" });
    const video = await exportOf(desk, clip);
    // Without the recording nothing can be rendered again, so the post can only use the video that
    // was finished before.
    rmSync(clip.rawPath!);
    await desk.close();

    await desk.open();
    await openInEditor(desk.page, clip);
    await desk.page.click(button("Post"));
    await desk.page.locate(button("Posted"), 90_000);
    expect(published(service, clip)).toBe(video);
  },
);

testOn(
  "a post that was asked for in the export dialog is made though Velmora is killed during the cloud export",
  async ({ service, desk }) => {
    const clip = clipOn(desk, "XYZ");
    await start(desk, [clip]);
    await openInEditor(desk.page, clip);
    await desk.page.click(button("Export"));
    await desk.page.click(button("Cloud"));
    await desk.page.click(POST_SWITCH);
    // Held before the press, so that the first question about the job is caught. Once it arrives,
    // the job is known to have been submitted.
    const polled = service.faults.hold("GET /v1/cloud-renders/:jobId");
    await desk.page.click(button("Export and post"));
    await polled.reached;
    await desk.close("kill");
    polled.release();

    await desk.open();
    // Nothing is pressed after the new start. The wish to post has to come from what was stored
    // before the kill.
    await waitUntil("the post", () => published(service, clip), 90_000);
    expect(published(service, clip)).toBe(await exportOf(desk, clip));
  },
);

testOn(
  "a clip that may show too much says so until somebody has looked, and is not posted before",
  async ({ service, desk }) => {
    const clip = { ...clipOn(desk, "XYZ"), awaitsLook: true };
    await start(desk, [clip]);
    const { page } = desk;
    const warning = "Look at this video before you share it";
    await page.click({ role: "button", name: /^Clip library/ });
    await page.waitForText(warning);
    await openInEditor(page, clip);
    await page.click(button("Post"));
    await page.click(button("Look first"));
    // The export dialog is the second way to a post and has to meet the same question as the Post
    // button.
    await page.click(button("Export"));
    await page.click(POST_SWITCH);
    await page.click(button("Export and post"));
    await page.click(button("Look first"));
    // "Look first" was pressed twice by now, and neither press may count as having looked.
    expect((await storedClip(page, clip)).awaitsLook).toBe(true);

    await page.click(button("Post"));
    await page.click(button("I have looked, post it"));
    await page.locate(button("Posted"), 90_000);
    expect(await page.text()).not.toContain(warning);
    // Exactly one request means that the two attempts which ended in "Look first" sent nothing to
    // the service.
    expect(service.faults.requests("POST /v1/clips/:clipId/post")).toHaveLength(1);
    expect((await storedClip(page, clip)).awaitsLook).toBeUndefined();
  },
);

testOn(
  "without a connection a post says what it waits for, and a press after the outage waits for nothing",
  async ({ service, desk }) => {
    const clip = clipOn(desk, "XYZ");
    await start(desk, [clip]);
    const { page } = desk;
    await openInEditor(page, clip);
    // Faults are set for an installation. The last session is that of this desk, the only computer
    // in the test.
    service.faults.offline.add(service.state.sessions.all.at(-1)!.installation.id);
    await page.click(button("Post"));
    await page.waitForText("Not posted yet. Velmora could not reach its servers.", 90_000);
    service.faults.offline.clear();
    // The sentence has moved the button under the resting pointer, where a press counts only after a moment.
    await page.hover(button("Export"));
    // Pressing the waiting button brings Post back. The new press must not inherit the delay that
    // the outage has built up, hence 20 s below instead of 90 s.
    await page.click(button("Waiting to post"));
    await page.click(button("Post"));
    await page.locate(button("Posted"), 20_000);
    expect(published(service, clip)).toBe(await exportOf(desk, clip));
  },
);

testOn(
  "the first Post, of a filmed trade, goes on once its consent is given, and an export says whether it is posted",
  async ({ service, desk }) => {
    const [posted, next] = [filmed(clipOn(desk, "AAA")), clipOn(desk, "BBB")];
    // No consent is given at the start, so that Post itself has to ask for it and then go on.
    await start(desk, [posted, next], false);
    const { page } = desk;
    await openInEditor(page, posted);
    await page.resize(800, 600);
    await page.click(button("Post"));
    await page.locate(button("Turn on cloud sync"));
    const isSeen = await page.evaluate(() =>
      [...document.querySelectorAll(".cloud-consent :checked")].map((box) => {
        const { x, y } = box.getBoundingClientRect();
        // `elementFromPoint` answers the topmost element at a point, or null outside the window.
        // It is the box itself only if the box is in view and nothing covers it, even in this
        // small window.
        return document.elementFromPoint(x + 8, y + 8) === box;
      }),
    );
    expect(isSeen, "what is ticked already").toEqual([true, true]);
    await page.click(button("Turn on cloud sync"));
    await waitUntil("the post", () => published(service, posted), 90_000);
    expect(published(service, posted)).toBe(await exportOf(desk, posted));

    await page.click(button("Export"));
    await page.click(POST_SWITCH);
    await page.click(button("Export and post"));
    // The choice is remembered for the next clip, whose dialog says so before anybody scrolls.
    await page.resize(1280, 680);
    await openInEditor(page, next);
    await page.click(button("Export"));
    await page.locate(button("Export and post"));
    await page.waitForText("Posted on @");
    // The remembered choice is on, so this press turns it off and the button below is "Export
    // clip" again.
    await page.click(POST_SWITCH);
    await page.click(button("Export clip"));
    await waitUntil("the export", async () => (await storedClip(page, next)).exportPath, 90_000);
    await untilState(desk, posted.id, "synced");
    // Checked only after the export of this clip and the sync of the other one, so that a post
    // made by mistake would have had time to appear.
    expect(published(service, next)).toBeUndefined();
  },
);

testOn(
  "a filmed trade is posted without face and voice under a consent to the chart, and its next version has neither",
  async ({ service, desk }) => {
    const clip = filmed(clipOn(desk, "XYZ"));
    const { segments } = clip.autoEdit!;
    // The cut has three pieces of 1 s, which leaves 3 s of the 4 s recorded.
    const lengths = { sourceDurationSeconds: 4, estimatedDurationSeconds: 3 };
    const updatedAt = "2026-01-02T11:00:00.000Z";
    // The camera was taken out, which leaves its sound.
    const userEdit = { ...lengths, segments, overlays: [], tracks: [], elements: [], updatedAt };
    await start(desk, [{ ...clip, userEdit }]);
    const { page } = desk;
    await openInEditor(page, clip);
    await page.click(button("Export"));
    await page.waitForText("This video has your face or voice in it");
    // Leaving out the sound takes away the last trace of the person, so a consent to the chart
    // alone is enough for the post.
    await page.click({ role: "switch", name: "Include camera sound" });
    await page.click(POST_SWITCH);
    await page.click(button("Export and post"));
    // The wait answers the checksum itself, which is needed below to tell the next version from
    // this one.
    const first = await waitUntil("the post", () => published(service, clip), 90_000);

    await page.locate(button("Posted"), 90_000);
    await page.press("Delete");
    await page.waitForText("Your public page shows an earlier version.");
    await page.click(button("Posted"));
    await page.click({ role: "menuitem", name: "Post this version" });
    await waitUntil("the next version", () => published(service, clip) !== first, 90_000);
    const { exportPath } = await storedClip(page, clip);
    // The next version is posted from the menu, without the dialog and its switch. That the video
    // has no sound stream shows that the earlier choice still holds.
    expect([published(service, clip), streamsOf(exportPath!)]).toEqual([
      await exportOf(desk, clip),
      ["video"],
    ]);
    // The camera must not reach the cloud as a separate file for later editing either.
    expect(service.state.clips.find(service.trader, clip.id)!.objects).not.toHaveProperty("editable_camera");
  },
);

testOn(
  "a trade whose camera recording was deleted is posted under a consent to the chart",
  async ({ service, desk }) => {
    const clip = filmed(clipOn(desk, "XYZ"));
    // The record still names a camera file with sound. The dialog has to go by what is on the disk
    // and not by the record.
    rmSync(clip.webcamPath!);
    await start(desk, [clip]);
    const { page } = desk;
    await openInEditor(page, clip);
    await page.click(button("Export"));
    await page.waitForText("This clip has no camera audio, so there is none to include.");
    await page.waitForText("this export carries neither its picture nor its sound");
    await page.click(POST_SWITCH);
    await page.click(button("Export and post"));
    const video = await waitUntil("the post", () => published(service, clip), 90_000);
    expect(video).toBe(await exportOf(desk, clip));
  },
);

testOn(
  "while the service takes its time for a post, all that takes something back can be pressed, and holds",
  async ({ service, desk }) => {
    const clip = clipOn(desk, "XYZ");
    await start(desk, [clip]);
    await desk.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
    // The clip is synced before the hold is set, so that the post is all that remains to be done.
    await untilState(desk, clip.id, "synced");
    const { page } = desk;
    const post = service.faults.hold("POST /v1/clips/:clipId/post");
    await page.click(button("Profile"));
    await page.click(button("Post"));
    await page.click(button("Post raw footage"));
    await post.reached;
    await openInEditor(page, clip);
    // `locate` only makes sure that a button is there. Of the ways to take something back, turning
    // off cloud sync is the one that is pressed.
    await page.locate(button("Waiting to post"));
    await page.click(button("Clip library"));
    await page.click(button("Settings"));
    await page.click({ role: "tab", name: "Account" });
    await page.locate({ role: "switch", name: "Include webcam and microphone tracks" });
    await page.locate(button("Sign out"));
    await page.click(button("Turn off cloud sync"));
    await page.locate(button("Turn on cloud sync"));
    post.release();
    const isTakenDown = () => service.faults.requests("DELETE /v1/clips/:clipId/post").length > 0;
    // Before the release the clip may not be public yet, so its absence alone would prove nothing.
    // The request to take it down is awaited first, then its effect.
    await waitUntil("the take-down", isTakenDown, 30_000);
    await waitUntil("the end of the post", () => !published(service, clip), 30_000);
  },
);

testOn(
  "a sign-out ends no post before it is confirmed, and first has the one taken down that the service has yet to answer",
  async ({ service, desk }) => {
    const clip = clipOn(desk, "XYZ");
    await start(desk, [clip]);
    const upload = service.faults.hold(STORAGE);
    // With "after" the service carries out the post but its answer is kept back, which is why the
    // clip is public below while the desk still waits.
    const post = service.faults.hold("POST /v1/clips/:clipId/post", "after");
    await desk.send({
      type: "account.cloud.upload",
      clip_id: clip.id,
      source: "raw",
      post_when_synced: true,
    });
    // The video is still on its way here, so the dialog speaks of a clip that waits to be posted
    // and not of one that may be public.
    await upload.reached;
    await desk.page.click(button("Sign out"));
    await desk.page.waitForText("1 clip still waits to be posted, and won't be if you sign out now.");
    await desk.page.click(button("Stay signed in"));
    // Staying signed in has to leave the upload and its post as they were, or the held post would
    // never be reached.
    upload.release();
    await post.reached;
    expect(published(service, clip)).toBeDefined();
    await desk.page.click(button("Sign out"));
    const waitsToBeTakenDown = () =>
      desk.page.waitForText("1 clip may be on your public page, waiting to be taken down.");
    // The second press must not push the sign-out past the take-down: the window still says
    // afterwards what it waits for.
    await desk.page.doubleClick(button("Sign out now"), waitsToBeTakenDown);
    await waitsToBeTakenDown();
    // The desk learns of its post only now. It may sign out once that post has been taken down, as
    // the session is needed for the request.
    post.release();
    await desk.page.waitForText("You are signed out");
    expect(published(service, clip)).toBeUndefined();
  },
);

testOn(
  "whoever waits for a post to be signed out is told when the service refuses it",
  async ({ service, desk }) => {
    const clip = clipOn(desk, "XYZ");
    await start(desk, [clip]);
    // The request is stopped before the service acts on it, and the release answers it with the
    // refusal.
    const refused = service.faults.hold("POST /v1/clips/:clipId/post", "before", { status: 422 });
    await desk.send({
      type: "account.cloud.upload",
      clip_id: clip.id,
      source: "raw",
      post_when_synced: true,
    });
    await refused.reached;
    await desk.page.click(button("Sign out"));
    await desk.page.waitForText("1 clip still waits to be posted, and won't be if you sign out now.");
    refused.release();
    // Looked for inside the open dialog, because somebody who is about to sign out may not see a
    // message elsewhere in the window.
    await desk.page.waitFor("the refusal", () =>
      document.querySelector("[role=alertdialog]")?.textContent?.includes("Not posted. "),
    );
    await desk.page.click(button("Sign out now"));
    await desk.page.waitForText("You are signed out");
  },
);

testOn(
  "each of the posts that are taken down in a row is gone, however slow the service is",
  async ({ service, desk }) => {
    const clips = ["AAA", "BBB", "CCC"].map((symbol) => clipOn(desk, symbol));
    await start(desk, clips);
    for (const { id } of clips)
      await desk.send({ type: "account.cloud.upload", clip_id: id, source: "raw", post_when_synced: true });
    await waitUntil("the posts", () => clips.every((clip) => published(service, clip)), 90_000);
    const { page } = desk;
    await page.click(button("Profile"));
    // Three answers of 4 s each, one for each clip. The next press comes while an earlier one
    // still waits, and even one after another they take 12 s, well within the 30 s allowed below.
    service.faults.fail("DELETE /v1/clips/:clipId/post", { wait: 4000, times: 3 });
    for (const { symbol } of clips) {
      await page.hover(button(`More for ${symbol}`));
      await page.click(button(`More for ${symbol}`));
      await page.click({ role: "menuitem", name: "Delete from profile" });
      await page.click(button("Delete from profile"));
    }
    await waitUntil("the take-downs", () => !clips.some((clip) => published(service, clip)), 30_000);
    await page.waitForText("Nothing is public yet.");
  },
);

test("what was said on another computer ends what the first one wished while it was offline", async ({
  onTestFinished,
}) => {
  const { service, desk, laptop } = await deskAndLaptop(onTestFinished);
  // `map` answers an array of no certain length. The cast tells the compiler that there are
  // exactly three clips.
  const [removed, reposted, deleted] = ["AAA", "BBB", "CCC"].map((symbol) => clipOn(desk, symbol)) as [
    ClipRecord,
    ClipRecord,
    ClipRecord,
  ];
  const clips = [removed, reposted, deleted];
  await start(desk, clips);
  await start(laptop);
  for (const { id } of clips)
    await desk.send({ type: "account.cloud.upload", clip_id: id, source: "raw", post_when_synced: true });
  await waitUntil("the posts", () => clips.every((clip) => published(service, clip)), 90_000);

  // The desk was started before the laptop, so the first session is the desk's. Starting them the
  // other way round would cut off the wrong computer.
  const installation = service.state.sessions.all[0]!.installation.id;
  service.faults.offline.add(installation);
  // The desk wishes for a newer post of two clips, and for the end of the third one's.
  for (const { id } of [removed, deleted])
    await ask(desk.page, "renderClip", id, "clean", { exportMode: "local" }, "post");
  await desk.send({ type: "account.profile.unpost", clip_id: reposted.id });
  const waits = await cloudViews(desk);
  // The third wish is a take-down, so only two clips wait to be posted.
  expect(waits.filter(({ to_be_posted }) => to_be_posted)).toHaveLength(2);

  // The service tells its time in whole seconds. A post that may be older than the press is taken down.
  await new Promise((resolve) => setTimeout(resolve, 2500));
  await laptop.send({ type: "account.profile.unpost", clip_id: removed.id });
  // Taken down and posted again, this clip ends as public. The older wish of the desk to take it
  // down must not undo that.
  await laptop.send({ type: "account.profile.unpost", clip_id: reposted.id });
  await laptop.send({ type: "account.profile.post", clip_id: reposted.id });
  // Removed directly at the service, as if the clip had been deleted from the cloud library
  // elsewhere.
  service.state.clips.remove(service.state.clips.find(service.trader, deleted.id)!);
  service.faults.offline.delete(installation);

  // The desk is back online and has to drop its three wishes by itself, without a press.
  await waitUntil(
    "the desk to know",
    async () => !(await cloudViews(desk)).some((view) => view.to_be_posted || view.to_be_taken_down),
    200_000,
  );
  // In the order of the list: what the laptop took down stays down, what it posted again stays
  // public, and the deleted clip does not come back.
  expect([removed, reposted, deleted].map((clip) => published(service, clip) !== undefined)).toEqual([
    false,
    true,
    false,
  ]);
  expect(service.state.clips.find(service.trader, deleted.id)).toBeUndefined();
  const reasons = (await cloudViews(desk)).map(({ clip_id, error }) => [clip_id, error?.message]);
  expect(Object.fromEntries(reasons)).toMatchObject({
    [removed.id]: expect.stringContaining("removed elsewhere"),
    [deleted.id]: expect.stringContaining("deleted from your cloud library"),
  });
});

test("a clip that is edited on another computer after it was posted is replaced from there", async ({
  onTestFinished,
}) => {
  const { service, desk, laptop } = await deskAndLaptop(onTestFinished);
  const clip = clipOn(desk, "AAA");
  await start(desk, [clip]);
  await desk.send({
    type: "account.cloud.upload",
    clip_id: clip.id,
    source: "raw",
    post_when_synced: true,
  });
  await waitUntil("the post", () => published(service, clip), 90_000);
  // The laptop's version is recognised by its difference from this checksum.
  const before = published(service, clip);

  // The laptop starts without a clip or a consent, so it gets the clip from the cloud and has to
  // ask before it posts.
  await start(laptop, [], false);
  const { page } = laptop;
  await page.click(button(/^Clip library/));
  await page.waitForText("Available in cloud");
  await openInEditor(page, clip);
  // Takes the segment under the playhead out of the cut.
  await page.press("Delete");
  // The post is made from the stored edit, so the deletion has to be saved before anything is
  // posted.
  await savedEdit(page, clip);
  await page.click(button("Posted"));
  await page.click({ role: "menuitem", name: "Post this version" });
  await page.click(button("Turn on cloud sync"));
  await waitUntil("the new post", () => published(service, clip) !== before, 90_000);
  expect(published(service, clip)).toBe(await exportOf(laptop, clip));
});
