import { randomBytes, randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import type { RemoteClipLibrary } from "#core/cloud/index.ts";
import { sha256Of } from "#core/common/index.ts";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import type { RenderService } from "#core/render/index.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import { RenderFarm } from "#simulators/service/renders/renderFarm.ts";
import { ClipExporter } from "../../clipExporter.ts";
import { ClipMedia } from "../../clipMedia.ts";
import type { PageEvents } from "../../pageEvents.ts";
import { exportRequests } from "../../requests/exportRequests.ts";
import { libraryRequests } from "../../requests/libraryRequests.ts";
import type { Services } from "../../services.ts";
import { CloudExports } from "../cloudExports.ts";
import { startCloudUpkeep } from "../cloudUpkeep.ts";
import { ProjectStates } from "../projectStates.ts";

const CHUNK = 262_144;
const size = { width: 160, height: 90 };
const resolution = { requested: 1080, applied: 1080, ...size, sourceWidth: 160, sourceHeight: 90 };
const result = {
  verified: { durationSeconds: 1, ...size },
  resolution: { ...resolution, upscaled: false },
  settings: {},
};

/**
 * A computer with a clip, beside the service. Random bytes stand in for all videos; `start` launches the application, and
 * `quit` ends it whatever it waits for.
 */
export async function onlineDesk({ isFilmed = false } = {}) {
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
    webcamPath: isFilmed ? file("camera.webm", CHUNK) : undefined,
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
    return { final: made(), preview: made(), ...(isFilmed && { camera: made() }), result } as never;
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
    const account = await rig.launch();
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
    const remote = {
      attachExports() {},
      refresh: async () => {},
      dispose() {},
    } as unknown as RemoteClipLibrary;
    const upkeep = startCloudUpkeep(account, remote, renders, settleWishes);
    upkeep.pageArrived();
    return Object.assign(account, {
      renders,
      rendering: cloudExports.rendering,
      exporter,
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
