import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { CloudClipView } from "#contract/account/section.ts";
import type { CloudClipProject, CloudClipRecord } from "#contract/service/clips.ts";
import { FULL_DISK, markOfClip, sha256Of, untilAborted } from "#core/common/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import {
  ffmpeg,
  greyAt,
  recordCamera,
  recordFootage,
  testFolder,
  testLayout,
} from "#core/render/testing/testFootage.ts";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import { type Account, type Service, startService } from "#simulators/service/index.ts";
import { planBadNetwork } from "#simulators/service/library/badNetwork.ts";
import type { CloudRenderRecipe } from "../project/recipeSchema.ts";
import { seekCandidates } from "../sources/poster.ts";
import { editFingerprintOf, noteRedesign, receiptAfterSave, receiptsAfterEdit } from "../sources/receipt.ts";
import { CAMERA_NOT_CONSENTED } from "../sources/uploadSource.ts";
import { JournalWriteError } from "./journal.ts";
import type { UploadWish } from "./queueRules.ts";
import { INSTALLATION, SyncRig } from "./testing/syncRig.ts";

const CHUNK = 262_144;
const STORAGE = "PUT /storage/uploads/:token";
const UPLOADS = "POST /v1/clips/:clipId/uploads";
const FINALIZE = "POST /v1/clips/:clipId/uploads/:uploadId/finalize";
const POST = "POST /v1/clips/:clipId/post";
const SAVE = "PUT /v1/clips/:clipId/project";
const METADATA = "PUT /v1/clips/:clipId/metadata";
const DELETE = "DELETE /v1/clips/:clipId";
const TAKE_DOWN = "DELETE /v1/clips/:clipId/post";

let service: Service;
let folder: Awaited<ReturnType<typeof testFolder>>;
let rig: SyncRig;

function signIn(account: Account) {
  account.cloud_sync_enabled = true;
  const { access_token } = service.state.sessions.open(account, INSTALLATION);
  return { origin: service.state.origins.api, accountId: account.id, accessToken: access_token };
}

beforeEach(async () => {
  [service, folder] = await Promise.all([startService(), testFolder()]);
  service.state.storage.chunkSizeHint = CHUNK;
  rig = new SyncRig(folder.path, signIn(service.trader));
});
afterEach(async () => {
  await Promise.all([rig.stop(), service.stop()]);
  await folder.remove();
});

const inCloud = ({ id }: ClipRecord) => service.state.clips.find(service.trader, id);
const view = ({ id }: ClipRecord) => rig.cloud.view(id);
const listed = (clip: ClipRecord) => {
  const { cloud_id, objects, post } = inCloud(clip)!;
  return { id: clip.id, cloud_id, objects, post: post ? { views: 0 } : null } as CloudClipRecord;
};
const count = (route: string) => service.faults.requests(route).length;
const same = (stored: { path: string } | undefined, path: string | undefined) =>
  stored !== undefined && readFileSync(stored.path).equals(readFileSync(path!));

/** Replaces the clip's video in the cloud, as another computer's upload or a cloud render does. */
function replaceVideo(clip: ClipRecord, video: string): void {
  const path = service.state.storage.newPath();
  const bytes = readFileSync(video);
  writeFileSync(path, bytes);
  const stored = { path, size: bytes.length, content_type: "video/mp4", checksum_sha256: sha256Of(bytes) };
  service.state.clips.store(inCloud(clip)!, "export", stored);
}

async function upload(clip: ClipRecord, wish?: UploadWish) {
  await rig.cloud.enqueue(clip.id, wish);
  await rig.cloud.idle();
  return clip;
}

/** Starts an upload, and keeps its second chunk from arriving until released. */
async function halfway(clip: ClipRecord, wish?: UploadWish) {
  const { reached, release } = service.faults.hold(STORAGE, "before", { skip: 2, drop: true });
  await rig.cloud.enqueue(clip.id, wish);
  await reached;
  return release;
}

const edit = (end: number): ClipUserEdit => ({
  sourceDurationSeconds: 60,
  estimatedDurationSeconds: end,
  segments: [{ start: 0, end, speed: 1, kind: "context" }],
  overlays: [],
  updatedAt: "2026-03-02T15:00:00.000Z",
});
const editTo = ({ id }: ClipRecord, end: number) =>
  rig.change(id, {
    userEdit: edit(end),
    ...receiptsAfterEdit(rig.clips.get(id)!, { userEdit: edit(end) }, service.trader.id),
  });
const savedEnd = (clip: ClipRecord) =>
  (inCloud(clip)!.project!.recipe as { clip: ClipRecord }).clip.userEdit?.segments[0]?.end;

/** What another computer saves. */
function editElsewhere(clip: ClipRecord, end: number): ClipRecord {
  const project = inCloud(clip)!.project!;
  project.revision++;
  return Object.assign((project.recipe as { clip: ClipRecord }).clip, { userEdit: edit(end) });
}

/** A clip that another computer has synced, as this one has downloaded and exported it. */
async function downloaded() {
  const { id } = await upload(rig.addClip());
  const cloudSource = {
    accountId: service.trader.id,
    remote: true,
    downloadState: "ready",
    projectRevision: 1,
    sourceSha256: inCloud(rig.clips.get(id)!)!.project!.source.sha256,
  } as const;
  await rig.journal.remove(id);
  const media = { rawPath: rig.file(7, ".mp4"), exportPath: rig.file(500, ".mp4") };
  return { clip: rig.change(id, { ...media, cloudSource }), cloudSource };
}

/** From then on the queue's file cannot be written. One that is being written right now comes first. */
const fillDisk = () =>
  eventually(() => {
    const path = rig.journal.filePath;
    rmSync(path, { force: true });
    mkdirSync(path);
    return path;
  });

