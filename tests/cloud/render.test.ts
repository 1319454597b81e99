/*
 * Cloud exports are started in the window and compared with local ones, with the files on disk and
 * with what the simulated service keeps for the trader. `withTrade` prepares a recorded and edited
 * trade, `exportIn` starts a render, and the waiting helpers follow the clip until it is ready or
 * synced. Holding the renderer or single requests places a kill, a cancellation, a newer edit or a
 * second computer at an exact point of the job. The revision of the project in the cloud then
 * tells whose edit was saved last.
 */
import { readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { expect } from "vitest";
import {
  greyAt,
  played,
  recordCamera,
  recordFootage,
  sourceSecondAt,
  TINY,
  testClip,
} from "#core/render/testing/testFootage.ts";
import { MEDIA_DETOUR } from "#desktop/chromium/pageBridge.ts";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { startService } from "#simulators/service/index.ts";
import { ask } from "../driver/bridge.ts";
import { addToLibrary, clipFolder, ffmpeg, streamsOf } from "../driver/clips.ts";
import { endTrade, filmTrade, giveConsent, tradingDesk, untilState } from "../driver/cloud.ts";
import { openInEditor, pictureAt, storedClip } from "../driver/editor.ts";
import { skipGuides } from "../driver/guides.ts";
import { accessibilityFaults, type DrivenWindow, waitUntil } from "../driver/index.ts";
import { OnlineComputer } from "../driver/onlineComputer.ts";
import { testWithKeychain } from "../driver/secretStore.ts";

/** Two computers of one trader; neither has been started. */
const testOn = testWithKeychain.extend<{ computers: [OnlineComputer, OnlineComputer] }>({
  computers: async ({ keychain }, use) => {
    // Both computers share this service and the keychain, and each test gets its own, so tests
    // that run at the same time do not see each other's jobs.
    const service = await startService();
    const computer = () => new OnlineComputer(service, keychain);
    const [first, second] = [computer(), computer()];
    await use([first, second]);
    // The computers go first, so that none of them is left running against a service that has
    // stopped.
    await Promise.all([first.remove(), second.remove()]);
    await service.stop();
  },
});

const SLOW_MS = 90_000;
const button = (name: string | RegExp) => ({ role: "button", name });
/**
 * Lists a checksum for each decoded frame, so that two videos are compared by what they play and
 * not by the bytes of their files.
 */
const decoded = (path: string) => ffmpeg("-i", path, "-f", "framemd5", "-").toString();

async function signIn(computer: OnlineComputer, environment?: Record<string, string>) {
  await computer.open(environment);
  await computer.page.resize(1180, 780);
  await skipGuides(computer.page, computer.service.trader);
  await computer.signIn(computer.service.trader);
}

/** Saves an edit that plays one second of the clip, and answers its segments. */
async function cutToSecond(page: DrivenWindow, clip: ClipRecord, start: number): Promise<EditSegment[]> {
  // The stored edit is taken over and only its cut is replaced, so texts and placed elements stay.
  // The clip must already have an edit. A start of 3 gives one segment from 3 s to 4 s.
  const { userEdit } = await storedClip(page, clip);
  const segments = [played(start, start + 1)];
  await ask(page, "saveClipEdit", clip.id, { ...userEdit!, segments, estimatedDurationSeconds: 1 });
  return segments;
}

/** A camera and a region that were placed before the clip got its shape. */
const PLACED_IN_PORTRAIT = {
  webcam: {
    startSeconds: 0,
    endSeconds: 8,
    placement: { frame: { x: 0.5, y: 0.7, width: 0.22 / (9 / 16), height: 0.22 }, canvasRatio: 9 / 16 },
  },
  elements: [
    {
      kind: "region" as const,
      ...{ id: "region", trackId: "row", startSeconds: 0, endSeconds: 8 },
      source: { x: 0.8, y: 0.45, width: 0.2, height: 0.05 },
      frame: { x: 0.5, y: 0.02, width: 0.4, height: 0.1 },
      style: { cornerRadius: 0, shadow: false, borderColor: "#ffffff", borderWidth: 0.02 },
      pickedIn: { template: "vertical" as const },
    },
  ],
};

/** Signs in on a computer that has since recorded a trade of 8 s, with a camera, and edited it. */
async function withTrade(
  computer: OnlineComputer,
  consent: Parameters<typeof giveConsent>[1],
  placed: Partial<ClipUserEdit> = {},
): Promise<ClipRecord> {
  // The folder is needed before there is any footage, so an empty clip is made just for its id.
  const directory = clipFolder(computer.home, testClip([], []).id);
  const footage = await recordFootage(directory);
  const webcamPath = join(directory, "camera.webm");
  await recordCamera(webcamPath, 8);
  const overlays = [{ id: "t", text: "Long", startSeconds: 1, endSeconds: 2, position: "top" as const }];
  // Texts and time are written last, so `placed` can add to the edit or change it, but cannot
  // replace these two.
  const edit = { ...TINY, ...placed, overlays, updatedAt: "2026-03-04T15:00:00.000Z" };
  const camera = { webcamPath, webcamHasAudio: true, webcamOffsetSeconds: 0 };
  // The trade lies a century ahead and so after the consent, which counts for what is recorded
  // later. The two times are 8 s apart, like the camera's recording.
  const times = { openedAt: "2126-03-04T14:00:00.000Z", closedAt: "2126-03-04T14:00:08.000Z" };
  const vault = { directory, adoptedAt: edit.updatedAt, fileCount: 9, sourceBytes: 1, cameraCopied: true };
  const clip = testClip(footage, [played(1, 2), played(4, 6, 2)], { ...camera, ...times, vault }, edit);
  await signIn(computer);
  await giveConsent(computer, consent);
  // The library may only be written while the application is closed. The consent has to be given
  // before that, hence the two starts.
  await computer.close();
  await addToLibrary(computer.home, [clip]);
  await signIn(computer);
  return clip;
}

/**
 * The promise lasts as long as the export. Tests that interrupt it go on without awaiting it and
 * catch its rejection, which Vitest would otherwise report as an unhandled error.
 */
const exportIn = (exportMode: "cloud" | "local", { page }: OnlineComputer, { id }: ClipRecord) =>
  ask(page, "renderClip", id, "clean", { exportMode });

/**
 * `heard` is a list in the page of the events that have arrived. It is read as a whole, so notices
 * of earlier steps are in the answer too.
 */
const notices = ({ page }: OnlineComputer): Promise<{ title: string; message: string }[]> =>
  page.evaluate("heard.filter(({ type }) => type === 'notice').map(({ payload }) => payload)");

const untilExported = (computer: OnlineComputer, clip: ClipRecord) =>
  waitUntil(
    "the export",
    async () => {
      // Answers the stored clip once it is ready and false until then, which keeps the wait going.
      // Callers read the paths from the answer.
      const stored = await storedClip(computer.page, clip);
      return stored.status === "ready" && stored;
    },
    SLOW_MS,
  );

// Runs alone: on a busy computer the camera may not open within 20 s, and is then given up.
testOn(
  "a recorded trade is exported in the cloud by itself; without consent to its camera the screen alone is kept there",
  async ({ computers: [computer] }) => {
    const { service } = computer;
    await signIn(computer, tradingDesk(computer));
    await filmTrade(computer);
    await giveConsent(computer, { auto_upload: true });
    // Both settings are needed: one exports a trade when it ends, the other sends that export to
    // the cloud.
    await ask(computer.page, "updateSettings", { autoExportEnabled: true, cloudRenderingEnabled: true });
    const clip = await endTrade(computer);
    const { exportPath, webcamPath } = await untilExported(computer, clip);
    // The name shows that the video came from the cloud, and the camera's recording is still kept
    // on this computer.
    expect([exportPath, webcamPath]).toEqual([expect.stringContaining("-cloud-"), expect.any(String)]);
    // The lists have to be equally long, so this also proves that there was one job only.
    expect(service.state.renders.all).toMatchObject([{ acknowledged: ["final"] }]);
    await untilState(computer, clip.id, "synced");
    const objects = service.state.clips.find(service.trader, clip.id)?.objects ?? {};
    // The camera would be one more object here. Its absence is what the missing consent has to
    // bring about.
    expect(Object.keys(objects)).toEqual(["source", "thumbnail", "editable_source"]);
    // A microphone would show as a sound stream inside the screen recording, which the names of
    // the objects do not tell.
    for (const { path } of Object.values(objects)) expect(streamsOf(path)).toEqual(["video"]);
  },
);

testOn.concurrent(
  "killed after its submission, a cloud export ends as one video, the same as the local one",
  async ({ computers: [computer] }) => {
    const { faults, state, trader } = computer.service;
    const clip = await withTrade(
      computer,
      { media_tracks_enabled: true, auto_upload: true },
      PLACED_IN_PORTRAIT,
    );
    // The first hold keeps the job in the queue, the second catches the question about its state.
    // That question needs the job's id, so the submission is over when it arrives.
    const release = state.renders.hold();
    const polled = faults.hold("GET /v1/cloud-renders/:jobId");
    // The kill ends the process that would answer, so nobody waits for this promise and its
    // failure is swallowed.
    void exportIn("cloud", computer, clip).catch(() => {});
    await polled.reached;
    await computer.close("kill");
    polled.release();

    await computer.open();
    await computer.page.click(button(/^Cloud rendering/));
    await computer.page.waitForText("Queued In Cloud · Priority Queue", SLOW_MS);
    expect(await accessibilityFaults(computer.page)).toEqual([]);
    release();
    const { exportPath, cloudProject } = await untilExported(computer, clip);
    await computer.page.waitForText("ES1! is ready locally and in your cloud library.");
    // The folder holds the video and nothing else: no half download and no second copy from before
    // the kill.
    expect(readdirSync(dirname(exportPath!))).toEqual([basename(exportPath!)]);
    // The new start has picked up the old job. A second submission would make this list longer.
    expect(state.renders.all).toMatchObject([{ acknowledged: ["final"] }]);

    // The library knows that the job has left its video in the cloud, and does not send it again.
    await untilState(computer, clip.id, "synced");
    const uploads = faults.requests("POST /v1/clips/:clipId/uploads").map(({ body }) => body);
    expect(uploads).toMatchObject([{ object_kind: "thumbnail" }]);
    expect(readFileSync(state.clips.find(trader, clip.id)!.objects.export!.path)).toEqual(
      readFileSync(exportPath!),
    );
    // The first reading of the clip may come before its link to the cloud project is stored, in
    // which case the clip is read again.
    expect(cloudProject ?? (await storedClip(computer.page, clip)).cloudProject).toMatchObject({
      revision: 1,
    });

    const local = await exportIn("local", computer, clip);
    // The local export comes last and is made from the same edit, so each frame has to be the same
    // as in the cloud's video.
    expect(decoded(exportPath!)).toBe(decoded(local.exportPath!));
    // Two videos without a camera would be equal as well, so one point where it belongs is tested
    // for brightness.
    expect(await greyAt(exportPath!, 0.5, 0.78, 0.81), "the camera, white in its place").toBeGreaterThan(200);
    await computer.close();
    expect(computer.leakedSecrets()).toEqual([]);
  },
);

testOn.concurrent(
  "a refused job is rendered here, a job can be cancelled, and a byte too many is refused",
  async ({ computers: [computer] }) => {
    const { faults, state, trader } = computer.service;
    const clip = await withTrade(computer, { auto_upload: false });
    const { page } = computer;
    await page.click(button(/^Cloud rendering/));
    await page.click({ role: "switch", name: "Cloud Rendering" });
    // The switch is saved at the service and here. Both are awaited, because the next export names
    // no mode and goes by the setting.
    await waitUntil("the account's setting", () => trader.cloud_rendering_enabled);
    await waitUntil(
      "the setting here",
      async () => (await ask(page, "bootstrap")).settings.cloudRenderingEnabled,
    );

    faults.fail("POST /v1/cloud-renders", { status: 503, code: "render_unavailable" });
    // The refusal does not reject the call. It answers with a video that was rendered on this
    // computer.
    const { exportPath } = await ask(page, "renderClip", clip.id, "clean");
    // The first segment starts at 1 s, so half a second into the video shows second 1.5 of the
    // recording. A precision of 0 allows a difference of less than 0.5.
    expect(await sourceSecondAt(exportPath!, 0.5, 0.1, 0.5)).toBeCloseTo(1.5, 0);
    expect(await notices(computer)).toContainEqual({
      level: "warning",
      title: "Rendering on this PC",
      message: expect.stringMatching(/\. Exporting locally instead\.$/),
      clipId: clip.id,
    });

    // Without the hold the job could be finished before Cancel is pressed.
    const release = state.renders.hold();
    const cancelled = exportIn("cloud", computer, clip).catch(() => {});
    await page.waitForText("Queued In Cloud · Priority Queue", SLOW_MS);
    await page.click(button("Cancel"));
    await cancelled;
    await page.waitForText("Cancelled · Priority Queue");
    // Cancelling gives the clip back its earlier export instead of leaving it without one.
    await waitUntil("the earlier video", async () => (await storedClip(page, clip)).status === "ready");
    release();

    // Without a connection nobody knows whether the service has made the job. The export ends all the same, and the
    // service is told later.
    faults.fail("POST /v1/cloud-renders", { drop: true, times: 99 });
    await exportIn("cloud", computer, clip);
    await page.click(button(/^Clip library/));
    // Its button moves with the words before it.
    await page.waitForText("Reconnecting to cloud");
    await page.hover(button("Open the ES1! clip"));
    await page.click(button("Cancel the cloud export"));
    await waitUntil("the earlier video", async () => (await storedClip(page, clip)).status === "ready");
    // The withdrawal is read from the disk, because it has to be kept until the service can be
    // told.
    const requests = readFileSync(join(computer.home, "user-data/account/cloud-render-jobs.json"), "utf8");
    expect(JSON.parse(requests)).toMatchObject([{ withdrawn: true }]);
    faults.heal();

    // With "after" the service has made its answer and keeps it back. That leaves time to read the
    // true size and to replace the file behind the address.
    const { reached, release: answer } = faults.hold("POST /v1/cloud-renders/:jobId/download-url", "after");
    const tooLong = exportIn("cloud", computer, clip).catch((error) => error.message);
    await reached;
    const { size } = state.renders.all.find(({ files }) => files.final)!.files.final!;
    // One byte more than the size that the service names is the smallest excess. It is served 99
    // times, so that a repeated download meets it too.
    const body = "x".repeat(size + 1);
    faults.fail("GET /storage/objects/:token", { status: 200, body, times: 99 });
    answer();
    expect(await tooLong).toContain("Cloud download exceeded its verified size.");
    // The refused download leaves no file behind and the earlier video untouched.
    expect(readdirSync(dirname(exportPath!))).toEqual([basename(exportPath!)]);
    // Nobody asked for this clip to be kept in the cloud.
    expect(state.clips.of(trader)).toEqual([]);
  },
);

testOn.concurrent(
  "a cloud export that ends after a newer local one leaves the newer edit and video in the cloud",
  async ({ computers: [computer] }) => {
    const { faults, state, trader } = computer.service;
    const clip = await withTrade(computer, { media_tracks_enabled: true, auto_upload: true });
    const { page } = computer;
    const release = state.renders.hold();
    const exporting = exportIn("cloud", computer, clip);
    await page.click(button(/^Cloud rendering/));
    await page.waitForText("Queued In Cloud · Priority Queue", SLOW_MS);
    // The computer loses sight of a job that is still queued. The export then ends here, which
    // lets a newer one be made.
    faults.fail("GET /v1/cloud-renders/:jobId", { drop: true, times: 99 });
    await exporting;
    const newer = await cutToSecond(page, clip, 3);
    const { exportPath } = await exportIn("local", computer, clip);
    await untilState(computer, clip.id, "synced");
    faults.heal();
    // Set after the faults are healed and before the renderer goes on, so that the download cannot
    // slip through between the two.
    const download = faults.hold("POST /v1/cloud-renders/:jobId/download-url");
    release();

    // The service has saved the older edit by now, which the clip must not take for one of another computer.
    await download.reached;
    const opened = () => ask(page, "ensureCloudClipSource", clip.id);
    // Opening the clip compares it with the cloud, where the older edit lies now. The newer one
    // from here has to win.
    expect(await opened()).toMatchObject({ status: "ready", userEdit: { segments: newer } });
    // One failed look at the project must not let the older edit through.
    faults.fail("GET /v1/clips/:clipId/project", { drop: true });
    download.release();
    await page.waitForText("Earlier cloud export downloaded", SLOW_MS);
    const inCloud = () => state.clips.find(trader, clip.id)!;
    // The service has saved the older edit over the synced one, and revision 3 is the newer edit
    // saved on top of that.
    await waitUntil("the newer edit", () => inCloud().project!.revision === 3, SLOW_MS);
    expect(inCloud().project).toMatchObject({ recipe: { clip: { userEdit: { segments: newer } } } });
    // The older video arrives last but must not replace the newer export in the cloud.
    expect(readFileSync(inCloud().objects.export!.path)).toEqual(readFileSync(exportPath!));

    // Nor once that export was cancelled, but too late.
    const finish = state.renders.hold();
    const another = faults.hold("POST /v1/cloud-renders/:jobId/download-url");
    const cancelled = exportIn("cloud", computer, clip).catch(() => {});
    // The first job has finished, so a queued one at the head of the list is the second.
    await waitUntil("the second export", () => state.renders.all[0]!.status === "queued", SLOW_MS);
    const newest = await cutToSecond(page, clip, 5);
    expect(await ask(page, "saveClipCloudEdits", clip.id)).toMatchObject({ state: "synced" });
    finish();
    await another.reached;
    // The service has already finished the video and only its download is held, so there is
    // nothing left to cancel there.
    await ask(page, "cancelCloudRender", clip.id);
    another.release();
    await cancelled;
    const titles = async () => (await notices(computer)).map(({ title }) => title);
    await waitUntil("the notice", async () =>
      (await titles()).includes("The cloud export had already finished"),
    );
    expect(await opened()).toMatchObject({ userEdit: { segments: newest } });
    const savedInCloud = () => (inCloud().project!.recipe as { clip: ClipRecord }).clip.userEdit!;
    // Compared with a function that answers false instead of throwing, so that the wait can go on
    // until the edit has arrived.
    await waitUntil("the newest edit", () => isDeepStrictEqual(savedInCloud().segments, newest), SLOW_MS);
  },
);

testOn.concurrent(
  "a layout that was chosen for one cloud export does not become the clip's own in the cloud",
  async ({ computers: [computer] }) => {
    const { state, trader } = computer.service;
    const clip = await withTrade(computer, { media_tracks_enabled: true, auto_upload: true });
    const layout = "builtin-mobile-vertical";
    const { exportPath } = await ask(computer.page, "renderClipWithLayout", clip.id, layout, {
      exportMode: "cloud",
    });
    expect(state.renders.all).toHaveLength(1);
    await untilState(computer, clip.id, "synced");
    const { objects, project } = state.clips.find(trader, clip.id)!;
    // The video in the cloud is the one with the chosen layout. The project beside it must still
    // have the clip's own edit and no layout.
    expect(readFileSync(objects.export!.path)).toEqual(readFileSync(exportPath!));
    expect(project!.recipe).toMatchObject({ clip: { userEdit: TINY } });
    expect(project!.recipe).not.toHaveProperty("layout");
  },
);

testOn.concurrent(
  "an edit is saved to the cloud while the cloud export of an older one still downloads, and stays there",
  async ({ computers: [computer] }) => {
    const { faults, state, trader } = computer.service;
    const clip = await withTrade(computer, { media_tracks_enabled: true, auto_upload: true });
    const { page } = computer;
    await exportIn("local", computer, clip);
    // The first sync stores revision 1, on which the numbers below build.
    await untilState(computer, clip.id, "synced");
    const download = faults.hold("POST /v1/cloud-renders/:jobId/download-url");
    await cutToSecond(page, clip, 3);
    const exporting = exportIn("cloud", computer, clip);
    await download.reached;
    await cutToSecond(page, clip, 6);
    // Revision 2 came with the cloud export of the cut at 3 s, so saving the cut at 6 s makes 3,
    // although that export is still downloading.
    expect(await ask(page, "saveClipCloudEdits", clip.id)).toMatchObject({ state: "synced", revision: 3 });

    download.release();
    await exporting;
    await untilState(computer, clip.id, "synced");
    // The end of the older export must not bring its own cut back.
    expect(state.clips.find(trader, clip.id)!.project).toMatchObject({
      recipe: { clip: { userEdit: { segments: [{ start: 6 }] } } },
    });
  },
);

testOn.concurrent(
  "a second computer lists, downloads, edits, saves and exports the clip, and loses it at sign-out",
  async ({ computers: [first, second] }) => {
    const { state, trader } = first.service;
    const clip = await withTrade(first, { media_tracks_enabled: true });
    await first.send({
      type: "account.cloud.upload",
      clip_id: clip.id,
      source: "raw",
      include_media_tracks: true,
    });
    await untilState(first, clip.id, "synced");
    await openInEditor(first.page, clip);

    const save = async ({ page }: OnlineComputer) => {
      await page.click(button(/^Synced/));
      await page.click(button("Save edited changes"));
    };
    const savedInCloud = () => state.clips.find(trader, clip.id)!.project!;
    const startInCloud = () =>
      (savedInCloud().recipe as { clip: ClipRecord }).clip.userEdit!.segments[0]!.start;

    // An edit that was made here waits until it is saved, and keeps that of another computer away.
    await cutToSecond(first.page, clip, 3);
    await signIn(second);
    await giveConsent(second, { media_tracks_enabled: true });
    await second.page.click(button(/^Clip library/));
    await second.page.waitForText("Available in cloud");
    await openInEditor(second.page, clip);
    // A visible picture proves that the recordings were downloaded, and not only the entry in the
    // list.
    await pictureAt(second.page, 1);
    await cutToSecond(second.page, clip, 6);
    await save(second);
    // The upload made revision 1 and this save makes 2, while the first computer still holds an
    // unsaved edit on top of 1.
    await waitUntil("the second computer's edit", () => savedInCloud().revision === 2);

    // The first computer knows revision 1 but the cloud has 2, so its save is stopped with a
    // question and changes nothing there.
    await save(first);
    await first.page.waitForText("Newer cloud version");
    expect(savedInCloud()).toMatchObject({
      revision: 2,
      recipe: { clip: { userEdit: { segments: [{ start: 6 }] } } },
    });
    await first.page.click(button("Replace cloud version"));
    await waitUntil("the first computer's edit", () => savedInCloud().revision === 3);

    // The second computer exports what was saved last, from the cloud's recordings.
    const exported = await exportIn("local", second, clip);
    // The cut runs from 3 s to 4 s, so half a second into the video is second 3.5. The second
    // computer's own cut at 6 s would show 6.5.
    expect(await sourceSecondAt(exported.exportPath!, 0.5, 0.1, 0.5)).toBeCloseTo(3.5, 0);
    // The clip had a still of the whole recording. The new one shows the only second that is left.
    expect(await sourceSecondAt(exported.thumbnailPath!, 0, 0.1, 0.5)).toBeCloseTo(3.5, 0);
    expect(state.renders.all[0]!.sessions.size).toBe(0);
    expect(startInCloud()).toBe(3);
    // The mode was given for one export and must not become the setting for later ones.
    expect((await ask(second.page, "bootstrap")).settings.exportSettings?.exportMode).toBeUndefined();

    // The newer version can be looked at, and gives way again to the edit that it took the place of.
    const heldBySecond = (start: number) =>
      waitUntil("the second computer's edit", async () => {
        const held = await storedClip(second.page, clip);
        return held.userEdit!.segments[0]!.start === start && held;
      });
    // Both computers now have an edit of their own. The first saves 4, so the second meets a
    // conflict when it saves 5.
    await cutToSecond(second.page, clip, 5);
    await cutToSecond(first.page, clip, 4);
    await save(first);
    await waitUntil("the first computer's next edit", () => startInCloud() === 4);
    await save(second);
    await second.page.click(button("Open cloud version"));
    await heldBySecond(4);
    await second.page.locate(button("Synced"));
    // Undo brings back the cut at 5 s, which opening the cloud version had replaced by the one at
    // 4 s.
    await second.page.click(button("Undo"));
    // The path of the downloaded recording is kept now, because the clip is no longer listed after
    // the sign-out.
    const { rawPath } = await heldBySecond(5);
    await second.page.click(button(/^Synced/));
    await second.page.click(button("Save edited changes"));
    await waitUntil("the edit that was brought back", () => startInCloud() === 5);

    const plays = () =>
      second.page.evaluate(
        (path: string) =>
          new Promise((resolve) => {
            const video = document.createElement("video");
            video.onloadedmetadata = () => resolve(true);
            video.onerror = () => resolve(false);
            // The random number makes each address new, so that an answer from the browser's cache
            // cannot pass for one of the application.
            video.src = `velmora-media://clip/?path=${encodeURIComponent(path)}&${Math.random()}`;
          }),
        rawPath!,
      );
    // Shown to play before the sign-out, so that the failure afterwards is known to come from it.
    expect(await plays()).toBe(true);
    await second.send({ type: "account.logout" });
    await waitUntil("the clip to be gone", async () => !(await second.page.text()).includes("exports as"));
    expect((await ask(second.page, "bootstrap")).clips).toEqual([]);
    expect(await plays()).toBe(false);
    // The page has a second way to the same file. The path is encoded within the inner address,
    // and that address again as a whole, so that the outer one is read correctly.
    const address =
      MEDIA_DETOUR + encodeURIComponent(`velmora-media://clip/?path=${encodeURIComponent(rawPath!)}`);
    expect(await second.page.evaluate(async (url: string) => (await fetch(url)).text(), address)).toBe(
      "Not found",
    );
    // Asking for the clip by its id has to fail as well, though the page still knows that id.
    await expect(ask(second.page, "ensureClipPreview", clip.id)).rejects.toThrow(
      "Sign in to the account that owns",
    );
  },
);
