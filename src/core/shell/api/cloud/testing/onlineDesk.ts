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
import type { ClipRecord } from "#model/clip.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import type { Service } from "#simulators/service/index.ts";
import { RenderFarm } from "#simulators/service/renders/renderFarm.ts";
import { ampleRoom } from "../../../testing/ampleRoom.ts";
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
/** Each file has a length of its own, by which a request tells what it carries. */
const files: { clipId: string; name: string }[] = [];
const SHORTEST = 9;
const lengthOf = (clipId: string, name: string, chunks: number) =>
  SHORTEST + chunks * CHUNK + files.push({ clipId, name });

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
export async function onlineDesk({
  isFilmed = false,
  service,
}: {
  isFilmed?: boolean;
  service?: Service;
} = {}) {
  const rig = await accountRig(service);
  const folder = temporaryFolder(onTestFinished);
  rig.state.storage.chunkSizeHint = CHUNK;
  const store = new ClipStore(join(folder, "state.json"));
  await store.load();
  const vault = new ClipVault(join(folder, "Clips"), { isDeleted: () => false });
  const clips = new ClipChanges(store, vault);
  const record = async (fields: Partial<ClipRecord> = {}) => {
    const id = randomUUID();
    const file = (name: string, chunks: number) => {
      const path = join(folder, `${id} ${name}`);
      writeFileSync(path, randomBytes(lengthOf(id, name, chunks)));
      return path;
    };
    const clip = rawClip({
      id,
      rawPath: file("recording.mp4", 2),
      webcamPath: isFilmed ? file("camera.webm", 1) : undefined,
      webcamHasAudio: isFilmed,
      thumbnailPath: file("still.jpg", 0),
      recordedSize: size,
      ...fields,
    });
    await store.upsertClip(clip);
    return clip;
  };
  const clip = await record();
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
        writeThumbnail: async ({ thumbnailPath }: ClipRecord) => thumbnailPath,
        probe: async () => ({ durationSeconds: 60 }),
        async renderClip(
          ...[{ id, thumbnailPath }, , outputPath, , settings, signal]: Parameters<
            RenderService["renderClip"]
          >
        ) {
          await held;
          signal?.throwIfAborted();
          const fileBytes = lengthOf(id, "export.mp4", 1);
          writeFileSync(outputPath, randomBytes(fileBytes));
          const chosen = { ...DEFAULT_EXPORT_SETTINGS, ...settings };
          return { ...result, settings: chosen, outputPath, fileBytes, thumbnailPath };
        },
      },
      room: ampleRoom,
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
    const exporter: ClipExporter = new ClipExporter({ services, media, events, cloud: cloudExports });
    const settleWishes = () => cloudExports.settleWishes(exporter.isExporting);
    const remote = {
      attachExports() {},
      sendNews: async () => {},
      refresh: async () => {},
      dispose() {},
    } as unknown as RemoteClipLibrary;
    const upkeep = startCloudUpkeep(account, remote, renders, cloudExports.rendering, settleWishes);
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
    /** A trade has ended. */
    record,
    /** The files of a clip of which any byte has arrived at the service. */
    received: (clipId: string) => {
      const sent = rig.faults.requests("PUT /storage/uploads/:token").flatMap(({ headers, status }) => {
        const length = Number(/-\d+\/(\d+)$/.exec(headers["content-range"] ?? "")?.[1]);
        const file = files[(length - SHORTEST - 1) % CHUNK];
        return status && file?.clipId === clipId ? [file.name] : [];
      });
      return [...new Set(sent)].sort();
    },
    exported: () => store.getClip(clip.id)?.exportPath !== undefined,
  };
}