describe("an upload", () => {
  test("brings video, poster, project and metadata, and is not made twice", async () => {
    const states: string[] = [];
    rig.cloud.on("clip", ({ state }) => state !== states.at(-1) && states.push(state));
    const clip = await upload(rig.addClip(CHUNK * 2.5), { postWhenSynced: true });
    const { objects, project, metadata, cloud_id } = inCloud(clip)!;
    expect(states.slice(0, 3)).toEqual(["queued", "uploading", "verifying"]);
    expect(view(clip)).toMatchObject({
      state: "synced",
      percent: 100,
      public_url: `https://site.example/c/${cloud_id}`,
    });
    expect([same(objects.source, clip.rawPath), same(objects.thumbnail, clip.thumbnailPath)]).toEqual([
      true,
      true,
    ]);
    expect(project?.source.sha256).toBe(objects.source?.checksum_sha256);
    expect(metadata?.observed).toMatchObject({ symbol: "ES1!" });
    expect(rig.clips.get(clip.id)?.cloudProject).toMatchObject({ revision: 1, localEditsPending: false });

    await upload(clip);
    await rig.restart();
    await rig.later();
    expect([count(UPLOADS), count(SAVE), count(METADATA), count(POST)]).toEqual([3, 1, 1, 1]);
  });

  test("asked for again sends at once what was still owed", async () => {
    service.faults.fail(METADATA, { status: 503 });
    const clip = await upload(rig.addClip());
    await upload(clip);
    expect([view(clip).state, count(METADATA)]).toEqual(["synced", 2]);
  });

  test.each([0, 25])(
    "that is paused goes on in its session after a restart, %i hours ahead",
    async (hours) => {
      service.state.clock.advance(-hours * 3_600_000);
      const clip = rig.addClip(3 * CHUNK);
      const release = await halfway(clip);
      expect(await rig.cloud.pause(clip.id)).toMatchObject({ state: "paused", percent: 33 });
      release();
      await rig.restart();
      await rig.later();
      expect(view(clip).state).toBe("paused");
      await rig.cloud.resume(clip.id);
      await rig.cloud.idle();
      expect([view(clip).attempts, same(inCloud(clip)?.objects.source, clip.rawPath)]).toEqual([0, true]);
      expect(service.state.storage.bytesReceived).toBe(6 * CHUNK + 100);
    },
  );

  test("that is taken out of the queue ends, and the next clip has its turn", async () => {
    const [clip, next] = [rig.addClip(3 * CHUNK), rig.addClip()];
    await halfway(clip);
    await rig.cloud.enqueue(next.id);
    expect(await rig.cloud.removeFromQueue(clip.id)).toMatchObject({ state: "local_only", bytes_sent: 0 });
    await rig.later();
    expect([view(clip).state, view(next).state, inCloud(clip)?.objects]).toEqual([
      "local_only",
      "synced",
      {},
    ]);
  });

  test("that is cancelled can be started again, whatever the service remembers of the first", async () => {
    const clip = rig.addClip(3 * CHUNK);
    for (const symbol of ["ES1!", "NQ1!", "NQ1!"]) {
      await halfway(rig.change(clip.id, { symbol }));
      await rig.cloud.removeFromQueue(clip.id);
      await rig.cloud.deleteCloudCopy(clip.id);
    }
    await rig.journal.remove(clip.id);
    await upload(clip);
    await rig.later();
    expect([view(clip).state, same(inCloud(clip)?.objects.source, clip.rawPath)]).toEqual(["synced", true]);
  });

  test.each<[string, () => Promise<unknown>]>([
    ["given up", () => Promise.all([...rig.clips.keys()].map((id) => rig.cloud.removeFromQueue(id)))],
    [
      "ended with the consent",
      () => {
        rig.consent.blocked = "consent_required";
        return rig.cloud.withdraw();
      },
    ],
  ])(
    "that is %s after its video takes the video along, but not what another computer has brought there",
    async (_, end) => {
      const { clip: theirs } = await downloaded();
      service.faults.fail(SAVE, { status: 503 });
      const own = await upload(rig.addClip());
      expect(inCloud(own)?.objects).toHaveProperty("source");
      const { reached, release } = service.faults.hold(FINALIZE);
      await rig.cloud.enqueue(theirs.id, { source: "export" });
      await reached;
      const ended = end();
      release();
      await ended;
      await rig.later();
      expect([view(own).state, inCloud(own)]).toEqual(["local_only", undefined]);
      expect(inCloud(theirs)?.objects).toHaveProperty("editable_source");
    },
  );

  test("that keeps failing is run six times, ever later, and then only when asked", async () => {
    service.faults.fail(UPLOADS, { status: 409, times: 7 });
    const clip = await upload(rig.addClip());
    expect(view(clip).error?.verdict).toBe("again");
    for (const [run, seconds] of [30, 60, 120, 240, 480].entries()) {
      await rig.later(seconds * 1000 - 1);
      expect(view(clip).attempts).toBe(run + 1);
      await rig.later(1);
    }
    await rig.later();
    expect(view(clip)).toMatchObject({
      state: "error",
      attempts: 6,
      error: { code: "conflict", verdict: "trader" },
    });
    for (const state of ["error", "synced"]) {
      await rig.cloud.retry(clip.id);
      await rig.later();
      expect(view(clip).state).toBe(state);
    }
  });

  test.each(["pause", "quit"])(
    "that was interrupted six times by a %s still has its six tries, and is posted",
    async (how) => {
      const clip = rig.addClip(3 * CHUNK);
      for (let times = 0; times < 6; times++) {
        const release = await halfway(clip, { postWhenSynced: true });
        const stopped = how === "quit" ? rig.stop() : rig.cloud.pause(clip.id);
        release();
        await stopped;
        if (how === "quit") await rig.restart();
      }
      await rig.cloud.pause(clip.id);
      service.faults.fail(FINALIZE, { status: 409, code: "conflict" });
      await rig.cloud.resume(clip.id);
      await rig.cloud.idle();
      await rig.later();
      expect(view(clip)).toMatchObject({ state: "synced", posted: true });
    },
  );

  test("goes on by itself once the service is back, however long that took, and costs no clip a try", async () => {
    const clips = [rig.addClip(), rig.addClip(), rig.addClip()];
    service.faults.restFor(36_000, 503);
    await Promise.all(clips.map(({ id }) => rig.cloud.enqueue(id)));
    await rig.cloud.idle();
    const waits: number[] = [];
    for (let since = 30_000, tries = count("POST /v1/clips"); waits.length < 10; since += 30_000) {
      await rig.later(30_000);
      if (count("POST /v1/clips") === tries) continue;
      tries = count("POST /v1/clips");
      waits.push(since / 30_000);
      since = 0;
    }
    expect([waits[0], Math.max(...waits), ...waits.slice(-2)]).toEqual([1, 10, 10, 10]);
    expect(clips.map((clip) => view(clip))).toMatchObject(
      clips.map(() => ({
        state: "error",
        attempts: 0,
        error: { code: "service_unavailable", verdict: "away" },
      })),
    );
    // "Try again" does not wait.
    service.faults.heal();
    await rig.cloud.retry(clips[2]!.id);
    await rig.cloud.idle();
    expect(view(clips[2]!).state).toBe("synced");
    await rig.later(300_000);
    expect(clips.map((clip) => view(clip).state)).toEqual(["synced", "synced", "synced"]);
  });

  test.each([
    ["the same clip", 0],
    ["another clip", 1],
  ])("that still fails from an outage keeps no later post of %s waiting", async (_, pressed) => {
    const clips = [rig.addClip(), rig.addClip()];
    const drop = { drop: true, times: 3 };
    service.faults.fail("POST /v1/clips", drop);
    await upload(clips[0]!);
    const { reached, release } = service.faults.hold("POST /v1/clips", "before", drop);
    await rig.cloud.retry(clips[0]!.id);
    await reached;
    await rig.cloud.enqueue(clips[pressed]!.id, { postWhenSynced: true });
    release();
    await rig.cloud.idle();
    expect(view(clips[pressed]!)).toMatchObject({ state: "synced", posted: true });
  });

  test("waits for the service with all others, which do not ask it one by one", async () => {
    const clips = Array.from({ length: 100 }, () => rig.addClip());
    service.faults.restFor(3600);
    await Promise.all(clips.map(({ id }) => rig.cloud.enqueue(id)));
    await rig.cloud.idle();
    let changes = 0;
    rig.journal.on("change", () => changes++);
    for (let minute = 0; minute < 10; minute++) await rig.later(60_000);
    expect(changes).toBeLessThan(20);
    expect(new Set(clips.map((clip) => view(clip).state))).toEqual(new Set(["queued", "error"]));
  });

  test("that failed goes on by itself when its wait is over", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    service.faults.fail(UPLOADS, { status: 409 });
    const clip = await upload(rig.addClip());
    rig.now += 30_000;
    await vi.advanceTimersByTimeAsync(30_000);
    await rig.cloud.idle();
    expect(view(clip).state).toBe("synced");
  });

  test("that a full disk has stopped goes on when there is room again", async () => {
    const clip = rig.addClip();
    const path = rig.journal.filePath;
    await rig.journal.load();
    mkdirSync(path);
    await expect(rig.cloud.enqueue(clip.id)).rejects.toThrow(JournalWriteError);
    await rig.cloud.idle();
    expect(view(clip)).toMatchObject({ state: "error", error: { code: "upload_retryable" } });
    rmdirSync(path);
    await rig.cloud.retry(clip.id);
    await rig.cloud.idle();
    expect(view(clip).state).toBe("synced");
  });

  test.each([
    [{ rawPath: "/gone/preview.mp4" }, "upload_retryable", "The upload did not finish."],
    [
      { symbol: "/ES" },
      "upload_invalid",
      expect.stringMatching(/^This clip's ticker reads like a file path/),
    ],
  ])("that fails on this computer does not blame the service: %o", async (fields, code, message) => {
    expect(view(await upload(rig.addClip(1, fields))).error).toMatchObject({ code, message });
  });

  test("that was refused for its clip's ticker goes on once that is changed", async () => {
    const clip = await upload(rig.addClip(1000, { symbol: "/ES" }));
    expect(view(clip).state).toBe("error");
    await rig.cloud.correctSymbol(rig.change(clip.id, { symbol: "ES" }));
    await rig.cloud.idle();
    expect([view(clip).state, inCloud(clip)?.facts.symbol]).toEqual(["synced", "ES"]);
  });

  test("goes without the editable project when one of its recordings is gone", async () => {
    rig.consent.mediaTracks = true;
    const filmed = { exportPath: rig.file(500, ".mp4"), webcamPath: join(folder.path, "deleted.webm") };
    const clip = await upload(rig.addClip(1000, filmed), { source: "export" });
    expect([view(clip).state, inCloud(clip)?.project]).toEqual(["synced", undefined]);
  });

  test("sends nothing to a session outside the object store, and does not try again", async () => {
    const body = {
      upload_id: "u",
      expires_at: "2099-01-01",
      session_uri: `${service.state.origins.site}/theirs`,
    };
    service.faults.fail(UPLOADS, { status: 200, body });
    const clip = await upload(rig.addClip());
    await rig.restart();
    await rig.later();
    expect(view(clip)).toMatchObject({
      attempts: 1,
      error: { message: "The upload destination is invalid." },
    });
    expect(service.faults.requests().filter(({ route }) => route.startsWith("PUT"))).toEqual([]);
  });

  test.each<[string, () => unknown]>([
    ["at the next start", () => rig.restart()],
    ["once the account is unlocked", () => rig.cloud.tryAgain()],
  ])("that was given up is tried once more %s", async (_, goOn) => {
    const clip = rig.addClip();
    service.trader.status = "locked";
    await upload(clip);
    for (const attempts of [1, 2]) {
      for (let hour = 0; hour < 2; hour++) await rig.later();
      expect(view(clip)).toMatchObject({ state: "error", attempts, error: { code: "forbidden" } });
      if (attempts === 2) service.trader.status = "active";
      await goOn();
      await rig.later();
    }
    expect(view(clip).state).toBe("synced");
  });

  test("of an export that was deleted asks for another one, and the clip says so, too", async () => {
    const clip = rig.addClip(1000, { exportPath: rig.file(500, ".mp4"), status: "ready" });
    await rig.cloud.findExport(clip.id);
    rmSync(clip.exportPath!);
    await expect(rig.cloud.findExport(clip.id)).rejects.toThrow(
      "Export this clip before uploading its edit.",
    );
    expect(rig.clips.get(clip.id)).toMatchObject({ exportPath: undefined, status: "raw" });
  });

  test.each(["raw", "export"] as const)(
    "of a %s file on a drive that is away waits for it",
    async (source) => {
      const [drive, away] = [join(folder.path, "drive"), join(folder.path, "away")];
      mkdirSync(away);
      const vault = { directory: drive, adoptedAt: "", fileCount: 1, sourceBytes: 1, cameraCopied: false };
      const media = { rawPath: join(drive, "raw.mp4"), exportPath: join(drive, "exports/out.mp4") };
      mkdirSync(join(away, "exports"));
      writeFileSync(join(away, "raw.mp4"), "recorded");
      writeFileSync(join(away, "exports/out.mp4"), "exported");
      const clip = await upload(rig.addClip(1, { ...media, vault }), { source, postWhenSynced: true });
      for (let hour = 0; hour < 10; hour++) await rig.later();
      const waiting = { state: "error", error: { verdict: "away" }, to_be_posted: true };
      expect(view(clip)).toMatchObject(waiting);
      renameSync(away, drive);
      // It goes again right after the video has arrived.
      service.faults.fail(FINALIZE, { wait: async () => renameSync(drive, away) });
      await rig.later();
      expect(view(clip)).toMatchObject(waiting);
      renameSync(away, drive);
      await rig.later();
      expect(view(clip)).toMatchObject({ state: "synced", posted: true });
      expect(inCloud(clip)?.project).toBeDefined();
    },
  );

  test("that the service cannot verify starts afresh", async () => {
    const spoil = async () =>
      writeFileSync([...service.state.storage.sessions.values()][0]!.path, "other bytes");
    service.faults.fail(FINALIZE, { wait: spoil });
    const clip = await upload(rig.addClip());
    expect(rig.journal.of(clip.id)).toMatchObject({
      error: { code: "upload_not_finalizable" },
      upload: null,
    });
    await rig.cloud.retry(clip.id);
    await rig.cloud.idle();
    expect(same(inCloud(clip)?.objects.source, clip.rawPath)).toBe(true);
  });

  test("of a file that changes on its way is not finalised", async () => {
    const clip = rig.addClip(4 * CHUNK);
    const release = await halfway(clip);
    // The file is written over in place. One that is shorter for a moment could be read then, and would fail with
    // another message.
    writeFileSync(clip.rawPath!, Buffer.alloc(4 * CHUNK), { flag: "r+" });
    release();
    await rig.cloud.idle();
    expect(view(clip).error?.message).toBe("The clip changed during upload. Retry with the finished export.");
    expect(count(FINALIZE)).toBe(0);
  });

  test("survives answers without a version, and a version that is stale", async () => {
    service.faults.fail(FINALIZE, { when: "after", status: 200, body: {}, times: 3 });
    const clip = await upload(rig.addClip());
    await rig.restart();
    expect(view(clip).state).toBe("synced");
    await rig.journal.update(clip.id, { cloud: { cloud_updated_at: "2020-01-01T00:00:00.000Z" } });
    await upload(rig.change(clip.id, { pnl: 250, pnlUnit: "USD" }));
    expect([view(clip).state, inCloud(clip)?.facts.pnl.amount, count(UPLOADS)]).toEqual(["synced", 250, 3]);
  });

  test.each(["raw", "export"] as const)(
    "of the %s file gives way to the export that is to be posted, with the edit that it was made of",
    async (source) => {
      const clip = rig.addClip(3 * CHUNK, { exportPath: rig.file(3 * CHUNK, ".mp4") });
      const release = await halfway(clip, { source });
      const projectSnapshot = rig.change(clip.id, { userEdit: edit(10), exportPath: rig.file(500, ".mp4") });
      editTo(clip, 20);
      await rig.cloud.enqueue(clip.id, { source: "export", projectSnapshot, postWhenSynced: true });
      release();
      await rig.later();
      expect(same(inCloud(clip)?.objects.export, projectSnapshot.exportPath)).toBe(true);
      expect(same(inCloud(clip)?.post?.video, projectSnapshot.exportPath)).toBe(true);
      expect([savedEnd(clip), rig.clips.get(clip.id)?.cloudProject?.localEditsPending]).toEqual([10, true]);
    },
  );

  test("of a long trade's export notes little with each step, and saves all of its project", async () => {
    const pnlTimeline = Array.from({ length: 400 }, (_, n) => ({
      atSeconds: n,
      pnl: n,
      unit: "USD" as const,
    }));
    const clip = rig.addClip(1000, { exportPath: rig.file(3 * CHUNK, ".mp4"), pnlTimeline });
    const release = await halfway(clip, {
      source: "export",
      projectSnapshot: rig.change(clip.id, { userEdit: edit(10) }),
    });
    expect(JSON.stringify(rig.journal.of(clip.id)).length).toBeLessThan(5000);
    release();
    await rig.later();
    expect(inCloud(clip)?.project?.recipe).toMatchObject({ clip: { pnlTimeline, userEdit: edit(10) } });
  });

  test("of footage gives way as soon as the export is made for whose post was asked meanwhile", async () => {
    const clip = rig.addClip(3 * CHUNK);
    const { reached, release } = service.faults.hold(STORAGE, "before", { skip: 2 });
    await rig.cloud.enqueue(clip.id, { source: "raw" });
    await reached;
    await rig.cloud.awaitExport(clip.id, "new", true);
    const exported = rig.change(clip.id, { renderRevision: "new", exportPath: rig.file(500, ".mp4") });
    await rig.cloud.enqueue(clip.id, { source: "export", projectSnapshot: exported, renderRevision: "new" });
    release();
    await rig.later();
    expect(same(inCloud(clip)?.post?.video, exported.exportPath)).toBe(true);
    const sent = service.faults
      .requests(UPLOADS)
      .map(({ body }) => (body as { object_kind: string }).object_kind);
    expect(sent.slice(0, 2)).toEqual(["source", "export"]);
  });

  test("of footage that is interrupted gives way to the export that has finished meanwhile", async () => {
    const clip = rig.addClip(3 * CHUNK);
    const release = await halfway(clip, { source: "raw" });
    const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    await rig.cloud.enqueue(clip.id, { source: "export", projectSnapshot });
    release();
    await rig.restart();
    await rig.later();
    expect(same(inCloud(clip)?.objects.export, projectSnapshot.exportPath)).toBe(true);
  });

  test.each(["raw", "export"] as const)(
    "of an export that is to be posted follows a late poster of the %s video that is on its way",
    async (source) => {
      const exported = source === "export" ? { exportPath: rig.file(500, ".mp4") } : {};
      const clip = await upload(rig.addClip(1000, exported), { source });
      await rig.journal.update(clip.id, { thumbnail_uploaded: false });
      const { reached, release } = service.faults.hold(FINALIZE);
      const later = rig.later();
      await reached;
      const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(600, ".mp4") });
      const chosen = rig.cloud.enqueue(clip.id, { source: "export", projectSnapshot, postWhenSynced: true });
      release();
      await Promise.all([later, chosen]);
      await rig.cloud.idle();
      expect(same(inCloud(clip)?.post?.video, projectSnapshot.exportPath)).toBe(true);
      expect(rig.journal.of(clip.id)).toMatchObject({ state: "synced", thumbnail_uploaded: true });
    },
  );

  test("of a clip that was deleted meanwhile is forgotten", async () => {
    await rig.cloud.enqueue("gone");
    await rig.cloud.idle();
    expect(rig.cloud.views()).toEqual([]);
  });

  test("of a clip whose record is lost waits until the clip is found, and so does the deletion of its cloud copy", async () => {
    const clip = rig.addClip();
    const lose = () => rig.clips.delete(clip.id) && rig.lostIds.add(clip.id);
    const find = async () => {
      rig.clips.set(clip.id, clip);
      rig.lostIds.clear();
      await rig.restart();
      await rig.later();
    };
    lose();
    await rig.cloud.enqueue(clip.id);
    await rig.later();
    expect(view(clip).state).toBe("queued");
    await find();
    expect(view(clip).state).toBe("synced");

    lose();
    await rig.cloud.deleteCloudCopy(clip.id);
    await rig.later();
    expect(inCloud(clip)).toBeDefined();
    await find();
    expect(inCloud(clip)).toBeUndefined();
  });
});

