import { randomBytes, randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Share } from "#contract/desktopApi.ts";
import type { RemoteClipLibrary } from "#core/cloud/index.ts";
import { sha256Of } from "#core/common/index.ts";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import type { RenderService } from "#core/render/index.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import type { CloudClip } from "#simulators/service/library/clipLibrary.ts";
import { RenderFarm } from "#simulators/service/renders/renderFarm.ts";
import { ClipExporter } from "../clipExporter.ts";
import { ClipMedia } from "../clipMedia.ts";
import type { PageEvents } from "../pageEvents.ts";
import { exportRequests } from "../requests/exportRequests.ts";
import { libraryRequests } from "../requests/libraryRequests.ts";
import type { Services } from "../services.ts";
import { CloudExports } from "./cloudExports.ts";
import { startCloudUpkeep } from "./cloudUpkeep.ts";
import { ProjectStates } from "./projectStates.ts";

const CHUNK = 262_144;
/** Longer than Vitest waits by itself: the computer may be busy. */
const until = (check: () => unknown) => vi.waitFor(check, 20_000);
const size = { width: 160, height: 90 };
const resolution = { requested: 1080, applied: 1080, ...size, sourceWidth: 160, sourceHeight: 90 };
const result = {
  verified: { durationSeconds: 1, ...size },
  resolution: { ...resolution, upscaled: false },
  settings: {},
};

/** One computer with a clip; `start` launches the application on it, and `quit` ends it whatever it waits for. */
async function computer() {
  const rig = await accountRig();
  const folder = temporaryFolder(onTestFinished);
  const file = (name: string, bytes: number) => {
    const path = join(folder, name);
    writeFileSync(path, randomBytes(bytes));
    return path;
  };
  rig.state.storage.chunkSizeHint = CHUNK;
  const store = new ClipStore(join(folder, "state.json"));
  await store.load();
  const vault = new ClipVault(join(folder, "Clips"), { isDeleted: () => false });
  const clips = new ClipChanges(store, vault);
  const clip = rawClip({
    id: randomUUID(),
    rawPath: file("raw.mp4", 2 * CHUNK),
    thumbnailPath: file("a.jpg", 9),
    recordedSize: size,
  });
  await store.upsertClip(clip);
  const notices: string[] = [];
  Object.assign(rig.library, {
    getClip: (id: string) => store.getClip(id),
    changeClip: (id: string, change: Parameters<typeof clips.apply>[1]) => clips.apply(id, change),
  });
  const farm = vi.spyOn(RenderFarm.prototype, "render").mockImplementation(async () => {
    const made = () => {
      const [path, bytes] = [rig.state.storage.newPath(), randomBytes(CHUNK)];
      writeFileSync(path, bytes);
      return { path, size: CHUNK, content_type: "video/mp4", checksum_sha256: sha256Of(bytes) };
    };
    return { final: made(), preview: made(), result } as never;
  });
  onTestFinished(() => farm.mockRestore());
  /** Keeps the exports that are made on this computer waiting. */
  let held = Promise.resolve();
  const hold = () => {
    let release = () => {};
    held = new Promise((resolve) => {
      release = resolve;
    });
    return release;
  };

  async function start() {
    const launched = await rig.launch();
    const account = {
      ...launched,
      get cloud() {
        return launched.cloudQueues.current;
      },
    };
    const services = {
      store,
      clips,
      vault,
      account,
      renderer: {
        writeThumbnail: async () => clip.thumbnailPath,
        probe: async () => ({ durationSeconds: 60 }),
        async renderClip(...[, , outputPath, , , signal]: Parameters<RenderService["renderClip"]>) {
          await held;
          signal?.throwIfAborted();
          writeFileSync(outputPath, randomBytes(CHUNK));
          return { ...result, settings: DEFAULT_EXPORT_SETTINGS, outputPath, fileBytes: CHUNK };
        },
      },
      previews: { makeRoomFor: async () => {} },
      layouts: { getLayout: () => undefined, getLayouts: () => [] },
      controller: { setSettings() {}, releaseDeletedClips: async () => {} },
      shell: { info: { version: "1", platform: "linux" } },
    } as unknown as Services;
    const notify: PageEvents["notify"] = ({ message }) => void notices.push(message);
    const events = { send() {}, notify } as unknown as PageEvents;
    const projects = new ProjectStates(services, events);
    const media = new ClipMedia(services, events);
    const exportHere: ClipExporter["export"] = (id, request) => exporter.export(id, request);
    const cloudExports = new CloudExports(services, account, events, { media, projects, exportHere });
    const { renders } = cloudExports;
    const exporter: ClipExporter = new ClipExporter(services, media, events, cloudExports);
    const settleWishes = () => cloudExports.settleWishes(exporter.isExporting);
    const remote = { refresh: async () => {}, dispose() {} } as unknown as RemoteClipLibrary;
    const upkeep = startCloudUpkeep(account, remote, renders, settleWishes);
    return Object.assign(account, {
      renders,
      /** The page's requests. */
      ...exportRequests(services, events, exporter),
      ...libraryRequests(services, events, media.work, renders),
      async quit() {
        media.work.stopAll();
        upkeep.stop();
        await account.dispose();
        // A process that has ended asks for nothing more.
        account.api.call = () => new Promise(() => {});
      },
    });
  }
  return {
    ...rig,
    clip,
    store,
    notices,
    hold,
    start,
    exported: () => store.getClip(clip.id)?.exportPath !== undefined,
  };
}

