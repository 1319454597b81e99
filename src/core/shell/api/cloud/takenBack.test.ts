import { randomBytes, randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { sha256Of } from "#core/common/index.ts";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import { RenderFarm } from "#simulators/service/renders/renderFarm.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { CloudExports } from "./cloudExports.ts";
import { ProjectStates } from "./projectStates.ts";

const CHUNK = 262_144;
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
  const clips = new ClipChanges(store, new ClipVault(join(folder, "Clips"), { isDeleted: () => false }));
  const clip = rawClip({
    id: randomUUID(),
    rawPath: file("raw.mp4", 2 * CHUNK),
    thumbnailPath: file("a.jpg", 9),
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
      account,
      renderer: {
        writeThumbnail: async () => clip.thumbnailPath,
        probe: async () => ({ durationSeconds: 60 }),
      },
      shell: { info: { version: "1" } },
    } as unknown as Services;
    const notify: PageEvents["notify"] = ({ message }) => void notices.push(message);
    const events = { send() {}, notify } as unknown as PageEvents;
    const projects = new ProjectStates(services, events);
    const parts = { media: {} as never, projects, exportHere: () => Promise.reject(new Error("Not here.")) };
    const cloudExports = new CloudExports(services, account, events, parts);
    const { renders } = cloudExports;
    const outputPath = join(folder, `${randomUUID()}.mp4`);
    return Object.assign(account, {
      renders,
      async exportInCloud() {
        const rendering = await clips.apply(clip.id, () => ({
          status: "rendering",
          renderRevision: randomUUID(),
        }));
        const settings = DEFAULT_EXPORT_SETTINGS;
        const order = { clip: rendering, template: "clean", settings, outputPath } as const;
        await cloudExports.export({ ...order, despiteSwitch: true });
      },
      async quit() {
        renders.dispose();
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
    start,
    exported: () => store.getClip(clip.id)?.exportPath !== undefined,
  };
}

type Computer = Awaited<ReturnType<typeof computer>>;
type Application = Awaited<ReturnType<Computer["start"]>>;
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
    void (work === "a cloud export" ? first.exportInCloud() : upload(true)).catch(() => {});
    await reached;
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
  const exporting = application.exportInCloud().catch(() => {});
  await reached;
  expect(state.clips.find(trader, clip.id)).toBeDefined();
  await store.removeClip(clip.id);
  await application.renders.abandon(clip.id);
  release();
  await exporting;
  await vi.waitFor(() => expect(readFileSync(file("cloud-render-jobs.json"), "utf8")).toBe("[]"));
  expect(state.clips.find(trader, clip.id) !== undefined).toBe(hadCopy);
});