describe("consent", () => {
  test("that is withdrawn stops the transfer and holds the queue; a paused clip stays paused", async () => {
    const clips = [rig.addClip(3 * CHUNK), rig.addClip(), rig.addClip()] as const;
    await halfway(clips[0]);
    for (const { id } of clips) await rig.cloud.enqueue(id);
    await rig.cloud.pause(clips[2].id);
    rig.consent.blocked = "not_signed_in";
    await rig.cloud.refreshGate();
    const requests = service.faults.requests().length;
    await rig.restart();
    await rig.later();
    expect(clips.map((clip) => view(clip).state)).toEqual(["blocked", "blocked", "paused"]);
    expect(service.faults.requests()).toHaveLength(requests);
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    await rig.cloud.idle();
    expect(clips.map((clip) => view(clip).state)).toEqual(["synced", "synced", "paused"]);
  });

  test("that was withdrawn takes along what was asked for under it, though it is given again", async () => {
    const [synced, waiting] = [await upload(rig.addClip()), rig.addClip(3 * CHUNK)];
    service.faults.fail(POST, { status: 503, times: 2 });
    await rig.cloud.enqueue(synced.id, { postWhenSynced: true });
    await rig.later();
    service.faults.fail(POST, { status: 503, times: 2 });
    await rig.cloud.unpost(synced.id);
    await rig.cloud.enqueue(synced.id, { postWhenSynced: true });
    await halfway(waiting, { postWhenSynced: true });
    rig.consent.blocked = "consent_required";
    await rig.cloud.withdraw();
    expect(view(waiting)).toMatchObject({ state: "blocked", blocked_reason: "consent_required" });
    rig.consent.blocked = null;
    await rig.restart();
    await rig.later();
    expect([synced, waiting].map((clip) => [view(clip).state, inCloud(clip)?.post])).toEqual([
      ["synced", undefined],
      ["local_only", undefined],
    ]);
  });

  test("that ends with the sign-in blocks an upload for the sign-in, which then goes on", async () => {
    const clip = rig.addClip(3 * CHUNK);
    await halfway(clip);
    for (const reason of ["consent_required", "not_signed_in"] as const) {
      rig.consent.blocked = reason;
      await rig.cloud.refreshGate();
      expect(view(clip)).toMatchObject({ state: "blocked", blocked_reason: reason });
    }
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    await rig.later();
    expect(view(clip)).toMatchObject({ state: "synced", blocked_reason: null });
  });

  test("that is withdrawn and given again while the service checks a video does not let it go on", async () => {
    const { reached, release } = service.faults.hold(FINALIZE);
    const clip = rig.addClip();
    await rig.cloud.enqueue(clip.id);
    await reached;
    rig.consent.blocked = "consent_required";
    await rig.cloud.withdraw();
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    release();
    await rig.later();
    expect([view(clip).state, inCloud(clip)?.project]).toEqual(["local_only", undefined]);
  });

  test("that is withdrawn while a synced clip's new export is on its way leaves the clip in the library, and the export to the trader", async () => {
    const clip = await upload(rig.addClip(), { source: "raw" });
    const { exportPath } = rig.change(clip.id, { exportPath: rig.file(3 * CHUNK, ".mp4") });
    await halfway(clip, { source: "export" });
    rig.consent.blocked = "consent_required";
    await rig.cloud.withdraw();
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    await rig.later();
    expect([view(clip).state, inCloud(clip)?.objects.export]).toEqual(["paused", undefined]);
    await rig.cloud.resume(clip.id);
    await rig.later();
    expect([view(clip).state, same(inCloud(clip)?.objects.export, exportPath)]).toEqual(["synced", true]);
  });

  test("to the camera that is withdrawn stops it in flight and in the queue", async () => {
    rig.consent.mediaTracks = true;
    const camera = () => ({ webcamPath: rig.file(500, ".webm"), exportPath: rig.file(3 * CHUNK, ".mp4") });
    const [exported, waiting] = [rig.addClip(1000, camera()), rig.addClip(1000, camera())];
    await halfway(exported, { source: "export" });
    await rig.cloud.enqueue(waiting.id);
    rig.consent.mediaTracks = false;
    await rig.cloud.refreshGate();
    await rig.later();
    expect([view(exported).error?.message, inCloud(exported)?.objects]).toEqual([CAMERA_NOT_CONSENTED, {}]);
    expect(Object.keys(inCloud(waiting)!.objects)).toEqual(["source", "editable_source"]);

    rig.consent.mediaTracks = true;
    await rig.cloud.retry(exported.id);
    await rig.cloud.idle();
    expect(same(inCloud(exported)?.objects.editable_camera, exported.webcamPath)).toBe(true);
  });

  test("to the camera that is withdrawn on a full disk costs no more than the upload", async () => {
    rig.consent.mediaTracks = true;
    await halfway(rig.addClip(3 * CHUNK, { webcamPath: rig.file(500, ".webm") }));
    const path = await fillDisk();
    rig.consent.mediaTracks = false;
    // A rejection that nobody handles would end the application.
    await rig.cloud.refreshGate().catch(() => {});
    await rig.cloud.idle();
    rmdirSync(path);
  });

  test.each([
    ["the export", false],
    ["an export that was moved away", true],
  ])("to the chart alone sends the joined screen, and no frame of %s", async (_, isGone) => {
    const [webcamPath, exportPath, thumbnailPath] = ["camera.webm", "out.mp4", "still.jpg"].map((name) =>
      join(folder.path, name),
    ) as [string, string, string];
    await recordCamera(webcamPath, 1);
    await ffmpeg("-i", webcamPath, exportPath, "-frames:v", "1", thumbnailPath);
    const segments = await recordFootage(join(folder.path, "fragments"));
    const markers = [{ id: "m", type: "entry" as const, offsetSeconds: 4, label: "" }];
    const media = { segments, markers, durationSeconds: 8, webcamPath, exportPath, thumbnailPath };
    const added = rig.addClip(1, media);
    if (isGone) {
      rmSync(exportPath);
      await expect(rig.cloud.findExport(added.id)).rejects.toThrow("Export this clip");
      const still = rig.clips.get(added.id)!.thumbnailPath!;
      expect(await greyAt(still, 0), "the library's still").toBeLessThan(150);
    }
    const clip = await upload(rig.clips.get(added.id)!, { includeMediaTracks: true });
    const { objects, project } = inCloud(clip)!;
    expect(Object.keys(objects)).toEqual(["source", "thumbnail", "editable_source"]);
    expect(JSON.stringify(project)).not.toMatch(/"camera"|webcamPath/);
    const [poster, entry] = [await greyAt(objects.thumbnail!.path, 0), await greyAt(objects.source!.path, 4)];
    expect(Math.abs(poster - entry)).toBeLessThan(12);
    const staging = join(folder.path, "temp", "uploads");
    expect([readdirSync(staging), statSync(staging).mode & 0o077]).toEqual([[], 0]);
    expect(seekCandidates({ ...clip, durationSeconds: 40 }, false)).toEqual(["4.000", "0.000"]);
  });

  test("of a clip whose copy lacks room on the disk says so, and waits for it", async () => {
    const { room } = rig;
    const message = "This clip needs 9 MB, beside the room of the session.";
    rig.room = { forCopy: () => Promise.reject(Object.assign(new Error(message), { code: FULL_DISK })) };
    const segments = await recordFootage(join(folder.path, "fragments"));
    const clip = await upload(rig.addClip(1, { segments }));
    for (let hour = 0; hour < 10; hour++) await rig.later();
    expect(view(clip)).toMatchObject({ state: "error", error: { verdict: "away", message } });
    rig.room = room;
    await rig.later();
    expect(view(clip).state).toBe("synced");
  });

  test.each(["lack room on the disk", "lie on a drive that is away"])(
    "of clips that %s holds up no other clip's",
    async (reason) => {
      const { room } = rig;
      const noRoom = Object.assign(new Error("This clip needs 9 MB."), { code: FULL_DISK });
      rig.room = { forCopy: () => Promise.reject(noRoom) };
      const directory = join(folder.path, "drive");
      const vault = { directory, adoptedAt: "", fileCount: 1, sourceBytes: 1, cameraCopied: false };
      const isAway = reason.includes("drive");
      const segments = isAway ? [] : await recordFootage(join(folder.path, "fragments"));
      const media = isAway ? { vault, rawPath: join(directory, "raw.mp4") } : { segments };
      for (let clip = 0; clip < 4; clip++) await upload(rig.addClip(1, media));
      rig.room = room;
      const other = rig.addClip();
      // As for an automatic upload, which hurries nothing.
      await rig.journal.update(other.id, { state: "queued", queued_at: new Date().toISOString() });
      await rig.cloud.idle();
      expect(view(other).state).toBe("synced");
    },
  );

  test.each(["raw", "export"] as const)(
    "of a %s file that waits for other work's room can be stopped",
    async (source) => {
      const waiting = new Promise<void>((begun) => {
        rig.room = {
          forCopy: (_clip, _path, signal) => {
            begun();
            return untilAborted(() => new Promise(() => {}), signal);
          },
        };
      });
      const segments = await recordFootage(join(folder.path, "fragments"));
      const clip = rig.addClip(1, { segments, exportPath: rig.file(500, ".mp4") });
      await rig.cloud.enqueue(clip.id, { source });
      await waiting;
      await rig.cloud.pause(clip.id);
      await rig.cloud.idle();
      expect(view(clip).state).toBe("paused");
    },
  );

  test("never covers a staging folder that leads elsewhere", async () => {
    const theirs = join(folder.path, "theirs");
    mkdirSync(theirs);
    symlinkSync(theirs, join(folder.path, "temp"));
    const clip = await upload(
      rig.addClip(1, { segments: await recordFootage(join(folder.path, "fragments")) }),
    );
    expect([view(clip).state, readdirSync(theirs)]).toEqual(["error", []]);
  });
});

