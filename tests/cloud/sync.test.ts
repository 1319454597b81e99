import { existsSync, readFileSync } from "node:fs";
import { expect, vi } from "vitest";
import { sha256Of } from "#core/common/index.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import type { ClipRecord } from "#model/clip.ts";
import { segment } from "#page/editor/testing/plannedClip.ts";
import { startService } from "#simulators/service/index.ts";
import { planBadNetwork } from "#simulators/service/library/badNetwork.ts";
import { ask } from "../driver/bridge.ts";
import { editableClip, ffmpeg, streamsOf, writeLibrary } from "../driver/clips.ts";
import {
  clipOfSize,
  cloudViews,
  endTrade,
  filmTrade,
  giveConsent,
  journalOf,
  MIB,
  STORAGE,
  steerCloudCopy,
  tradingDesk,
  untilState,
} from "../driver/cloud.ts";
import { skipGuides } from "../driver/guides.ts";
import { waitUntil } from "../driver/index.ts";
import { OnlineComputer } from "../driver/onlineComputer.ts";
import { testWithKeychain } from "../driver/secretStore.ts";

vi.setConfig({ maxConcurrency: 3 });

const testOn = testWithKeychain.extend<{ computer: OnlineComputer }>({
  computer: async ({ keychain }, use) => {
    const service = await startService();
    const computer = new OnlineComputer(service, keychain);
    await use(computer);
    await computer.remove();
    await service.stop();
  },
});

const sha256 = (path: string | undefined) => sha256Of(readFileSync(path!));
const inCloud = ({ service }: OnlineComputer, id: string) => service.state.clips.find(service.trader, id);
const button = (name: string | RegExp) => ({ role: "button", name });

async function openWith(computer: OnlineComputer, clips: ClipRecord[], environment?: Record<string, string>) {
  writeLibrary(computer.home, clips);
  await computer.open(environment);
  await skipGuides(computer.page, computer.service.trader);
  await computer.signIn(computer.service.trader);
}

/** Starts the upload of a clip of 20 MiB, and stalls it when storage has the first 8. */
async function stalledUpload(computer: OnlineComputer) {
  const clip = clipOfSize(computer.home, 20 * MIB);
  await openWith(computer, [clip]);
  await giveConsent(computer);
  const { reached, release } = computer.service.faults.hold(STORAGE, "before", { skip: 2 });
  await computer.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await reached;
  return { clip, release };
}

function expectStoppedAt8Mib({ service: { faults, state } }: OnlineComputer, requests = 3) {
  expect(faults.requests(STORAGE)).toHaveLength(requests);
  expect([...state.storage.sessions.values()].map(({ held }) => held)).toEqual([8 * MIB]);
}

// Runs alone: on a busy computer the camera may not open within 20 s, and is then given up.
testOn(
  "consent, a trade, synced without its camera, posted, taken down, and deleted",
  async ({ computer }) => {
    const { home, service } = computer;
    await openWith(computer, [], tradingDesk(computer));
    const { page } = computer;
    await page.click(button("Settings"));
    await page.click({ role: "tab", name: "Account" });
    await page.click(button("Turn on cloud sync"));
    await page.waitForText("What is never sent");
    await page.click({ ...button("Turn on cloud sync"), nth: 1 });
    await page.waitForText("On — 0 synced");

    // Only what closes after the consent is uploaded unasked, and an exit may be dated a moment too early.
    await filmTrade(computer);
    const clip = await endTrade(computer);
    const { id, webcamPath } = clip;
    await page.waitForText("On — 1 synced", 60_000);
    const stored = inCloud(computer, id)!;
    expect(streamsOf(webcamPath!)).toContain("audio");
    expect(Object.keys(stored.objects)).toEqual(["source", "thumbnail", "editable_source"]);
    for (const { path } of Object.values(stored.objects)) expect(streamsOf(path)).toEqual(["video"]);

    await page.click(button("Profile"));
    await page.click(button("Post"));
    await page.click(button("Post raw footage"));
    await page.waitFor("the post's picture", 'document.querySelector(".posted-clip img")?.naturalWidth');
    const { public_url } = await untilState(computer, id, "synced");
    const published = await (await fetch(public_url!)).text();
    const video = /<video src="([^"]+)"/.exec(published)![1]!;
    expect(published).toContain("Entered the trade");
    expect(
      Buffer.from(await (await fetch(video)).arrayBuffer()).equals(readFileSync(stored.objects.source!.path)),
    ).toBe(true);
    expect(await (await fetch(`${service.state.origins.site}/u/trader`)).text()).toContain(stored.cloud_id);

    await page.hover(button(/^More for/));
    await page.click(button(/^More for/));
    await page.click({ role: "menuitem", name: "Delete from profile" });
    await page.click(button("Delete from profile"));
    await page.locate(button("Post"));
    expect([(await fetch(public_url!)).status, (await fetch(video)).status]).toEqual([404, 404]);

    await steerCloudCopy(computer, clip, "Delete cloud copy");
    await page.click(button("Delete cloud copy"));
    await page.waitForText("On this computer");
    await waitUntil("the deletion", () => !inCloud(computer, id));
    expect(await untilState(computer, id, "local_only")).toMatchObject({ posted: false });
    await page.click(button("Profile"));
    await page.waitForText("No synced clips are waiting.");
    expect([inCloud(computer, id), existsSync(stored.objects.source!.path)]).toEqual([undefined, false]);
    expect(clip.segments.every(({ path }) => existsSync(path))).toBe(true);
    expect(JSON.stringify(service.faults.requests())).not.toMatch(
      new RegExp(`${home}|\\.(mp4|m4s|webm|jpg)"`),
    );
  },
);