type Computer = Awaited<ReturnType<typeof computer>>;
type Application = Awaited<ReturnType<Computer["start"]>>;
const exportIn = (exportMode: "cloud" | "local", { renderClip }: Application, id: string, share?: Share) =>
  Promise.resolve(renderClip(id, "clean", { exportMode }, share));

type Phase = readonly [route: string, when: "before" | "after"];

const RENDERS = "/v1/cloud-renders";
/** The requests that each kind of work waits for, one after the other. */
const PHASES = {
  "an upload": [
    ["POST /v1/clips", "before"],
    ["POST /v1/clips", "after"],
    ["POST /v1/clips/:clipId/uploads", "after"],
    ["PUT /storage/uploads/:token", "before"],
    ["POST /v1/clips/:clipId/uploads/:uploadId/finalize", "before"],
    ["POST /v1/clips/:clipId/uploads/:uploadId/finalize", "after"],
    ["PUT /v1/clips/:clipId/project", "after"],
    ["PUT /v1/clips/:clipId/metadata", "before"],
  ],
  "a post": [
    ["POST /v1/clips/:clipId/post", "before"],
    ["POST /v1/clips/:clipId/post", "after"],
  ],
  "a cloud export": [
    [`POST ${RENDERS}`, "after"],
    ["PUT /storage/uploads/:token", "before"],
    [`POST ${RENDERS}/:jobId/submit`, "after"],
    [`GET ${RENDERS}/:jobId`, "before"],
    [`POST ${RENDERS}/:jobId/download-url`, "after"],
    ["GET /storage/objects/:token", "before"],
    [`POST ${RENDERS}/:jobId/ack-download`, "after"],
  ],
} as const satisfies Record<string, readonly Phase[]>;
type Work = keyof typeof PHASES;

const CONSENT = { copy_version: 1, media_tracks_enabled: false, auto_upload: true, upload_existing: false };

const DEEDS = {
  cancel: ({ send, renders }, clip_id, work) =>
    work === "a cloud export"
      ? renders.cancel(clip_id)
      : send({ type: "account.cloud.remove-from-queue", clip_id }),
  "take down": ({ send }, clip_id) => send({ type: "account.profile.unpost", clip_id }),
  delete: ({ send }, clip_id) => send({ type: "account.cloud.delete-cloud-copy", clip_id }),
  "switch off": ({ send }) => send({ type: "account.cloud.disable" }),
  "switch off and on": async ({ send }) => {
    await send({ type: "account.cloud.disable" });
    await send({ type: "account.cloud.enable", ...CONSENT });
  },
} satisfies Record<string, (application: Application, clipId: string, work: Work) => Promise<unknown>>;
type Deed = keyof typeof DEEDS;

const cases = Object.entries(PHASES).flatMap(([work, phases]) =>
  phases.flatMap(([route, when]) =>
    Object.keys(DEEDS).map((deed) => [deed, work, when, route] as [Deed, Work, Phase[1], string]),
  ),
);