describe("a project", () => {
  test("that is too large is left out, and its clip is synced", async () => {
    const clip = rig.addClip(1, { exportPath: rig.file(500, ".mp4") });
    truncateSync(clip.rawPath!, 2 ** 31 + 1);
    await upload(clip, { source: "export" });
    await rig.later();
    expect(view(clip)).toMatchObject({ state: "synced", attempts: 0 });
    expect([inCloud(clip)?.project, rig.cloud.savedProjectBaseline(clip)]).toEqual([undefined, undefined]);
  });

  test("whose camera is not in the clip's folder yet follows once it is", async () => {
    rig.consent.mediaTracks = true;
    const webcamPath = rig.file(500, ".webm");
    const path = rig.file(500, ".m4s");
    const segment = { path, initializationPath: path, startedAt: 0, endedAt: 60, durationSeconds: 60 };
    const recorded = { webcamPath, segments: [segment], exportPath: path };
    const clip = await upload(rig.addClip(1000, recorded), { source: "export" });
    expect([view(clip).state, inCloud(clip)?.project]).toEqual(["synced", undefined]);

    const adoptedAt = "2026-03-02T15:00:00.000Z";
    const copied = { fileCount: 2, sourceBytes: 1000, cameraCopied: true };
    const vault = { directory: dirname(webcamPath), adoptedAt, ...copied };
    rig.change(clip.id, { vault, segments: [] });
    await rig.later();
    expect([view(clip).state, inCloud(clip)?.project?.revision]).toEqual(["synced", 1]);
  });

  test("is saved anew once its layout was changed, and not again", async () => {
    const withNumber = testLayout("square", [
      { kind: "text", rect: { x: 0, y: 0, width: 1, height: 1 }, text: "Account 123" },
    ]);
    rig.layout = withNumber;
    const clip = await upload(rig.addClip(1000, { layoutId: "layout" }));
    const shown = () => (inCloud(clip)!.project!.recipe as CloudRenderRecipe).layout?.elements.length;
    expect(shown()).toBe(1);
    rig.layout = { ...withNumber, elements: [] };
    const library = {
      store: { listClips: (isWanted = (_: ClipRecord) => true) => [...rig.clips.values()].filter(isWanted) },
      clips: {
        apply: async (id: string, change: (latest: ClipRecord) => Partial<ClipRecord> | undefined) =>
          rig.change(id, change(rig.clips.get(id)!)),
      },
    };
    await noteRedesign(library, "layout", service.trader.id);
    for (let hour = 0; hour < 3; hour++) await rig.later();
    expect([shown(), count(SAVE), count(UPLOADS)]).toEqual([0, 2, 3]);
  });

  test("waits out conflicts, and never sends its recordings twice", async () => {
    service.faults.fail(SAVE, { status: 409, times: 20 });
    const clip = await upload(rig.addClip());
    expect([view(clip).state, count(SAVE)]).toEqual(["error", 15]);
    await rig.later();
    expect([view(clip).state, count(UPLOADS)]).toEqual(["synced", 3]);
  });

  test("takes edits when they are saved, and another device's version only by choice", async () => {
    const clip = await upload(rig.addClip());
    editTo(clip, 10);
    await rig.later();
    expect(savedEnd(clip)).toBeUndefined();
    const save = (options: object) => rig.cloud.saveProjectEdits(clip.id, options);
    await expect(save({})).rejects.toThrow("Open the last saved cloud version");
    expect((await save({ expectedRevision: 1 })).revision).toBe(2);
    expect((await save({ expectedRevision: 1 })).revision).toBe(2);

    editTo(clip, 20);
    const elsewhere = inCloud(clip)!.project!;
    elsewhere.revision = 3;
    (elsewhere.recipe as { clip: ClipRecord }).clip.userEdit = edit(15);
    await expect(save({ expectedRevision: 2 })).rejects.toMatchObject({ latestRevision: 3 });
    service.faults.fail(SAVE, { wait: async () => inCloud(clip)!.project!.revision++ });
    await expect(save({ replaceLatest: true })).rejects.toMatchObject({
      message: expect.stringContaining("changed while saving"),
      latestRevision: 4,
    });
    expect((await save({ replaceLatest: true })).revision).toBe(5);
    expect([savedEnd(clip), count(UPLOADS)]).toEqual([20, 3]);

    rig.change(clip.id, { userEdit: { ...edit(20), segments: Array(257).fill(edit(20).segments[0]) } });
    await expect(save({ expectedRevision: 5 })).rejects.toThrow("This edit has more than 256 segments");
  });

  test("takes edits over a version that another computer has saved without a change, as its cloud export does", async () => {
    const clip = await upload(rig.addClip(1000, { webcamHasAudio: true, autoEdit: edit(60) }));
    const save = () => rig.cloud.saveProjectEdits(clip.id, { expectedRevision: 1 });
    const elsewhere = inCloud(clip)!.project!;
    elsewhere.revision = 2;
    // This computer did not upload the camera, so the other one saves the edit as one without sound.
    const changed = Object.assign((elsewhere.recipe as { clip: ClipRecord }).clip, { webcamHasAudio: false });
    editTo(clip, 10);
    changed.template = "vertical";
    await expect(save()).rejects.toMatchObject({ latestRevision: 2 });
    changed.template = clip.template;
    expect([(await save()).revision, savedEnd(clip)]).toEqual([3, 10]);
  });

  test("takes edits over the version that this computer's cloud export has saved, and over no other", async () => {
    const clip = await upload(rig.addClip());
    const save = (exporting?: CloudClipProject) =>
      rig.cloud.saveProjectEdits(clip.id, {
        expectedRevision: 1,
        exporting: exporting && [editFingerprintOf(exporting)],
      });
    const first = inCloud(clip)!.project!;
    editTo(clip, 10);
    const { cloudProject } = rig.clips.get(clip.id)!;
    const second = await save();
    // The clip's receipt is taken back: only a cloud export has saved this version.
    rig.change(clip.id, { cloudProject });
    editTo(clip, 20);
    await expect(save(first)).rejects.toMatchObject({ latestRevision: 2 });
    expect([(await save(second)).revision, savedEnd(clip)]).toEqual([3, 20]);
  });

  test("takes edits after the consent was widened to the camera, and says why not after it was narrowed", async () => {
    const filmed = () => rig.addClip(1000, { webcamPath: rig.file(500, ".webm") });
    const without = await upload(filmed());
    rig.consent.mediaTracks = true;
    const withCamera = await upload(filmed());
    const save = (clip: ClipRecord) =>
      rig.cloud.saveProjectEdits(editTo(clip, 10).id, { expectedRevision: 1 });
    await save(without);
    expect([savedEnd(without), inCloud(without)?.project?.camera]).toEqual([10, undefined]);
    rig.consent.mediaTracks = false;
    await expect(save(withCamera)).rejects.toThrow(CAMERA_NOT_CONSENTED);
  });

  test("that was saved while the clip was exported stays, and the export is synced", async () => {
    const clip = await upload(rig.addClip());
    const { userEdit } = editTo(clip, 10);
    editTo(clip, 20);
    await rig.cloud.saveProjectEdits(clip.id, { expectedRevision: 1 });
    const exported = rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    await upload(clip, { source: "export", projectSnapshot: { ...exported, userEdit } });
    expect([view(clip).state, savedEnd(clip)]).toEqual(["synced", 20]);
    expect(rig.clips.get(clip.id)?.cloudProject?.localEditsPending).toBe(false);
  });

  test("that was saved while the clip was rendered in the cloud is saved again over the older one", async () => {
    const clip = await upload(rig.addClip());
    const { userEdit } = editTo(clip, 10);
    const rendered = await rig.cloud.saveProjectEdits(clip.id, { expectedRevision: 1 });
    editTo(clip, 20);
    await rig.cloud.saveProjectEdits(clip.id, {
      expectedRevision: 2,
      exporting: [editFingerprintOf(rendered)],
    });
    const exported = { ...rig.change(clip.id, { exportPath: rig.file(500, ".mp4") }), userEdit };
    const project = { ...rendered, revision: 4 };
    inCloud(clip)!.project = project;
    rig.change(clip.id, receiptAfterSave(rig.clips.get(clip.id)!, exported, project, service.trader.id)!);
    await rig.cloud.adoptRendered(exported, 4);
    await rig.later();
    expect([view(clip).state, savedEnd(clip)]).toEqual(["synced", 20]);
    expect(rig.clips.get(clip.id)?.cloudProject).toMatchObject({ revision: 5, localEditsPending: false });
  });

  test("that another device has saved since stays, and the export is synced and posted all the same", async () => {
    const clip = await upload(rig.addClip());
    editElsewhere(clip, 15);
    editTo(clip, 10);
    const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    await upload(clip, { source: "export", projectSnapshot, postWhenSynced: true });
    await rig.later();
    expect(same(inCloud(clip)?.post?.video, projectSnapshot.exportPath)).toBe(true);
    expect([view(clip).state, savedEnd(clip), count(SAVE)]).toEqual(["synced", 15, 1]);
    expect(rig.clips.get(clip.id)?.cloudProject).toMatchObject({ revision: 1, localEditsPending: true });
  });

  test("that another device has saved since stays, though another account's is as new", async () => {
    const clip = await upload(rig.addClip());
    inCloud(clip)!.project!.revision = 2;
    rig.change(clip.id, {
      userEdit: edit(10),
      cloudProject: { accountId: service.staff.id, revision: 2, localEditsPending: false },
    });
    await rig.later();
    const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    await upload(clip, { source: "export", projectSnapshot });
    expect([view(clip).state, savedEnd(clip), count(SAVE)]).toEqual(["synced", undefined, 1]);
  });

  test("of a clip that came from the cloud undoes no ticker that was corrected elsewhere", async () => {
    const { clip } = await downloaded();
    const { facts } = inCloud(clip)!;
    facts.symbol = "MES1!";
    for (const width of [160, 320]) {
      const exported = { exportPath: rig.file(500, ".mp4"), recordedSize: { width, height: 90 } };
      await upload(rig.change(clip.id, exported), { source: "export" });
      expect([view(clip).state, facts.symbol]).toEqual(["synced", "MES1!"]);
    }
  });

  test("of a clip that came from the cloud comes with a poster of its export, not with the present one", async () => {
    const { clip } = await downloaded();
    const exportPath = join(folder.path, "white.mp4");
    await ffmpeg("-f", "lavfi", "-i", "color=white:s=64x48:d=1", exportPath);
    await upload(rig.change(clip.id, { exportPath }), { source: "export" });
    expect(await greyAt(inCloud(clip)!.objects.thumbnail!.path, 0)).toBeGreaterThan(250);
  });

  test("of a filmed clip whose camera stays here shows its own region on the poster, and not the whole window", async () => {
    const rawPath = join(folder.path, "window.mp4");
    const halfWhite = "color=black:s=64x48:d=1,drawbox=x=32:w=32:h=48:color=white:t=fill";
    await ffmpeg("-f", "lavfi", "-i", halfWhite, rawPath);
    const region = { x: 0.5, y: 0, width: 0.5, height: 1 };
    const clip = rig.addClip(1, { rawPath, region, webcamPath: rig.file(100, ".webm") });
    await upload(clip, { source: "raw", includeMediaTracks: false });
    expect(await greyAt(inCloud(clip)!.objects.thumbnail!.path, 0)).toBeGreaterThan(230);
  });

  test("of a recording has a frame of that for its poster, also after a failure, and not the exported still with the trader", async () => {
    const [rawPath, exportPath] = [join(folder.path, "white.mp4"), rig.file(500, ".mp4")];
    await ffmpeg("-f", "lavfi", "-i", "color=white:s=64x48:d=1", rawPath);
    const filmed = { exportPath, webcamPath: rig.file(100, ".webm"), thumbnailPath: rig.file(100, ".jpg") };
    for (const skip of [9, 1]) {
      const clip = rig.addClip(1, { rawPath, ...filmed });
      service.faults.fail(UPLOADS, { status: 503, skip });
      await upload(clip, { source: "raw", includeMediaTracks: true, postWhenSynced: true });
      await rig.later();
      expect(await greyAt(inCloud(clip)!.post!.poster!.path, 0)).toBeGreaterThan(230);
    }
  });

  test("of a recording has that poster also where the exported still was sent before", async () => {
    const [rawPath, still] = [join(folder.path, "white.mp4"), join(folder.path, "black.jpg")];
    await ffmpeg("-f", "lavfi", "-i", "color=white:s=64x48:d=1", rawPath);
    await ffmpeg("-f", "lavfi", "-i", "color=black:s=64x48:d=1", "-frames:v", "1", still);
    const clip = rig.addClip(1, { rawPath, thumbnailPath: still });
    await upload(clip, { source: "raw", postWhenSynced: true });
    const grey = () => greyAt(inCloud(clip)!.post!.poster!.path, 0);
    expect(await grey()).toBeLessThan(30);
    rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    await rig.stop();
    const stored = JSON.parse(readFileSync(rig.journal.filePath, "utf8"));
    delete stored.clips[clip.id].thumbnail_is_of_video;
    writeFileSync(rig.journal.filePath, JSON.stringify(stored));
    await rig.restart();
    await rig.later();
    expect(await grey()).toBeGreaterThan(230);
  });

  test.each(["before", "after"])(
    "of a recording whose poster may be another's leaves the video and poster of another computer that are listed %s it is looked at",
    async (when) => {
      const rawPath = join(folder.path, "white.mp4");
      await ffmpeg("-f", "lavfi", "-i", "color=white:s=64x48:d=1", rawPath);
      const clip = await upload(rig.addClip(1, { rawPath }), { source: "raw", postWhenSynced: true });
      const { post, objects } = inCloud(clip)!;
      const [video, poster] = [post!.video.path, objects.thumbnail!.path].map((path) => readFileSync(path));
      rig.change(clip.id, { exportPath: rig.file(500, ".mp4"), thumbnailPath: rig.file(200, ".jpg") });
      await rig.stop();
      const stored = JSON.parse(readFileSync(rig.journal.filePath, "utf8"));
      delete stored.clips[clip.id].thumbnail_is_of_video;
      writeFileSync(rig.journal.filePath, JSON.stringify(stored));
      replaceVideo(clip, rig.file(700, ".mp4"));
      if (when === "after") service.faults.fail("GET /v1/clips", { times: 9, status: 500 });
      await rig.restart();
      await rig.later();
      const now = inCloud(clip)!;
      expect(readFileSync(now.post!.video.path).equals(video!)).toBe(true);
      expect(readFileSync(now.objects.thumbnail!.path).equals(poster!)).toBe(true);
    },
  );

  test("of a filmed clip's video without the trader has a frame of that for its poster, also after a failure", async () => {
    const exportPath = join(folder.path, "white.mp4");
    await ffmpeg("-f", "lavfi", "-i", "color=white:s=64x48:d=1", exportPath);
    const segments = await recordFootage(join(folder.path, "fragments"));
    const lastExport = { completedAt: "2026-03-02T15:00:00.000Z", showsTrader: false };
    const { id } = rig.addClip(1, {
      ...{ rawPath: undefined, segments, durationSeconds: 8 },
      ...{ exportPath, webcamPath: rig.file(100, ".webm") },
      lastExport: lastExport as ClipRecord["lastExport"],
    });
    // The recording's still, as it is made anew for a library that has lost its pictures.
    const thumbnailPath = join(folder.path, `clip-${markOfClip(id)}.jpg`);
    writeFileSync(thumbnailPath, "recorded");
    const clip = rig.change(id, { thumbnailPath });
    service.faults.fail(UPLOADS, { status: 503, skip: 1 });
    await upload(clip, { source: "export", includeMediaTracks: false, postWhenSynced: true });
    await rig.later();
    expect(await greyAt(inCloud(clip)!.post!.poster!.path, 0)).toBeGreaterThan(230);
  });

  test("that another computer has replaced keeps nobody from posting the edit that a downloaded clip shows here", async () => {
    const { clip } = await downloaded();
    await upload(clip, { source: "export" });
    editElsewhere(clip, 15);
    const edited = rig.change(clip.id, { userEdit: edit(20), exportPath: rig.file(600, ".mp4") });
    await upload(clip, { source: "export", projectSnapshot: edited, postWhenSynced: true });
    expect(view(clip)).toMatchObject({ state: "synced", posted: true, error: null });
    expect([same(inCloud(clip)?.post?.video, edited.exportPath), savedEnd(clip)]).toEqual([true, 15]);
  });

  test("of a clip that came from the cloud keeps the recordings there, for their owner alone", async () => {
    const { clip: original, cloudSource } = await downloaded();
    const { sourceSha256 } = cloudSource;
    const clip = rig.change(original.id, { userEdit: edit(10) });
    await upload(clip, { source: "raw" });
    expect(view(clip).error?.message).toContain("originals are already in the cloud");
    await upload(clip, { source: "export" });
    expect([savedEnd(clip), inCloud(clip)?.project?.source.sha256]).toEqual([10, sourceSha256]);
    expect(rig.clips.get(clip.id)?.cloudSource?.projectRevision).toBe(2);

    // Behind another device's edit it is refused, until it has been reopened.
    const newer = editElsewhere(clip, 15);
    const { exportPath } = clip;
    const projectSnapshot = rig.change(clip.id, { userEdit: edit(20), exportPath: rig.file(600, ".mp4") });
    await upload(clip, { source: "export", projectSnapshot });
    expect(view(clip).error?.message).toContain("Reopen it before syncing");
    expect(same(inCloud(clip)?.objects.export, exportPath)).toBe(true);
    const { webcamHasAudio } = newer;
    const reopened = { cloudSource: { ...cloudSource, projectRevision: 3 }, webcamHasAudio };
    rig.change(
      clip.id,
      receiptAfterSave(rig.change(clip.id, reopened), newer, inCloud(clip)!.project!, service.trader.id),
    );
    await upload(clip, { source: "export", projectSnapshot: rig.change(clip.id, { userEdit: edit(10) }) });
    expect([view(clip).state, savedEnd(clip)]).toEqual(["synced", 10]);

    service.state.clips.remove(inCloud(clip)!);
    rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    await rig.later(60_000);
    await upload(clip, { source: "export" });
    expect([view(clip).error?.message, inCloud(clip)]).toEqual([
      "The service could not find what Velmora asked for.",
      undefined,
    ]);

    rig.signIn = signIn(service.staff);
    await expect(rig.cloud.saveProjectEdits(clip.id, { replaceLatest: true })).rejects.toThrow(
      "account that owns",
    );
  });
});