testOn("a trade that quitting finishes is uploaded, also without automatic exports", async ({ computer }) => {
  await openWith(computer, [], tradingDesk(computer));
  await giveConsent(computer, { auto_upload: true });
  await filmTrade(computer);
  await computer.close();
  await computer.open(tradingDesk(computer));
  const recorded = async () =>
    (await ask(computer.page, "bootstrap")).clips.find(({ segments }) => segments.length > 0);
  const { id } = await waitUntil("the clip", recorded, 60_000);
  await untilState(computer, id, "synced");
});

/** Nearly every clip fails once and rests for 30 s or more, each in its turn: these waits end only with the test. */
const PATIENCE_MS = 290_000;

testOn.concurrent(
  "through a bad network and kills, each of 50 clips arrives once, byte for byte",
  async ({ computer }) => {
    const { service } = computer;
    const random = seededRandom(Number(process.env.SEED ?? 1));
    const clips = Array.from({ length: 50 }, () =>
      clipOfSize(computer.home, 1 + Math.floor(random() * 600_000)),
    );
    service.state.storage.chunkSizeHint = 262_144;
    await openWith(computer, clips);
    await giveConsent(computer, { upload_existing: true });
    planBadNetwork(service, random, { count: 70, requests: 700 });
    const unfinished = () => Object.values(journalOf(computer)).filter((entry) => !entry.metadata_uploaded);
    for (const left of [42, 28]) {
      await waitUntil("more clips", () => unfinished().length <= left, PATIENCE_MS);
      await computer.close("kill");
      await computer.open();
    }
    // As a trader who will not wait for the next attempt.
    const pressUpload = async () => {
      if (unfinished().some(({ state }) => state !== "error" && state !== "synced")) return false;
      for (const { clip_id } of unfinished())
        await computer.send({ type: "account.cloud.upload", clip_id: `${clip_id}` });
      return unfinished().length === 0;
    };
    await waitUntil("every clip", pressUpload, PATIENCE_MS);
    await computer.close();

    expect(service.state.clips.all.size).toBe(50);
    const journal = journalOf(computer);
    for (const { id, rawPath, thumbnailPath } of clips) {
      const { objects, project, metadata } = inCloud(computer, id)!;
      const arrived = [objects.source, objects.editable_source, objects.thumbnail].map((file) =>
        sha256(file?.path),
      );
      expect(arrived).toEqual([rawPath, rawPath, thumbnailPath].map(sha256));
      expect([project?.revision, metadata !== undefined]).toEqual([1, true]);
      expect(journal[id]).toMatchObject({
        state: "synced",
        source_checksum: arrived[0],
        project_revision: 1,
        upload: null,
      });
    }
  },
);

testOn.concurrent(
  "an export stays local until its clip is chosen; then exports and corrections follow it",
  async ({ computer }) => {
    const clip = editableClip(computer.home, "ES1!", 2, [segment(0, 2)], {
      recordedSize: { width: 160, height: 90 },
    });
    const { id, autoEdit } = clip;
    ffmpeg("-f", "lavfi", "-i", "testsrc=s=160x90:r=30:d=2", "-pix_fmt", "yuv420p", clip.rawPath!);
    await openWith(computer, [clip]);
    await giveConsent(computer);
    const exportUpTo = async (end: number) => {
      const edit = {
        ...autoEdit!,
        estimatedDurationSeconds: end,
        segments: [segment(0, end)],
        overlays: [],
        aspect: "original" as const,
      };
      await ask(computer.page, "saveClipEdit", id, { ...edit, updatedAt: new Date().toISOString() });
      return ask(computer.page, "renderClip", id, "clean", { exportMode: "local" });
    };
    await exportUpTo(2);
    expect(await cloudViews(computer)).toEqual([]);
    const { page } = computer;
    await page.click(button("Profile"));
    const { release } = computer.service.faults.hold(STORAGE);
    await page.click(button("Upload your newest clip"));
    await page.click(button("Upload"));
    await page.waitForText("0 synced · 1 pending");
    release();
    expect((await untilState(computer, id, "synced")).unedited).toBeUndefined();

    const { exportPath } = await exportUpTo(1);
    await waitUntil("the new project", () => inCloud(computer, id)?.project?.revision === 2);
    await untilState(computer, id, "synced");
    expect(inCloud(computer, id)?.objects.export?.checksum_sha256).toBe(sha256(exportPath));
    expect(inCloud(computer, id)?.project?.recipe).toMatchObject({
      clip: { userEdit: { segments: [{ end: 1 }] } },
    });

    await page.click(button("Profile"));
    await page.locate(button("Post"));
    await computer.send({ type: "account.cloud.disable" });
    await exportUpTo(1.5);
    await giveConsent(computer);
    await untilState(computer, id, "synced");
    await page.waitForText("No synced clips are waiting.");

    expect((await ask(computer.page, "setClipSymbol", id, "MNQ1!")).cloud).toBe("updated");
    expect(inCloud(computer, id)?.facts.symbol).toBe("MNQ1!");
    await waitUntil("the new metadata", () =>
      JSON.stringify(inCloud(computer, id)?.metadata).includes("MNQ"),
    );

    await ask(computer.page, "deleteClip", id);
    expect(inCloud(computer, id)).toBeDefined();
  },
);