test.each(cases)(
  "“%s”, pressed during %s %s the service did %s, holds at the next start after a quit",
  async (deed, work, when, route) => {
    const { clip, notices, start, exported, faults, state, trader, pass } = await computer();
    const { id: clip_id } = clip;
    const first = await start();
    await first.signIn();
    await first.send({ type: "account.cloud.enable", ...CONSENT });
    const upload = async (post_when_synced: boolean) => {
      await first.send({ type: "account.cloud.upload", clip_id, source: "raw", post_when_synced });
      await first.cloud.idle();
    };
    const isSwitchedOff = deed.startsWith("switch off");
    const isFirstCopy =
      work === "an upload" || (work === "a cloud export" && (isSwitchedOff || deed === "cancel"));
    if (!isFirstCopy) await upload(work === "a cloud export");

    const { reached, release } = faults.hold(route, when);
    void (work === "a cloud export" ? exportIn("cloud", first, clip_id) : upload(true)).catch(() => {});
    await reached;
    notices.length = 0;
    void DEEDS[deed](first, clip_id, work).catch(() => {});
    await setTimeout(150);
    const quit = first.quit();
    await setTimeout(20);
    release();
    await quit;

    // The first deletion fails.
    faults.fail("DELETE /v1/clips/:clipId", { status: 500 });
    const next = await start();
    const requests = () => faults.requests("PUT /storage/uploads/:token").length;
    const sent = requests();
    for (let hour = 0; hour < 3; hour++) {
      pass(3600);
      await next.signIn();
      await next.renders.resume();
      await next.cloud.reconcile();
      await next.cloud.idle();
    }
    const copy = state.clips.find(trader, clip_id);
    const view = next.cloud.view(clip_id);
    expect([copy?.post, view.posted]).toEqual([undefined, false]);
    if (deed === "delete") expect([copy, view.state]).toEqual([undefined, "local_only"]);
    if (deed === "take down") expect(view.state).toBe("synced");
    // The export itself goes on without the library, but ends as any other if sync is on again by then.
    if (!isSwitchedOff || work !== "a cloud export") {
      if (isSwitchedOff || deed === "cancel") expect(requests()).toBe(sent);
    } else if (deed === "switch off") expect(copy).toBeUndefined();
    if (work === "a cloud export") expect(exported()).toBe(deed !== "cancel");
    // The page would list such a job as waiting for its upload for ever.
    expect(state.renders.all.filter(({ status }) => status === "awaiting_upload")).toEqual([]);
    // No video stays in the cloud without a word.
    const isKept = copy !== undefined && Object.keys(copy.objects).length > 0;
    const isTold = notices.join().includes("in your cloud library");
    expect(view.state === "synced" || isTold).toBe(isKept);
  },
);

/** What takes a post back while its video is still being exported. */
const CHANGES_OF_MIND = {
  "take down": DEEDS["take down"],
  delete: DEEDS.delete,
  "switch off": DEEDS["switch off"],
  "switch off and on": DEEDS["switch off and on"],
  "sign out and in": async ({ send, signIn }) => {
    await send({ type: "account.logout" });
    await signIn();
  },
  "delete the clip": ({ deleteClip }, clipId) => Promise.resolve(deleteClip(clipId)),
} satisfies Record<string, (application: Application, clipId: string) => Promise<unknown>>;

const EXPORT_PHASES = [
  ["local", "on this computer"],
  ["cloud", `POST ${RENDERS}`],
  ["cloud", `GET ${RENDERS}/:jobId`],
  ["cloud", "GET /storage/objects/:token"],
] as const;
const changes = EXPORT_PHASES.flatMap(([mode, phase]) =>
  Object.keys(CHANGES_OF_MIND).map(
    (deed) => [deed, mode, phase] as [keyof typeof CHANGES_OF_MIND, typeof mode, typeof phase],
  ),
);

test.each(changes)(
  "after “%s” during the %s export that “Post” has begun (%s), nothing is posted",
  async (deed, mode, phase) => {
    const { clip, exported, hold, start, faults, state, trader, pass } = await computer();
    const application = await start();
    await application.signIn();
    await application.send({ type: "account.cloud.enable", ...CONSENT, auto_upload: false });
    const { reached, release } =
      mode === "local" ? { reached: undefined, release: hold() } : faults.hold(phase);
    const exporting = exportIn(mode, application, clip.id, "post").catch(() => {});
    await reached;
    await until(() => expect(application.cloud.view(clip.id).to_be_posted).toBe(true));
    await CHANGES_OF_MIND[deed](application, clip.id);
    release();
    await exporting;
    for (let minute = 0; minute < 3; minute++) {
      pass(60);
      await application.renders.resume();
      await application.cloud.reconcile();
      await application.cloud.idle();
    }
    expect(exported()).toBe(deed !== "delete the clip");
    const copy = state.clips.find(trader, clip.id);
    expect([copy?.post, application.cloud.view(clip.id).to_be_posted]).toEqual([undefined, undefined]);
    // Where only the post was called off, the upload goes on. Whoever comes back may have asked for new clips.
    if (!deed.endsWith("and on") && !deed.endsWith("and in"))
      expect(copy !== undefined).toBe(deed === "take down");
  },
);

const posted = (record: CloudClip | undefined) => record?.post?.video.checksum_sha256;
const fileOf = ({ store, clip }: Computer) => sha256Of(readFileSync(store.getClip(clip.id)!.exportPath!));