describe("a post", () => {
  test("that is refused waits for the button, and holds back nothing else", async () => {
    service.trader.username = null;
    service.faults.fail(METADATA, { status: 503 });
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    // Its layout has a new design.
    rig.change(clip.id, { cloudProject: { ...rig.clips.get(clip.id)!.cloudProject!, isStale: true } });
    await rig.later();
    expect(view(clip)).toMatchObject({ state: "synced", error: { code: "profile_handle_required" } });
    expect([count(POST), inCloud(clip)?.metadata !== undefined]).toEqual([1, true]);
    service.trader.username = "trader";
    // The earlier wish to post does not publish another export.
    await upload(rig.change(clip.id, { exportPath: rig.file(500, ".mp4") }), { source: "export" });
    await rig.later();
    expect([view(clip).state, inCloud(clip)?.post]).toEqual(["synced", undefined]);
    const posted = await rig.cloud.post(clip.id);
    expect(posted.view).toMatchObject({ posted: true, error: null });
    expect(await rig.cloud.unpost(posted.clip.id)).toMatchObject({
      clip_id: clip.id,
      state: "synced",
      posted: false,
    });
    await rig.cloud.post(clip.id);
    service.state.clips.remove(inCloud(clip)!);
    expect(await rig.cloud.unpost(clip.id)).toMatchObject({ posted: false });
  });

  test("of an export whose camera may not go ends with that refusal", async () => {
    const clip = rig.addClip(1000, { webcamPath: rig.file(500, ".webm"), exportPath: rig.file(500, ".mp4") });
    await upload(clip, { source: "export", postWhenSynced: true });
    expect([view(clip).error?.message, inCloud(clip)?.objects]).toEqual([CAMERA_NOT_CONSENTED, {}]);
    rig.consent.mediaTracks = true;
    await rig.cloud.retry(clip.id);
    await rig.cloud.idle();
    expect([view(clip).state, count(POST)]).toEqual(["synced", 0]);
  });

  test("of a filmed clip without face and voice needs no consent to them, and takes neither along", async () => {
    const lastExport = { completedAt: "2026-01-02T10:00:00.000Z", encodeSeconds: 1, showsTrader: false };
    const clip = rig.addClip(1000, {
      webcamPath: rig.file(500, ".webm"),
      exportPath: rig.file(500, ".mp4"),
      lastExport: lastExport as ClipRecord["lastExport"],
    });
    const post = service.faults.hold(POST);
    const uploaded = upload(clip, { source: "export", postWhenSynced: true });
    await post.reached;
    // The account is looked at now and then, also while the service takes its time.
    await rig.cloud.refreshGate();
    post.release();
    await uploaded;
    expect(view(clip).error).toBeNull();
    expect(same(inCloud(clip)?.post?.video, clip.exportPath)).toBe(true);
    expect(inCloud(clip)?.objects).not.toHaveProperty("editable_camera");
  });

  test("keeps what its video was made from when the clip is exported anew", async () => {
    const exported = (completedAt: string) => {
      const exportPath = rig.file(500, ".mp4");
      const madeFrom = { edit: completedAt, look: "", symbol: "" };
      const origin = { completedAt, encodeSeconds: 1, layoutId: null, madeFrom, settings: {} };
      const lastExport = { ...origin, outputPath: exportPath, fileBytes: 500 } as ClipRecord["lastExport"];
      return { origin, media: { exportPath, lastExport } };
    };
    const [posted, later] = [exported("2026-01-02T10:00:00.000Z"), exported("2026-01-03T10:00:00.000Z")];
    const clip = rig.addClip(1000, posted.media);
    const post = service.faults.hold(POST, "after");
    const uploaded = upload(clip, { source: "export", postWhenSynced: true });
    await post.reached;
    const exportedAnew = rig.change(clip.id, later.media);
    post.release();
    await uploaded;
    await upload(exportedAnew, { source: "export" });
    expect(same(inCloud(clip)?.objects.export, later.media.exportPath)).toBe(true);
    expect(view(clip)).toMatchObject({ posted: true, posted_origin: posted.origin });
    expect(view(clip).posted_origin).not.toHaveProperty("outputPath");
  });

  test("that waits ends with the consent to its camera, and says so", async () => {
    rig.consent.mediaTracks = true;
    const media = () => ({ webcamPath: rig.file(500, ".webm"), exportPath: rig.file(500, ".mp4") });
    const [uploaded, exporting] = [rig.addClip(1000, media()), rig.addClip(1000, media())];
    await upload(uploaded, { source: "export" });
    service.faults.fail(POST, { status: 503 });
    await rig.cloud.enqueue(uploaded.id, { postWhenSynced: true });
    await rig.cloud.awaitExport(exporting.id, "new", true);
    rig.consent.mediaTracks = false;
    await rig.cloud.refreshGate();
    const projectSnapshot = rig.change(exporting.id, {
      renderRevision: "new",
      exportPath: rig.file(500, ".mp4"),
    });
    await rig.cloud.enqueue(exporting.id, { source: "raw", projectSnapshot, renderRevision: "new" });
    await rig.later();
    for (const clip of [uploaded, exporting]) {
      expect([view(clip).state, inCloud(clip)?.post]).toEqual(["synced", undefined]);
      expect(view(clip).error?.message).toBe(CAMERA_NOT_CONSENTED);
    }
    await expect(rig.cloud.post(uploaded.id)).rejects.toThrow(CAMERA_NOT_CONSENTED);
  });

  test.each([
    ["is away", 503, 1],
    ["is broken for hours", 500, 8],
  ])("of a synced clip goes at once, and again later when the service %s", async (_, status, hours) => {
    const clip = await upload(rig.addClip());
    service.faults.fail(POST, { status, times: hours });
    expect((await rig.cloud.enqueue(clip.id, { postWhenSynced: true })).error?.verdict).toBe("away");
    // To save an edit takes no post back.
    editTo(clip, 10);
    await rig.cloud.saveProjectEdits(clip.id, { expectedRevision: 1 });
    for (let hour = 0; hour < hours; hour++) await rig.later();
    expect([view(clip).posted, count(POST)]).toEqual([true, hours + 1]);
  });

  test("that the service refuses while another computer changes the clip is made later", async () => {
    const clip = await upload(rig.addClip());
    service.faults.fail(POST, { status: 503, code: "service_unavailable" });
    await rig.cloud.enqueue(clip.id, { postWhenSynced: true });
    service.state.clips.touch(inCloud(clip)!);
    await rig.later();
    expect(view(clip)).toMatchObject({ posted: true, error: null });
  });

  test("of a synced clip's new export can be called off while that is uploaded", async () => {
    const clip = await upload(rig.addClip());
    const { exportPath } = rig.change(clip.id, { exportPath: rig.file(3 * CHUNK, ".mp4") });
    const release = await halfway(clip, { source: "export", postWhenSynced: true });
    expect(view(clip).to_be_posted).toBe(true);
    await rig.cloud.unpost(clip.id);
    release();
    await rig.later();
    expect([same(inCloud(clip)?.objects.export, exportPath), count(POST)]).toEqual([true, 0]);
  });

  test("that waits ends with the copy that is deleted elsewhere, and does not come back with the next", async () => {
    const clip = await upload(rig.addClip());
    service.faults.fail(POST, { status: 503 });
    await rig.cloud.enqueue(clip.id, { postWhenSynced: true });
    service.state.clips.remove(inCloud(clip)!);
    await rig.later();
    expect(view(clip).state).toBe("local_only");
    await upload(clip);
    expect([view(clip).state, inCloud(clip)?.post]).toEqual(["synced", undefined]);
  });

  test("that is answered without content is a post all the same, whose page the next listing tells", async () => {
    const clip = await upload(rig.addClip());
    service.faults.fail(POST, { when: "after", status: 200, body: "" });
    expect((await rig.cloud.post(clip.id)).view).toMatchObject({ posted: true, public_url: null });
    rig.cloud.beforeListing()(listed(clip));
    expect(view(clip).public_url).toContain(inCloud(clip)?.cloud_id);
  });

  test("that a full disk cannot note is public all the same, and so is not once it is taken down", async () => {
    const clip = await upload(rig.addClip());
    const path = await fillDisk();
    expect((await rig.cloud.post(clip.id)).view.posted).toBe(true);
    expect((await rig.cloud.unpost(clip.id)).posted).toBe(false);
    expect(inCloud(clip)?.post).toBeUndefined();
    rmdirSync(path);
  });

  test("of a clip without a cloud copy asks to upload it first, and notes nothing", async () => {
    const clip = rig.addClip();
    await expect(rig.cloud.post(clip.id)).rejects.toMatchObject({ code: "clip_not_exportable" });
    expect(rig.journal.get(clip.id)).toBeUndefined();
  });

  test("that fails publishes nothing later", async () => {
    const clip = await upload(rig.addClip());
    service.faults.fail(POST, { status: 503 });
    await expect(rig.cloud.post(clip.id)).rejects.toMatchObject({ code: "internal" });
    await rig.restart();
    for (let hour = 0; hour < 3; hour++) await rig.later();
    expect([inCloud(clip)?.post, view(clip).error, count(POST)]).toEqual([undefined, null, 1]);
  });

  test("whose answer was lost is found with the next listing, and stays down once it is taken down", async () => {
    const clip = await upload(rig.addClip());
    service.faults.fail(POST, { when: "after", drop: true });
    await expect(rig.cloud.post(clip.id)).rejects.toMatchObject({ code: "network_error" });
    const correct = rig.cloud.beforeListing();
    correct(listed(clip));
    expect(view(clip)).toMatchObject({ posted: true, public_url: expect.stringContaining("/c/") });
    service.faults.fail(TAKE_DOWN, { status: 500, times: 3 });
    await expect(rig.cloud.unpost(clip.id)).rejects.toMatchObject({ code: "internal" });
    // An older list does not bring the post back, nor does a restart forget to take it down.
    correct(listed(clip));
    expect(view(clip).to_be_taken_down).toBe(true);
    await rig.restart();
    for (let hour = 0; hour < 3; hour++) await rig.later();
    expect([inCloud(clip)?.post, view(clip)]).toMatchObject([undefined, { state: "synced", posted: false }]);
  });

  test.each(["another clip", "the same clip"])(
    "whose take-down failed once is taken down while %s is uploaded for hours",
    async (which) => {
      const clip = await upload(rig.addClip(), { postWhenSynced: true });
      const exported = { exportPath: rig.file(3 * CHUNK, ".mp4") };
      const other =
        which === "the same clip" ? rig.change(clip.id, exported) : rig.addClip(3 * CHUNK, exported);
      const release = await halfway(other, { source: "export" });
      service.faults.fail(TAKE_DOWN, { status: 500 });
      await expect(rig.cloud.unpost(clip.id)).rejects.toMatchObject({ code: "internal" });
      rig.now += 60_000;
      void rig.cloud.reconcile();
      await expect.poll(() => inCloud(clip)?.post).toBeUndefined();
      release();
      await rig.later();
      expect([view(clip).posted, view(other).state]).toEqual([false, "synced"]);
    },
  );

  test("whose take-down failed says so only once a kill can no longer make Velmora forget it", async () => {
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    const update = rig.journal.update.bind(rig.journal);
    let isOnDisk = false;
    vi.spyOn(rig.journal, "update").mockImplementationOnce(async (...change) => {
      await update(...change);
      // The next try has followed the failure.
      await expect.poll(() => inCloud(clip)?.post).toBeUndefined();
      isOnDisk = true;
    });
    service.faults.fail(TAKE_DOWN, { status: 500 });
    await expect(rig.cloud.unpost(clip.id)).rejects.toMatchObject({ code: "internal" });
    expect(isOnDisk).toBe(true);
  });

  test("whose take-down met an ended sign-in is taken down as soon as somebody has signed in again", async () => {
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    service.faults.fail(TAKE_DOWN, { status: 401, code: "token_invalid" });
    await expect(rig.cloud.unpost(clip.id)).rejects.toMatchObject({ code: "token_invalid" });
    for (const reason of ["not_signed_in", null] as const) {
      rig.consent.blocked = reason;
      await rig.cloud.refreshGate();
    }
    await rig.cloud.idle();
    expect([inCloud(clip)?.post, view(clip).posted]).toEqual([undefined, false]);
  });

  test("that is asked for while the clip's cloud copy is slowly deleted is made of a new copy", async () => {
    const clip = await upload(rig.addClip(1000, { exportPath: rig.file(500, ".mp4") }), { source: "export" });
    const { reached, release } = service.faults.hold(DELETE);
    const deleted = rig.cloud.deleteCloudCopy(clip.id);
    await reached;
    const posted = rig.cloud.enqueue(clip.id, { source: "export", postWhenSynced: true });
    release();
    await Promise.all([deleted, posted]);
    await rig.later();
    expect(same(inCloud(clip)?.post?.video, clip.exportPath)).toBe(true);
  });

  test.each<[string, (clipId: string) => unknown]>([
    ["it is called off", (id) => rig.cloud.unpost(id)],
    ["the cloud copy is deleted", (id) => rig.cloud.deleteCloudCopy(id)],
    ["sync is switched off and on", () => rig.cloud.withdraw()],
  ])("that waits for the cloud's list is not made when %s meanwhile", async (_, takeBack) => {
    const clip = await upload(rig.addClip());
    rig.now += 60_000;
    const { reached, release } = service.faults.hold("GET /v1/clips");
    const asked = rig.cloud.enqueue(clip.id, { postWhenSynced: true });
    await reached;
    await takeBack(clip.id);
    release();
    await asked;
    await rig.later();
    expect([inCloud(clip)?.post, view(clip).to_be_posted]).toEqual([undefined, undefined]);
  });

  test.each([
    ["is made", false],
    ["gives way to a newer export", true],
  ])("that waits in a journal without the name of its video %s", async (_, isReplaced) => {
    const clip = rig.addClip(1000, { exportPath: rig.file(500, ".mp4") });
    service.faults.fail(POST, { status: 503, times: 99 });
    await upload(clip, { source: "export", postWhenSynced: true });
    await rig.stop();
    const path = rig.journal.filePath;
    const stored = JSON.parse(readFileSync(path, "utf8"));
    for (const name of ["awaited_export", "post_video", "posted_video", "post_seen_at", "post_asked"])
      delete stored.clips[clip.id][name];
    writeFileSync(path, JSON.stringify(stored));
    await rig.restart();
    if (isReplaced) {
      const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(600, ".mp4") });
      await upload(clip, { source: "export", projectSnapshot });
    }
    service.faults.heal();
    for (let hour = 0; hour < 3; hour++) await rig.later();
    expect(same(inCloud(clip)?.objects.export, rig.clips.get(clip.id)!.exportPath)).toBe(true);
    expect(inCloud(clip)?.post !== undefined).toBe(!isReplaced);
  });

  test("that staff has just taken down is made again when it is asked for", async () => {
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    service.state.clips.unpost(inCloud(clip)!);
    // The page asks for the clip's state before it posts.
    rig.cloud.beforeListing()(listed(clip));
    await upload(clip, { postWhenSynced: true });
    expect([inCloud(clip)?.post !== undefined, view(clip)]).toMatchObject([
      true,
      { posted: true, error: null },
    ]);
  });

  test("over that of another computer ends when it takes its own down before this one is made", async () => {
    const { clip } = await downloaded();
    service.state.clips.post(inCloud(clip)!);
    await rig.cloud.awaitExport(clip.id, "new", true);
    await expect.poll(() => view(clip).posted).toBe(true);
    service.state.clips.unpost(inCloud(clip)!);
    await upload(clip, { source: "export", projectSnapshot: rig.change(clip.id, {}), renderRevision: "new" });
    expect([inCloud(clip)?.post, view(clip).posted]).toEqual([undefined, false]);
    expect(view(clip).error?.message).toContain("removed elsewhere");
  });

  test("that was called off too late says why nothing is public, until something is", async () => {
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    const { reached, release } = service.faults.hold(POST);
    const pressed = upload(clip, { postWhenSynced: true });
    await reached;
    await rig.cloud.callOffPost(clip.id);
    release();
    await pressed;
    await rig.later();
    const told = () => view(clip).error?.message;
    expect([inCloud(clip)?.post, told()]).toEqual([undefined, expect.stringContaining("taken off it")]);

    rig.change(clip.id, { cloudProject: { ...rig.clips.get(clip.id)!.cloudProject!, isStale: true } });
    await rig.later();
    inCloud(clip)!.facts.direction = "unknown";
    await rig.restart();
    await rig.later();
    expect([inCloud(clip)?.facts.direction, told()]).toEqual([clip.side, expect.any(String)]);

    service.state.clips.post(inCloud(clip)!);
    await rig.later();
    await rig.cloud.reconcile();
    expect(view(clip)).toMatchObject({ posted: true, error: null });
  });

  test("that waits ends when sync is switched off elsewhere, but not when the sign-in runs out", async () => {
    const clip = await upload(rig.addClip());
    const gates = ["not_signed_in", "sync_off"] as const;
    service.faults.restFor(36_000);
    for (const gate of gates) {
      await rig.cloud.enqueue(clip.id, { postWhenSynced: true });
      rig.consent.blocked = gate;
      await rig.cloud.refreshGate();
      rig.consent.blocked = null;
      await rig.cloud.refreshGate();
      expect(rig.journal.of(clip.id).post !== null).toBe(gate === "not_signed_in");
    }
  });

  test("of a clip that was deleted elsewhere ends with that reason, also if its upload learns it first", async () => {
    const clip = await upload(rig.addClip());
    service.state.clips.remove(inCloud(clip)!);
    // The look at the whole library fails.
    service.faults.fail("GET /v1/clips", { status: 500, times: 9 });
    rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    await upload(clip, { source: "export", postWhenSynced: true });
    const { state, post, error } = rig.journal.of(clip.id);
    expect([state, post]).toEqual(["local_only", null]);
    expect(error?.message).toContain("deleted from your cloud library");
  });

  test("that takes long is waited for, and does not outlast the take-down behind it", async () => {
    const clip = await upload(rig.addClip());
    const { reached, release } = service.faults.hold(POST);
    const posted = rig.cloud.post(clip.id);
    await reached;
    const takenDown = rig.cloud.unpost(clip.id);
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(count(TAKE_DOWN)).toBe(0);
    release();
    await Promise.all([posted, takenDown]);
    expect([inCloud(clip)?.post, view(clip).posted]).toEqual([undefined, false]);
  });

  test("waits for no earlier one that was called off when a quit cut it off", async () => {
    const clip = await upload(rig.addClip());
    service.faults.fail(TAKE_DOWN, { status: 503 });
    await rig.journal.update(clip.id, { post_asked: "", take_down: { attempts: 0 } });
    await rig.cloud.idle();
    await rig.restart();
    await rig.cloud.idle();
    expect(view(clip).to_be_taken_down).toBe(true);
    await upload(clip, { postWhenSynced: true });
    expect(inCloud(clip)!.post).toBeTruthy();
    expect([view(clip).posted, view(clip).to_be_taken_down]).toEqual([true, undefined]);
  });

  test("that the service makes long after sync was switched off is taken down, and not taken for a newer one", async () => {
    const clip = await upload(rig.addClip());
    const { reached, release } = service.faults.hold(POST);
    const posted = rig.cloud.post(clip.id);
    await reached;
    await rig.cloud.withdraw();
    await new Promise((resolve) => setTimeout(resolve, 2100));
    release();
    await posted;
    await rig.later();
    expect([inCloud(clip)?.post, view(clip).posted]).toEqual([undefined, false]);
  });

  test("goes once however often it is asked for meanwhile, and ends with a deletion", async () => {
    const clip = await upload(rig.addClip());
    const { reached, release } = service.faults.hold(POST, "after");
    const ask = () => rig.cloud.enqueue(clip.id, { postWhenSynced: true });
    const asked = [ask(), ask()];
    await reached;
    const deleted = rig.cloud.deleteCloudCopy(clip.id);
    setImmediate(release);
    await Promise.all([...asked, deleted]);
    expect([count(POST), inCloud(clip), view(clip).state, view(clip).posted]).toEqual([
      1,
      undefined,
      "local_only",
      false,
    ]);
  });

  test("shows the export that was meant, though another computer has uploaded its own since", async () => {
    const clip = rig.addClip(1000, { exportPath: rig.file(500, ".mp4") });
    await upload(clip, { source: "export" });
    service.faults.restFor(3600);
    await upload(clip, { source: "export", postWhenSynced: true });
    replaceVideo(clip, rig.file(700, ".mp4"));
    service.faults.heal();
    await rig.later();
    expect(same(inCloud(clip)?.post?.video, clip.exportPath)).toBe(true);
  });

  test.each([
    ["comparison", () => rig.later().then(() => rig.cloud.reconcile())],
    ["listing", (clip: ClipRecord) => rig.cloud.beforeListing()(listed(clip))],
  ])(
    "is known by the next %s to show no more this computer's video, which another has replaced",
    async (_, look) => {
      const clip = await upload(rig.addClip(), { postWhenSynced: true });
      expect(view(clip)).toMatchObject({ posted: true, posted_video: "raw" });
      replaceVideo(clip, rig.file(700, ".mp4"));
      await look(clip);
      expect(view(clip).posted).toBe(true);
      expect(view(clip)).not.toHaveProperty("posted_video");
    },
  );

  test("of another computer never passes for the video that this one has uploaded since", async () => {
    const clip = await upload(rig.addClip());
    replaceVideo(clip, rig.file(700, ".mp4"));
    service.state.clips.post(inCloud(clip)!);
    const lastExport = { completedAt: "2026-03-02T15:00:00.000Z" } as ClipRecord["lastExport"];
    await upload(rig.change(clip.id, { exportPath: rig.file(600, ".mp4"), lastExport }), {
      source: "export",
    });
    await rig.later();
    await rig.cloud.reconcile();
    expect(view(clip)).toMatchObject({ posted: true, exported_at: lastExport?.completedAt });
    expect(view(clip)).not.toHaveProperty("posted_video");
  });

  test("stays as it is when a cloud render puts another video into the library", async () => {
    const clip = rig.addClip(1000, { exportPath: rig.file(500, ".mp4") });
    await upload(clip, { source: "export", postWhenSynced: true });
    const files = { exportPath: rig.file(600, ".mp4"), thumbnailPath: rig.file(100, ".jpg") };
    replaceVideo(clip, files.exportPath);
    await rig.cloud.adoptRendered(rig.change(clip.id, files), 2);
    await rig.later();
    expect(view(clip)).toMatchObject({ bytes_sent: 600, bytes_total: 600 });
    const { post, objects } = inCloud(clip)!;
    expect([same(post?.video, clip.exportPath), same(objects.thumbnail, files.thumbnailPath)]).toEqual([
      true,
      true,
    ]);
  });

  test("of a clip whose changed export was refused leaves the reason there, and sends that export not again", async () => {
    const clip = await upload(rig.addClip(1000, { exportPath: rig.file(500, ".mp4") }), { source: "export" });
    service.faults.fail(UPLOADS, { status: 403, code: "forbidden" });
    await upload(rig.change(clip.id, { exportPath: rig.file(600, ".mp4") }), { source: "export" });
    const sent = count(UPLOADS);
    await rig.cloud.post(clip.id);
    for (let hour = 0; hour < 2; hour++) await rig.later();
    expect([view(clip), count(UPLOADS)]).toMatchObject([
      { posted: true, error: { code: "forbidden" } },
      sent,
    ]);
  });

  test("that is asked for again no longer says why the last was not made, and outlives a kill", async () => {
    service.faults.fail(POST, { status: 409, code: "profile_handle_required" });
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    expect(view(clip).error).toMatchObject({ code: "profile_handle_required" });
    await rig.cloud.awaitExport(clip.id, "1", true);
    expect(view(clip).error).toBeNull();
    await rig.restart("kill");
    expect(view(clip).to_be_posted).toBe(true);
  });

  test("of an export is made, though its end is heard of only after Post was pressed", async () => {
    const clip = await upload(rig.addClip());
    const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(500, ".mp4") });
    const wish = { source: "export", projectSnapshot } as const;
    rig.now += 3_600_000;
    const { reached, release } = service.faults.hold("GET /v1/clips");
    const ended = rig.cloud.enqueue(clip.id, { ...wish, renderRevision: "made as" });
    await reached;
    await rig.cloud.awaitExport(clip.id, "awaited as", true);
    const posted = rig.cloud.enqueue(clip.id, { ...wish, renderRevision: "awaited as" });
    release();
    await Promise.all([ended, posted]);
    await rig.later();
    expect(view(clip).error).toBeNull();
    expect(same(inCloud(clip)?.post?.video, projectSnapshot.exportPath)).toBe(true);
  });

  test("and its end are noted in the library, by which a backup of the settings is known to be older", async () => {
    const noted = vi.spyOn(rig.library, "changeClip");
    const clip = await upload(rig.addClip());
    expect(noted).not.toHaveBeenCalled();
    await rig.cloud.enqueue(clip.id, { postWhenSynced: true });
    const times = noted.mock.calls.length;
    expect(times).toBeGreaterThan(0);
    await rig.cloud.unpost(clip.id);
    expect(noted.mock.calls.length).toBeGreaterThan(times);
  });

  test("that the service refuses to renew for a late poster is owed no more, after one try", async () => {
    const clip = await upload(rig.addClip(1000, { thumbnailPath: undefined }), { postWhenSynced: true });
    rig.change(clip.id, { thumbnailPath: rig.file(100, ".jpg") });
    service.faults.fail(POST, { status: 403, code: "forbidden" });
    await rig.journal.update(clip.id, { thumbnail_uploaded: false });
    await rig.later();
    await rig.later();
    expect(view(clip).posted).toBe(true);
    expect(count(POST)).toBe(2);
  });

  test.each([true, false])(
    "gains a late poster, unless it was taken down meanwhile (%s)",
    async (takenDown) => {
      const clip = await upload(rig.addClip(1000, { thumbnailPath: undefined }), { postWhenSynced: true });
      const { thumbnailPath } = rig.change(clip.id, { thumbnailPath: rig.file(100, ".jpg") });
      if (takenDown)
        service.faults.fail("GET /v1/clips/:clipId", {
          when: "after",
          wait: () => rig.cloud.unpost(clip.id),
        });
      await rig.journal.update(clip.id, { thumbnail_uploaded: false });
      await rig.later();
      expect(view(clip)).toMatchObject({ state: "synced", posted: !takenDown });
      expect(same(inCloud(clip)?.post?.poster, thumbnailPath)).toBe(!takenDown);
    },
  );
});

