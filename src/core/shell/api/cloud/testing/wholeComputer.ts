import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { cpSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { type DesktopApi, IPC, type RequestKey } from "#contract/desktopApi.ts";
import { RemoteClipLibrary } from "#core/cloud/index.ts";
import { sha256Of } from "#core/common/index.ts";
import { ClipChanges, ClipStore, ClipVault, LayoutStore } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import type { RenderService } from "#core/render/index.ts";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import { DEFAULT_EXPORT_SETTINGS, type ExportSettings } from "#model/exporting/exportSettings.ts";
import type { Service } from "#simulators/service/index.ts";
import { RenderFarm } from "#simulators/service/renders/renderFarm.ts";
import { ampleRoom } from "../../../testing/ampleRoom.ts";
import { registerIpc } from "../../registerIpc.ts";
import type { Services } from "../../services.ts";

const SIZE = { width: 160, height: 90 };
const PROBED = { durationSeconds: 60, ...SIZE, codec: "h264" };
const PAGE = "app://velmora/index.html";

export const RENDERED = {
  verified: PROBED,
  resolution: {
    ...{ requested: 1080, applied: 1080, ...SIZE, sourceWidth: 160, sourceHeight: 90 },
    upscaled: false,
  },
  settings: DEFAULT_EXPORT_SETTINGS,
};

export const numberedEdit = (number: number): ClipUserEdit => ({
  ...{ sourceDurationSeconds: 60, estimatedDurationSeconds: 60, updatedAt: new Date().toISOString() },
  segments: [{ start: 0, end: 60, speed: 1, kind: "context" }],
  overlays: [{ id: "a", text: `${number}`, startSeconds: 0, endSeconds: 9, position: "top" }],
});
/** An edit is known by the number in its caption; without an edit it is 0. */
export const editOf = (clip: Pick<ClipRecord, "userEdit"> | undefined): number =>
  Number(clip?.userEdit?.overlays[0]?.text ?? 0);
/** In place of pictures and sound, a video tells the edit that it shows, and whether the trader is heard. */
const videoOf = (clip: ClipRecord, { includeCameraAudio }: Partial<ExportSettings>): string =>
  `${editOf(clip)} ${clip.webcamPath && includeCameraAudio ? "voiced" : "quiet"} ${randomUUID()}`;
export const editIn = (video: { path: string } | undefined): number | undefined =>
  video && Number.parseInt(readFileSync(video.path, "utf8"), 10);

/** Has the service's cloud exports be such texts, too. */
export function renderAsTexts({ state }: Service): void {
  vi.spyOn(RenderFarm.prototype, "render").mockImplementation(async ({ clip, settings }, footage) => {
    const path = state.storage.newPath();
    const bytes = Buffer.from(videoOf(clip as ClipRecord, settings as Partial<ExportSettings>));
    writeFileSync(path, bytes);
    const final = { path, size: bytes.length, content_type: "video/mp4", checksum_sha256: sha256Of(bytes) };
    const [source, camera] =
      footage.type === "library" ? [footage.source, footage.camera] : [...footage.files.values()];
    return {
      ...{ final, result: { ...RENDERED, settings } },
      preview: state.storage.copy(source!),
      camera: camera && state.storage.copy(camera),
    } as never;
  });
}

export type WholeComputer = Awaited<ReturnType<typeof wholeComputer>>;

/** A computer with its core from the page's requests on. It begins with the files of `before`, as after a restart. */
export async function wholeComputer(
  service: Service,
  recorded: boolean | "filmed",
  before?: { folder: string },
) {
  const now = Date.now();
  const rig = await accountRig(service);
  vi.setSystemTime(now);
  const folder = temporaryFolder(onTestFinished);
  if (before) {
    cpSync(before.folder, folder, { recursive: true });
    cpSync(join(folder, "account"), rig.file(""), { recursive: true });
  }
  const store = new ClipStore(join(folder, "state.json"));
  const layouts = new LayoutStore(join(folder, "layouts.json"));
  await Promise.all([store.load(), layouts.load()]);
  const vault = new ClipVault(join(folder, "Clips"), { isDeleted: (id) => store.isClipDeleted(id) });
  const clips = new ClipChanges(store, vault);
  const write = async (path: string, text: string = randomUUID()) => {
    writeFileSync(path, text);
    return path;
  };
  if (recorded && !before) {
    const directory = temporaryFolder(onTestFinished);
    const rawPath = await write(join(directory, "recording.mp4"));
    const fragment = {
      path: await write(`${rawPath}.m4s`),
      initializationPath: await write(`${rawPath}.mp4`),
    };
    const webcamPath = recorded === "filmed" ? await write(`${rawPath}.webm`) : undefined;
    const camera = webcamPath && { webcamPath, webcamHasAudio: true };
    const segments = [{ ...fragment, startedAt: 0, endedAt: 60, durationSeconds: 60 }];
    const vault = { directory, adoptedAt: "2026", fileCount: 2, sourceBytes: 72, cameraCopied: true };
    await store.upsertClip(
      rawClip({ id: randomUUID(), rawPath, recordedSize: SIZE, segments, vault, ...camera }),
    );
  }
  const still = (_: unknown, path?: string) => write(path ?? join(folder, `${randomUUID()}.jpg`));
  const renderClip = async (...[clip, , outputPath, , settings]: Parameters<RenderService["renderClip"]>) => {
    const video = videoOf(clip, settings!);
    return { ...RENDERED, settings, outputPath: await write(outputPath, video), fileBytes: video.length };
  };
  const renderer = {
    probe: async () => PROBED,
    probeClipSource: async () => PROBED,
    createClipThumbnail: still,
    materializeClipPreview: async ({ id }: ClipRecord, path: string) => ({ path: await write(path, id) }),
    writeThumbnail: (clip: ClipRecord, _: unknown, path?: string) => still(clip, path),
    runFfmpegCapture: async (args: string[]) => ({ code: 0, path: await write(args.at(-1)!) }),
    renderClip,
    renderClipWithLayout: renderClip,
  };
  Object.assign(rig.library, {
    renderer,
    getClip: (id: string) => store.getClip(id),
    getLayout: (id: string) => layouts.getLayout(id),
    changeClip: (id: string, change: Parameters<typeof clips.apply>[1]) => clips.apply(id, change),
  });
  const account = await rig.launch(service.environment, undefined, !before);
  clips.on("changed", ({ id }) => account.cloud.noteChange(id));

  const answers = new Map<string, (frame: object, args: unknown[]) => Promise<unknown>>();
  const told: string[] = [];
  const part = (members = {}) => Object.assign(new EventEmitter(), { setSettings() {}, ...members });
  const remote = new RemoteClipLibrary({
    ...{ account, store, clips, layouts, room: ampleRoom },
    renderer: renderer as never,
  });
  const services = {
    ...{ store, layouts, vault, clips, account, renderer, remote },
    shell: { info: { version: "1", platform: "linux", packaged: false } },
    mainWindow: {
      current: {
        isVisible: () => true,
        send(_: string, { type, payload }: { type: string; payload: { level: string; message: string } }) {
          if (type === "notice" && /warning|error/.test(payload.level)) told.push(payload.message);
        },
      },
      handle: (channel: string, answer: (frame: object, args: unknown[]) => Promise<unknown>) => {
        answers.set(channel, answer);
        return () => {};
      },
    },
    controller: part({ releaseDeletedClips: async () => {} }),
    backend: part(),
    reconciler: part({ lastReport() {} }),
    room: ampleRoom,
  } as unknown as Services;
  /** What the application does by itself every minute. */
  const upkeep: (() => void)[] = [];
  const intervals = vi.spyOn(globalThis, "setInterval").mockImplementation(((work: () => void) => {
    upkeep.push(work);
    return { unref() {} };
  }) as never);
  const unregister = registerIpc(services, { packaged: false, pageAddress: PAGE });
  intervals.mockRestore();

  const end = async () => {
    unregister();
    await Promise.all([store.close(), account.dispose()]);
    // A process that has ended asks for nothing more.
    account.api.call = () => new Promise(() => {});
  };
  const keep = () => cpSync(rig.file(""), join(folder, "account"), { recursive: true });
  return {
    account,
    store,
    told,
    get clip() {
      return store.getClips()[0];
    },
    send: account.send,
    signIn: account.signIn,
    request: <Key extends RequestKey>(key: Key, ...args: Parameters<DesktopApi[Key]>) =>
      answers.get(IPC[key])!({ topLevel: true, url: PAGE }, args) as ReturnType<DesktopApi[Key]>,
    async look() {
      for (const work of upkeep) work();
      // A listing that ran already may have passed the news.
      await Promise.all([account.cloud.reconcile(), remote.refresh(true).catch(() => {})]);
    },
    end,
    /** What a killed process had not written is lost. */
    async restart(how: "quit" | "kill") {
      if (how === "quit") await end();
      keep();
      const next = await wholeComputer(service, recorded, { folder });
      if (how === "kill") void end();
      return next;
    },
  };
}