test.each([
  ["waits for its upload", "POST /v1/clips/:clipId/uploads", "none"],
  ["is uploaded", "POST /v1/clips/:clipId/uploads/:uploadId/finalize", "first"],
  ["is posted", "POST /v1/clips/:clipId/post", "first"],
] as const)(
  "an export for oneself that ends while the one to be posted %s is not posted in its place",
  async (_, phase, expected) => {
    const desk = await computer();
    const { clip, start, faults, state, trader, pass } = desk;
    const application = await start();
    await application.signIn();
    await application.send({ type: "account.cloud.enable", ...CONSENT });
    if (expected === "none") faults.fail(phase, { status: 503, times: 9 });
    const { reached, release } = faults.hold(phase, "before", { skip: expected === "none" ? 9 : 0 });
    await exportIn("local", application, clip.id, "post");
    const first = fileOf(desk);
    if (expected !== "none") await reached;
    else await until(() => expect(application.cloud.view(clip.id).error).not.toBeNull());
    pass(1);
    await exportIn("local", application, clip.id);
    release();
    for (let hour = 0; hour < 3; hour++) {
      faults.heal();
      pass(3600);
      await application.cloud.reconcile();
      await application.cloud.idle();
    }
    const record = state.clips.find(trader, clip.id);
    expect(posted(record)).toBe(expected === "first" ? first : undefined);
    expect(record?.objects.export?.checksum_sha256).toBe(fileOf(desk));
    const { to_be_posted, error } = application.cloud.view(clip.id);
    expect([to_be_posted, error?.message]).toEqual([
      undefined,
      expected === "first" ? undefined : expect.stringContaining("A newer export took its place"),
    ]);
  },
);

test.each(["local", "cloud"] as const)(
  "a post whose %s export a quit cuts off is made if that export goes on, and does not wait for ever",
  async (mode) => {
    const desk = await computer();
    const { clip, hold, start, faults, state, trader, pass } = desk;
    const first = await start();
    await first.signIn();
    await first.send({ type: "account.cloud.enable", ...CONSENT, auto_upload: false });
    const { reached, release } =
      mode === "local" ? { reached: undefined, release: hold() } : faults.hold("GET /storage/objects/:token");
    void exportIn(mode, first, clip.id, "post").catch(() => {});
    await reached;
    await until(() => expect(first.cloud.view(clip.id).to_be_posted).toBe(true));
    const quit = first.quit();
    release();
    await quit;
    // As the library reads it at the next start.
    await desk.store.upsertClip({ ...desk.store.getClip(clip.id)!, status: "failed" });

    const next = await start();
    await next.signIn();
    await next.renders.resume();
    for (let hour = 0; hour < 3; hour++) {
      pass(3600);
      await next.cloud.reconcile();
      await next.cloud.idle();
    }
    const record = state.clips.find(trader, clip.id);
    expect(posted(record)).toBe(mode === "cloud" ? fileOf(desk) : undefined);
    expect(next.cloud.view(clip.id).to_be_posted).toBeUndefined();
    // The upload that was never begun must not keep automatic uploads away.
    expect(next.cloud.takesUnasked(clip.id, true)).toBe(true);
  },
);

test.each([
  ["as after every trade", undefined],
  ["which is posted all the same", "post"],
] as const)("“Upload to cloud” takes the video of the export that is running, %s", async (_, share) => {
  const desk = await computer();
  const { clip, hold, start, state, trader } = desk;
  const application = await start();
  await application.signIn();
  await application.send({ type: "account.cloud.enable", ...CONSENT, auto_upload: false });
  const release = hold();
  const exporting = exportIn("local", application, clip.id, share);
  await until(() => expect(desk.store.getClip(clip.id)?.status).toBe("rendering"));
  const uploading = application.renderClip(clip.id, "clean", undefined, "upload");
  release();
  await Promise.all([exporting, uploading]);
  await until(() => expect(application.cloud.view(clip.id).state).toBe("synced"));
  await application.cloud.idle();
  const record = state.clips.find(trader, clip.id);
  expect(record?.objects.export?.checksum_sha256).toBe(fileOf(desk));
  expect(posted(record)).toBe(share && fileOf(desk));
  expect(desk.store.getClip(clip.id)?.exportPath).not.toContain("-2-");
});

test.each([
  ["its first copy goes with it", false],
  ["a copy that was there before stays", true],
])("of a clip that is deleted here while its cloud export downloads, %s", async (_, hadCopy) => {
  const { clip, store, start, file, faults, state, trader } = await computer();
  const application = await start();
  await application.signIn();
  await application.send({ type: "account.cloud.enable", ...CONSENT });
  if (hadCopy) await application.send({ type: "account.cloud.upload", clip_id: clip.id, source: "raw" });
  await application.cloud.idle();
  const { reached, release } = faults.hold("GET /storage/objects/:token");
  const exporting = exportIn("cloud", application, clip.id).catch(() => {});
  await reached;
  expect(state.clips.find(trader, clip.id)).toBeDefined();
  await store.removeClip(clip.id);
  await application.renders.abandon(clip.id);
  release();
  await exporting;
  await until(() => expect(readFileSync(file("cloud-render-jobs.json"), "utf8")).toBe("[]"));
  expect(state.clips.find(trader, clip.id) !== undefined).toBe(hadCopy);
});