test.each<[string, string, (clipId: string) => Promise<CloudClipView>]>([
  ["post", "GET /v1/clips/:clipId", (id) => rig.cloud.enqueue(id, { postWhenSynced: true })],
  ["deletion", DELETE, (id) => rig.cloud.deleteCloudCopy(id)],
])("a %s is tried once, and answered after that, also while the queue is at work", async (_, route, ask) => {
  const clip = await upload(rig.addClip());
  service.trader.status = "locked";
  setImmediate(() => rig.cloud.reconcile());
  expect([(await ask(clip.id)).error?.code, count(route)]).toEqual(["forbidden", 1]);
});

describe("the cloud's own library", () => {
  test("corrects the journal, but only when all of it was read", async () => {
    const posted = { postWhenSynced: true };
    const clips = [await upload(rig.addClip(), posted), await upload(rig.addClip(), posted)] as const;
    const library = service.state.clips;
    // Those of two years fill fifty pages.
    const { facts, ...others } = inCloud(clips[0])!;
    for (let more = 0; more < 5000; more++)
      library.all.add({ ...others, facts: { ...facts, id: `${more}` }, number: 1000 + more });
    library.remove(inCloud(clips[0])!);
    library.unpost(inCloud(clips[1])!);
    // A record that cannot be read keeps no other from being compared.
    Object.assign(library.find(service.trader, "0")!.facts, { id: undefined });
    inCloud(clips[1])!.facts.direction = "unknown";
    const before = rig.cloud.views();
    service.faults.fail("GET /v1/clips", { skip: 1, status: 500 });
    await rig.later();
    await rig.later(29_000);
    expect(rig.cloud.views()).toEqual(before);
    await rig.later(1000);
    // Nobody waits until so many pages are read.
    await expect.poll(() => inCloud(clips[1])?.facts.direction).toBe("long");
    await expect
      .poll(() => rig.cloud.views())
      .toMatchObject([
        { state: "local_only", posted: false },
        { state: "synced", posted: false },
      ]);
    expect(count(UPLOADS)).toBe(6);
  });

  test("is compared without the long lists of thousands of clips that are in place", async () => {
    await upload(rig.addClip());
    await rig.later();
    const getClip = vi.spyOn(rig.library, "getClip");
    await rig.later();
    await rig.cloud.refreshGate();
    await rig.cloud.withdraw();
    expect(getClip).not.toHaveBeenCalled();
  });

  test("is asked, and a failed upload repeated, also after the clock was set back by hours", async () => {
    const HOURS = 5 * 3_600_000;
    const clip = await upload(rig.addClip());
    await rig.later();
    service.state.clips.remove(inCloud(clip)!);
    await rig.later(-HOURS);
    expect(view(clip).state).toBe("local_only");

    service.faults.fail("POST /v1/clips", { status: 503 });
    await upload(clip);
    expect(view(clip).state).toBe("error");
    await rig.later(-HOURS);
    expect(view(clip).state).toBe("synced");
  });

  test("is asked again by itself when its last answer was too recent to ask at once", async () => {
    const clip = await upload(rig.addClip());
    await rig.later();
    service.state.clips.remove(inCloud(clip)!);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    await rig.later(1000);
    expect(view(clip).state).toBe("synced");
    rig.now += 29_000;
    await vi.advanceTimersByTimeAsync(29_000);
    vi.useRealTimers();
    await eventually(() => expect(view(clip).state).toBe("local_only"));
  });

  test("of the next account to sign in is asked at once", async () => {
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    await rig.later();
    rig.consent.blocked = "not_signed_in";
    await rig.cloud.refreshGate();
    rig.signIn = signIn(service.staff);
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    expect(view(clip)).toMatchObject({ state: "local_only", public_url: null });
  });

  test.each<[string, (clipId: string) => Promise<unknown>]>([
    ["by itself", () => rig.later()],
    ["by the retry button", (id) => rig.cloud.retry(id)],
    ["without consent", () => Object.assign(rig.consent, { blocked: "sync_off" }) && rig.restart()],
  ])("loses a copy whose deletion failed at first: %s; it can be uploaded anew", async (_, goOn) => {
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    service.faults.fail(DELETE, { status: 500 });
    expect(await rig.cloud.deleteCloudCopy(clip.id)).toMatchObject({ state: "error", posted: false });
    await goOn(clip.id);
    await rig.cloud.idle();
    expect([view(clip).state, inCloud(clip)]).toEqual(["local_only", undefined]);
    rig.consent.blocked = null;
    await upload(clip);
    expect([view(clip).state, inCloud(clip)?.project?.revision]).toEqual(["synced", 1]);
  });

  test.each<[string, (clip: ClipRecord) => unknown]>([
    ["was edited", (clip) => inCloud(clip)!.project!.revision++],
    ["has another video", (clip) => replaceVideo(clip, rig.file(700, ".mp4"))],
    ["was posted", (clip) => service.state.clips.post(inCloud(clip)!)],
  ])(
    "keeps a copy that %s elsewhere while its deletion waited, until that is asked for again",
    async (_, say) => {
      const clip = await upload(rig.addClip());
      service.faults.fail(DELETE, { drop: true, times: 3 });
      await rig.cloud.deleteCloudCopy(clip.id);
      service.state.clock.advance(60_000);
      say(clip);
      service.faults.heal();
      for (let hour = 0; hour < 3; hour++) await rig.later();
      expect([inCloud(clip) !== undefined, view(clip)]).toMatchObject([
        true,
        { deleting: true, error: { code: "conflict", verdict: "trader" } },
      ]);
      await rig.cloud.retry(clip.id);
      expect([inCloud(clip), view(clip).state]).toEqual([undefined, "local_only"]);
    },
  );

  test("takes the post down also where it keeps a copy that was edited elsewhere", async () => {
    const clip = await upload(rig.addClip(), { postWhenSynced: true });
    for (const route of [TAKE_DOWN, DELETE]) service.faults.fail(route, { status: 503 });
    await rig.cloud.deleteCloudCopy(clip.id);
    inCloud(clip)!.project!.revision++;
    for (let hour = 0; hour < 3; hour++) await rig.later();
    expect([inCloud(clip)?.post, view(clip)]).toMatchObject([undefined, { deleting: true, posted: false }]);
  });

  test("loses a copy without waiting for other uploads, but only to its own account", async () => {
    const [clip, kept] = [await upload(rig.addClip()), await upload(rig.addClip())];
    await halfway(rig.addClip(3 * CHUNK));
    expect((await rig.cloud.deleteCloudCopy(clip.id)).state).toBe("local_only");
    rig.consent.blocked = "not_signed_in";
    await rig.cloud.deleteCloudCopy(kept.id);
    await rig.restart();
    await rig.later();
    expect([view(kept).state, count(DELETE)]).toEqual(["deletion_pending", 1]);
    rig.consent.blocked = "consent_required";
    await rig.cloud.refreshGate();
    await rig.cloud.idle();
    expect(inCloud(kept)).toBeUndefined();
  });

  test("that waits is not kept back by this computer's own cloud export, which arrives meanwhile", async () => {
    const clip = await upload(rig.addClip());
    service.faults.fail(DELETE, { status: 503, times: 2 });
    await rig.cloud.deleteCloudCopy(clip.id);
    const exported = rig.change(clip.id, { exportPath: rig.file(500, ".mp4"), status: "ready" });
    replaceVideo(exported, exported.exportPath!);
    inCloud(clip)!.project!.revision = 2;
    await rig.cloud.adoptRendered(exported, 2);
    for (let hour = 0; hour < 3; hour++) await rig.later();
    expect([inCloud(clip), view(clip).state]).toEqual([undefined, "local_only"]);
  });

  test("keeps the first cloud render of a clip whose edit was saved while it was downloaded", async () => {
    const clip = await upload(rig.addClip(1000, { exportPath: rig.file(500, ".mp4") }), { source: "export" });
    // The clip was never in this computer's queue: only the cloud export has put it into the library.
    await rig.journal.remove(clip.id);
    const exporting = [editFingerprintOf(inCloud(clip)!.project!)];
    await rig.cloud.saveProjectEdits(editTo(clip, 10).id, { expectedRevision: 1, exporting });
    await rig.cloud.adoptRendered(clip, 1);
    await rig.later();
    expect([inCloud(clip)?.objects.export === undefined, view(clip).state]).toEqual([false, "synced"]);
  });

  test("keeps no cloud render of a clip that was taken back meanwhile", async () => {
    const clip = await upload(rig.addClip(1000, { exportPath: rig.file(500, ".mp4") }));
    const rendered = inCloud(clip)!;
    await rig.cloud.deleteCloudCopy(clip.id);
    service.state.clips.all.add(rendered);
    await rig.cloud.adoptRendered(clip, 1);
    expect([inCloud(clip), view(clip).state]).toEqual([undefined, "local_only"]);
  });

  test("loses a copy that is still on its way", async () => {
    const clip = rig.addClip(3 * CHUNK);
    await halfway(clip);
    expect([(await rig.cloud.deleteCloudCopy(clip.id)).state, inCloud(clip)]).toEqual([
      "local_only",
      undefined,
    ]);
  });
});