testOn.concurrent(
  "killed after 8 MiB of 20, the upload goes on at that byte of the same session",
  async ({ computer }) => {
    const { faults, state } = computer.service;
    const { clip } = await stalledUpload(computer);
    await computer.close("kill");
    // A browser that is just ending may still take files away.
    expect(await waitUntil("the files to be read", () => computer.leakedSecrets())).toEqual([]);
    const [session] = state.storage.sessions.keys();
    const before = faults.requests(STORAGE).length;

    await computer.open();
    await untilState(computer, clip.id, "synced");
    const resumed = faults
      .requests(STORAGE)
      .slice(before)
      .filter(({ url }) => url.endsWith(session!));
    expect(resumed.map(({ headers }) => headers["content-range"])).toEqual([
      "bytes */20971520",
      "bytes 8388608-16777215/20971520",
      "bytes 16777216-20971519/20971520",
    ]);
    const [finalised] = faults.requests("POST /v1/clips/:clipId/uploads/:uploadId/finalize");
    expect(finalised).toMatchObject({ status: 200, body: { checksum_sha256: sha256(clip.rawPath) } });
    expect(sha256(inCloud(computer, clip.id)?.objects.source?.path)).toBe(sha256(clip.rawPath));
  },
);

testOn.concurrent(
  "after consent is withdrawn in mid-transfer no further byte is sent, also after a restart",
  async ({ computer }) => {
    const { clip, release } = await stalledUpload(computer);
    await computer.send({ type: "account.cloud.disable" });
    expect(await untilState(computer, clip.id, "blocked")).toMatchObject({
      blocked_reason: "consent_required",
      percent: 40,
    });
    release();
    await computer.close();
    await computer.open();
    await computer.send({ type: "account.cloud.retry", clip_id: clip.id });
    await untilState(computer, clip.id, "blocked");
    await computer.close();
    expectStoppedAt8Mib(computer);
  },
);

testOn.concurrent(
  "after a sign-out the upload waits for its own account; the next neither sees nor sends it",
  async ({ computer }) => {
    const { state, staff, trader } = computer.service;
    const { clip, release } = await stalledUpload(computer);
    await computer.send({ type: "account.logout" });
    await waitUntil("the upload to stop", () => journalOf(computer)[clip.id]?.state === "blocked");
    release();
    await computer.close();
    await computer.open();
    await computer.signIn(staff);
    expect(await giveConsent(computer)).toMatchObject({
      account: { cloud: { sync_enabled: true, sync_summary: { total: 0 } } },
    });
    await computer.send({ type: "account.cloud.retry", clip_id: clip.id });
    expect(await cloudViews(computer)).toEqual([]);
    await computer.send({ type: "account.logout" });
    expectStoppedAt8Mib(computer);

    await computer.signIn(trader);
    await giveConsent(computer);
    await untilState(computer, clip.id, "synced");
    expect([sha256(inCloud(computer, clip.id)?.objects.source?.path), state.clips.of(staff)]).toEqual([
      sha256(clip.rawPath),
      [],
    ]);
  },
);

testOn.concurrent(
  "the library resumes and cancels an upload, and deleting the clip ends one",
  async ({ computer }) => {
    const { faults } = computer.service;
    const { clip } = await stalledUpload(computer);
    const { page } = computer;
    await computer.send({ type: "account.cloud.pause", clip_id: clip.id });
    await page.waitForText("Uploads are paused");
    const resumed = faults.hold(STORAGE, "before", { skip: 1 });
    await page.click(button("Resume uploads"));
    await steerCloudCopy(computer, clip, "Resume upload");
    await resumed.reached;
    expectStoppedAt8Mib(computer, 5);
    await steerCloudCopy(computer, clip, "Cancel upload");
    await waitUntil("the cloud to have nothing", () => journalOf(computer)[clip.id]?.cloud_created === false);
    expect(inCloud(computer, clip.id)).toBeUndefined();

    const again = faults.hold(STORAGE, "before", { skip: 1 });
    await computer.send({ type: "account.cloud.upload", clip_id: clip.id, post_when_synced: true });
    await again.reached;
    await ask(page, "deleteClip", clip.id);
    await untilState(computer, clip.id, "local_only");
    expect(inCloud(computer, clip.id)?.objects).toEqual({});
  },
);
