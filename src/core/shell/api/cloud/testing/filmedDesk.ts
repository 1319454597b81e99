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
 * A computer with a clip that was filmed with a camera, beside the service. Random bytes stand in for all videos; `start`
 * launches the application, and `quit` ends it whatever it waits for.
 */
export async function filmedDesk() {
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
    webcamPath: file("camera.webm", CHUNK),
    thumbnailPath: file("a.jpg", 9),
    recordedSize: size,
  });
  await store.upsertClip(clip);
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
    return { final: made(), preview: made(), camera: made(), result } as never;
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
      vault,
      account,
      renderer: {
        writeThumbnail: async () => clip.thumbnailPath,
        probe: async () => ({ durationSeconds: 60 }),
        async renderClip(...[, , outputPath]: Parameters<RenderService["renderClip"]>) {
          writeFileSync(outputPath, randomBytes(CHUNK));
          return { ...result, settings: DEFAULT_EXPORT_SETTINGS, outputPath, fileBytes: CHUNK };
        },
      },
      previews: { makeRoomFor: async () => {} },
      layouts: { getLayout: () => undefined },
      controller: { setSettings() {} },
      shell: { info: { version: "1", platform: "linux" } },
    } as unknown as Services;
    const events = { send() {}, notify() {} } as unknown as PageEvents;
    const media = new ClipMedia(services, events);
    const exportHere: ClipExporter["export"] = (id, request) => exporter.export(id, request);
    const parts = { media, projects: new ProjectStates(services, events), exportHere };
    const cloudExports = new CloudExports(services, account, events, parts);
    const exporter: ClipExporter = new ClipExporter(services, media, events, cloudExports);
    const remote = { refresh: async () => {}, dispose() {} } as unknown as RemoteClipLibrary;
    const settleWishes = () => cloudExports.settleWishes(exporter.isExporting);
    const upkeep = startCloudUpkeep(account, remote, cloudExports.renders, settleWishes);
    upkeep.pageArrived();
    return Object.assign(account, {
      ...exportRequests(services, events, exporter),
      renders: cloudExports.renders,
      rendering: cloudExports.rendering,
      exporter,
      async quit() {
        media.work.stopAll();
        upkeep.stop();
        await account.dispose();
        // A process that has ended asks for nothing more.
        account.api.call = () => new Promise(() => {});
      },
    });
  }
  return { ...rig, clip, store, start };
}