const SEEDS = Array.from({ length: Number(process.env.SEEDS ?? 2) }, (_, seed) => seed);

test.each(SEEDS)("through a bad network every clip arrives once and whole (seed %i)", async (seed) => {
  const random = seededRandom(seed);
  const clips = Array.from({ length: 12 }, () => rig.addClip(1 + Math.floor(random() * 3 * CHUNK)));
  planBadNetwork(service, random, { count: 60, requests: 300 });
  await Promise.all(clips.map(({ id }) => rig.cloud.enqueue(id, { postWhenSynced: true })));
  const unfinished = () => rig.journal.all().filter((entry) => !entry.posted || !entry.metadata_uploaded);
  for (let round = 0; round < 60 && unfinished().length > 0; round++) {
    await new Promise((resolve) => setTimeout(resolve, random() * 100));
    if (random() < 0.4) await rig.restart();
    else await rig.later();
    for (const { clip_id } of unfinished()) await rig.cloud.retry(clip_id);
  }
  expect([unfinished(), service.state.clips.all.size]).toEqual([[], clips.length]);
  for (const clip of clips) {
    const { objects, project, post } = inCloud(clip)!;
    expect(
      [objects.source, objects.editable_source, post?.video].every((file) => same(file, clip.rawPath)),
    ).toBe(true);
    const source_checksum = objects.source?.checksum_sha256;
    expect(rig.journal.of(clip.id)).toMatchObject({
      cloud: { source_checksum, project_revision: project?.revision },
      upload: null,
    });
  }
});
