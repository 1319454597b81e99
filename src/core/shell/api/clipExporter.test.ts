import { mkdir, mkdtemp, readdir, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopEvent } from "#contract/desktopApi.ts";
import { CloudRenderFallback } from "#core/cloud/index.ts";
import { CloudRenderFailure } from "#core/cloud/project/failures.ts";
import { FULL_DISK } from "#core/common/index.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import type { RenderResult, RenderService } from "#core/render/index.ts";
import type { ClipRecord, ClipUserEdit, SegmentRef } from "#model/clip.ts";
import { withCarriedEdit } from "#model/editing/laterFootage.ts";
import { TAKEN_OUT } from "#model/effectiveEdit.ts";
import { clipNeedsExport } from "#model/exporting/exportFreshness.ts";
import { DEFAULT_EXPORT_SETTINGS, type ExportSettings } from "#model/exporting/exportSettings.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import { ampleRoom } from "../testing/ampleRoom.ts";
import { ClipExporter } from "./clipExporter.ts";
import { ClipMedia } from "./clipMedia.ts";
import type { CloudExports } from "./cloud/cloudExports.ts";
import type { PageEvents } from "./pageEvents.ts";
import { exportRequests } from "./requests/exportRequests.ts";
import type { Services } from "./services.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "velmora-exporter-"));
});
afterEach(() => removeFolder(folder));

async function footage(count: number): Promise<SegmentRef[]> {
  const segments = [...Array(count).keys()].map((index) => ({
    path: join(folder, `${index}.m4s`),
    initializationPath: join(folder, "init.mp4"),
    startedAt: index,
    endedAt: index + 1,
    durationSeconds: 1,
  }));
  for (const { path, initializationPath } of segments)
    await Promise.all([path, initializationPath].map((file) => writeFile(file, "media")));
  return segments;
}

const trade = (segments: SegmentRef[]): ClipRecord => ({
  id: "0b8f2a34-5a0e-4c8e-9d2b-1c2d3e4f5a6b",
  symbol: "ES",
  side: "long",
  quantity: 1,
  openedAt: "2126-09-04T14:00:00.000Z",
  closedAt: "2126-09-04T14:03:22.123Z",
  durationSeconds: segments.length,
  segments,
  hasGaps: false,
  template: "clean",
  markers: [],
  status: "raw",
});

const EDIT: ClipUserEdit = {
  sourceDurationSeconds: 1,
  estimatedDurationSeconds: 1,
  segments: [{ start: 0, end: 1, speed: 1, kind: "context" }],
  overlays: [],
  updatedAt: "2126-09-04T15:00:00.000Z",
};

const [PLAIN] = BUILT_IN_LAYOUTS;
const CROP = { x: 0, y: 0.1, width: 1, height: 0.9, framedIn: { width: 1600, height: 900 } };
const CROPPED = {
  ...PLAIN!,
  id: "cropped",
  elements: PLAIN!.elements.map((each) => ({ ...each, crop: CROP })),
};
const LAYOUTS = [...BUILT_IN_LAYOUTS, CROPPED];

/** The real library; only the rendering itself is stood in for, and ends when the test says so. */
async function setUp(cloud?: CloudExports, account?: object) {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const store = new ClipStore(join(folder, "state.json"));
  await store.load();
  const vault = new ClipVault(join(folder, "Clips"), { isDeleted: (id) => store.isClipDeleted(id) });
  const renders: {
    clip: ClipRecord;
    settings: Partial<ExportSettings>;
    signal: AbortSignal;
    outputPath: string;
    finish: (flaws?: object) => Promise<void>;
    fail: (why?: string, code?: string) => void;
  }[] = [];
  const renderClip = (...[clip, , outputPath, , settings, signal]: Parameters<RenderService["renderClip"]>) =>
    new Promise<RenderResult>((resolve, reject) => {
      const write = async () => {
        await mkdir(dirname(outputPath), { recursive: true });
        await writeFile(outputPath, "video");
      };
      const finish = async (flaws?: object) => {
        await write();
        resolve({
          outputPath,
          estimatedDurationSeconds: 1,
          verified: { durationSeconds: 1, width: 1920, height: 1080, codec: "h264" },
          resolution: {
            requested: 1080,
            applied: 1080,
            width: 1920,
            height: 1080,
            sourceWidth: 1920,
            sourceHeight: 1080,
            upscaled: false,
          },
          settings: { ...DEFAULT_EXPORT_SETTINGS },
          fileBytes: 5,
          pipeline: "legacy",
          ...flaws,
        });
      };
      const fail = async (why = "ffmpeg gave up", code?: string) => {
        await write();
        reject(Object.assign(new Error(why), { code }));
      };
      renders.push({ clip, settings: settings!, signal: signal!, outputPath, finish, fail });
    });
  const revealed: string[] = [];
  const services = {
    store,
    account,
    clips: new ClipChanges(store, vault),
    vault,
    room: ampleRoom,
    renderer: {
      renderClip,
      renderClipWithLayout: renderClip,
      probeClipSource: async () => ({ width: 1920, height: 1080 }),
    },
    layouts: {
      getLayout: (wanted: string) => LAYOUTS.find(({ id }) => id === wanted),
      getLayouts: () => LAYOUTS,
    },
    shell: { info: { platform: "linux" }, revealInFolder: (path: string) => revealed.push(path) },
  } as unknown as Services;
  const told: DesktopEvent[] = [];
  const events = {
    send: (event: DesktopEvent) => told.push(event),
    notify: (payload: object) => told.push({ type: "notice", payload } as DesktopEvent),
  } as unknown as PageEvents;
  const media = new ClipMedia(services, events);
  /** What another computer saves, until an export asks for it. */
  const elsewhere = { save: async () => {} };
  const latest = { bring: () => elsewhere.save() };
  const exporter = new ClipExporter({ services, media, events, cloud, latest });
  const capture = async (recorded: ClipRecord) => {
    const clip: ClipRecord = { ...recorded, awaitsExport: true };
    await store.upsertClip(clip);
    exporter.followCapture({ type: "clip-updated", payload: clip });
  };
  const notices = () => told.flatMap((event) => (event.type === "notice" ? event.payload.title : []));
  return {
    store,
    clips: services.clips,
    vault,
    media,
    exporter,
    elsewhere,
    renders,
    capture,
    notices,
    revealed,
  };
}
const started = (renders: unknown[], count: number) => expect.poll(() => renders).toHaveLength(count);

test("every trade is exported as soon as it is recorded, and at the next start when Velmora was quit before", async () => {
  const { store, exporter, renders, capture } = await setUp();
  const segments = await footage(1);
  await store.upsertClip({ ...trade(segments), id: "left raw" });
  for (const id of ["first", "second"]) await capture({ ...trade(segments), id });
  await store.upsertClip({ ...trade(segments), id: "at the quit", awaitsExport: true });
  await started(renders, 2);
  for (const { finish } of renders) await finish();
  const statuses = () =>
    store
      .getClips()
      .map(({ id, status }) => `${id}: ${status}`)
      .sort();
  await expect.poll(statuses).toEqual(["at the quit: raw", "first: ready", "left raw: raw", "second: ready"]);
  exporter.exportLeftBehind();
  await started(renders, 3);
  await renders[2]!.finish();
  await expect
    .poll(statuses)
    .toEqual(["at the quit: ready", "first: ready", "left raw: raw", "second: ready"]);
});

test("of a long trade an export needs only the room of what it plays, and has no more previews deleted", async () => {
  const forVideo = vi.spyOn(ampleRoom, "forVideo");
  const { exporter, store, renders } = await setUp();
  await store.upsertClip({ ...trade(await footage(7)), userEdit: { ...EDIT, sourceDurationSeconds: 20 } });
  const exported = exporter.export(trade([]).id, {});
  await started(renders, 1);
  await renders[0]!.finish();
  await exported;
  expect(forVideo.mock.lastCall![0]).toBeCloseTo((8 * "media".length) / 20);
});

test("a video without a still leaves none of an earlier one, which a post would take for its poster", async () => {
  const { store, renders, capture } = await setUp();
  await capture({ ...trade(await footage(1)), id: "c", thumbnailPath: "earlier.jpg" });
  await started(renders, 1);
  await renders[0]!.finish();
  await expect.poll(() => store.getClip("c")).toMatchObject({ status: "ready", thumbnailPath: undefined });
});

test("by itself a clip is exported as its edit has it, and in the default layout only while nobody has edited it", async () => {
  const { store, renders, capture } = await setUp();
  const [standard, chosen] = BUILT_IN_LAYOUTS.map(({ id }) => id);
  await store.updateSettings({ defaultLayoutId: standard });
  const clip = trade(await footage(1));
  await capture({ ...clip, id: "untouched" });
  await capture({ ...clip, id: "in no layout", userEdit: EDIT });
  await capture({ ...clip, id: "chosen late" });
  await store.upsertClip({
    ...store.getClip("chosen late")!,
    userEdit: { ...EDIT, selectedLayoutId: chosen },
  });
  await started(renders, 3);
  for (const { finish } of renders) await finish();
  const shown = () =>
    Object.fromEntries(store.getClips().map(({ id, lastExport }) => [id, lastExport?.layoutId]));
  await expect.poll(shown).toEqual({ untouched: standard, "in no layout": null, "chosen late": chosen });
});

test("an export shows the edit that another computer has saved since, in its layout unless another was chosen for this export, as that looks now", async () => {
  const { store, exporter, elsewhere, renders } = await setUp();
  const [before, after, chosen] = BUILT_IN_LAYOUTS;
  const clip = { ...trade(await footage(1)), userEdit: { ...EDIT, selectedLayoutId: before!.id } };
  const newer = { ...EDIT, updatedAt: "2126-09-04T16:00:00.000Z", selectedLayoutId: after!.id };
  elsewhere.save = () => store.upsertClip({ ...store.getClip(clip.id)!, userEdit: newer });
  const shown = [];
  for (const layout of [before, chosen]) {
    await store.upsertClip(clip);
    const asSeenBefore = { ...layout!, updatedAt: "2020-01-01T10:00:00.000Z" };
    const exporting = exporter.export(clip.id, { layout: asSeenBefore });
    await started(renders, shown.length + 1);
    await renders.at(-1)!.finish();
    const { layoutId, madeFrom } = (await exporting).lastExport!;
    shown.push([layoutId, madeFrom!.edit, madeFrom!.layout]);
  }
  expect(shown).toEqual([
    [after!.id, newer.updatedAt, after!.updatedAt],
    [chosen!.id, newer.updatedAt, chosen!.updatedAt],
  ]);
});

test.each([
  ["shows the edit that was on the screen, not the one that is made while another computer is asked", true],
  ["after a trade shows the newest edit", false],
])("an export %s", async (_, isPressed) => {
  const { store, clips, exporter, elsewhere, renders } = await setUp();
  const clip = { ...trade(await footage(1)), userEdit: EDIT };
  await store.upsertClip(clip);
  const later = { ...EDIT, updatedAt: "2126-09-04T16:00:00.000Z" };
  elsewhere.save = async () => {
    exporter.keepAsked(clip.id);
    await clips.apply(clip.id, () => ({ userEdit: later, template: "vertical" }));
  };
  const trigger = isPressed ? "manual" : "automatic";
  const exporting = exporter.export(clip.id, { trigger, edit: EDIT.updatedAt });
  await started(renders, 1);
  await renders[0]!.finish();
  const { userEdit, template, lastExport } = await exporting;
  expect(renders[0]!.clip.userEdit).toEqual(isPressed ? EDIT : later);
  expect([userEdit, template, lastExport!.madeFrom!.edit]).toEqual([
    later,
    "vertical",
    renders[0]!.clip.userEdit!.updatedAt,
  ]);
  await expect(exporter.export(clip.id, { edit: EDIT.updatedAt })).rejects.toThrow("edited meanwhile");
});

test("an automatic cloud export that a quit cuts off is made at the next start, once the sign-in is known", async () => {
  const state = {
    async hydrate() {
      session.accountId = "ada";
    },
  };
  const session = { accountId: null as string | null };
  const exportedBy: (string | null)[] = [];
  const cloud = {
    renders: { hasPending: async () => false },
    export: () => new Promise(() => exportedBy.push(session.accountId)),
  } as unknown as CloudExports;
  const account = { session, state, cloud: { view: () => ({}) } };
  const { store, exporter, capture } = await setUp(cloud, account);
  await store.updateSettings({ cloudRenderingEnabled: true });
  await capture(trade(await footage(1)));
  await expect.poll(() => exportedBy).toEqual(["ada"]);
  const [cutOff] = store.getClips();
  expect(cutOff).toMatchObject({ status: "rendering", awaitsExport: true });
  await store.upsertClip({ ...cutOff!, id: "at the next start", status: "failed" });
  session.accountId = null;
  exporter.exportLeftBehind();
  await expect.poll(() => exportedBy).toEqual(["ada", "ada"]);
});

test("a trade that found no room on the disk is exported later", async () => {
  const { store, exporter, renders, capture, notices } = await setUp();
  await capture(trade(await footage(1)));
  await started(renders, 1);
  exporter.exportLeftBehind();
  renders[0]!.fail("No room", FULL_DISK);
  await expect.poll(notices).toContain("Automatic export failed");
  expect(store.getClips()).toMatchObject([{ status: "failed", failureReason: "No room" }]);
  exporter.exportLeftBehind();
  await started(renders, 2);
  await renders[1]!.finish();
  await expect.poll(() => store.getClips()[0]).toMatchObject({ status: "ready", awaitsExport: undefined });
});

test("a video is to be looked at where its window was too small for what the layout crops away, until somebody has", async () => {
  const { store, exporter, renders, capture } = await setUp();
  const segments = await footage(1);
  await store.updateSettings({ defaultLayoutId: CROPPED.id });
  const awaitsLook = (id: string) => store.getClip(id)!.awaitsLook ?? false;
  for (const [index, height] of [900, 450, 90].entries()) {
    const id = `${height}`;
    await capture({ ...trade(segments), id, windowSizes: [{ width: (height * 16) / 9, height }] });
    await started(renders, index + 1);
    await renders[index]!.finish();
    await expect.poll(() => store.getClip(id)?.status).toBe("ready");
  }
  expect(["900", "450", "90"].map(awaitsLook)).toEqual([false, false, true]);
  await store.upsertClip({
    ...store.getClip("90")!,
    awaitsLook: undefined,
    lookedAt: new Date().toISOString(),
  });
  const again = exporter.export("90", { trigger: "manual", layout: CROPPED });
  await started(renders, 4);
  await renders[3]!.finish();
  expect((await again).awaitsLook).toBeUndefined();
});

test("what waits on a drive that is away is exported once that is back, and not called lost", async () => {
  const { store, vault, exporter, renders, notices } = await setUp();
  const recorded = trade(await footage(1));
  const { clip } = await vault.adopt(recorded);
  const merged = { ...clip, id: "merged", segments: [], rawPath: join(clip.vault!.directory, "preview.mp4") };
  await store.upsertClip({ ...clip, awaitsExport: true });
  await store.upsertClip(merged);
  const away = join(folder, "away");
  await rename(vault.root(), away);
  await expect(exporter.export(merged.id, {})).rejects.toThrow("If it lies on a drive");
  exporter.exportLeftBehind();
  await expect.poll(notices).toContain("Automatic export failed");
  await rename(away, vault.root());
  exporter.exportLeftBehind();
  await started(renders, 1);
  await renders[0]!.finish();
  await expect.poll(() => store.getClip(clip.id)).toMatchObject({ status: "ready" });
});

test("what waited is not exported once automatic exports are off, nor later", async () => {
  const { store, exporter, renders } = await setUp();
  await store.upsertClip({ ...trade(await footage(1)), awaitsExport: true });
  await store.updateSettings({ autoExportEnabled: false });
  exporter.exportLeftBehind();
  await expect.poll(() => store.getClips()[0]).toMatchObject({ awaitsExport: undefined });
  expect(renders).toEqual([]);
});

test("footage that lands during an automatic export is exported too", async () => {
  const { store, renders, capture, notices } = await setUp();
  const segments = await footage(3);
  await capture(trade(segments.slice(0, 1)));
  await started(renders, 1);
  await capture(trade(segments));
  await renders[0]!.finish();
  await started(renders, 2);
  expect(renders[1]!.clip.segments).toHaveLength(3);
  expect(renders[1]!.outputPath).toMatch(/ES-2126-09-04T14-03-22-123Z-clean-2-1080p\.mp4$/);
  await renders[1]!.finish();
  await expect.poll(() => notices().filter((title) => title === "Clip saved")).toHaveLength(2);
  expect(store.getClips()).toMatchObject([{ status: "ready", exportPath: renders[1]!.outputPath }]);
});

/** An account that notes which exports are awaited, by clip. */
function accountThatWaits() {
  const awaited = new Map<string, string>();
  const account = {
    session: { accountId: "ada" },
    state: {
      hydrate: async () => {},
      ownerOfClips: "ada",
      refusalOfClips: () => null,
      isNewClip: () => false,
    },
    activity: { recordExport: async () => {} },
    cloud: {
      view: () => ({}),
      awaitedExports: async () => [...awaited],
      awaitExport: async (id: string, revision: string) => void awaited.set(id, revision),
      giveUpExport: async (id: string, revision: string) =>
        void (awaited.get(id) === revision && awaited.delete(id)),
      journal: { load: async () => {} },
      takesUnasked: () => false,
    },
  };
  return { account, awaited };
}

test("what the trader asks for takes the place of the automatic export, and the upload that was to follow that one", async () => {
  const { account, awaited } = accountThatWaits();
  const { store, exporter, renders, capture, notices } = await setUp(undefined, account);
  const clip = trade(await footage(3));
  await capture(clip);
  await started(renders, 1);
  const uploading = exporter.export(clip.id, { share: "upload" });
  await expect.poll(() => awaited.size).toBe(1);

  await store.upsertClip({ ...store.getClip(clip.id)!, userEdit: EDIT });
  const asked = exporter.export(clip.id, {});
  await expect.poll(() => renders[0]!.signal.aborted).toBe(true);
  await renders[0]!.fail("aborted");
  await started(renders, 2);
  await expect(exporter.export(clip.id, {})).rejects.toThrow("This clip is already rendering.");
  expect(awaited.get(clip.id)).toBe(store.getClip(clip.id)!.renderRevision);
  await renders[1]!.finish();
  const exported = await asked;
  expect(exported).toMatchObject({ status: "ready", lastExport: { madeFrom: { edit: EDIT.updatedAt } } });
  expect(await uploading).toEqual(exported);
  expect(notices()).not.toContain("Automatic export failed");
  expect(renders).toHaveLength(2);
});

test("nothing waits any more for an export that could not begin", async () => {
  const { account, awaited } = accountThatWaits();
  const { store, exporter } = await setUp(undefined, account);
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const layout = { ...BUILT_IN_LAYOUTS[0]!, id: "deleted" };
  await expect(exporter.export(clip.id, { layout, share: "post" })).rejects.toThrow("no longer exists");
  expect(awaited.size).toBe(0);
});

test("no two videos have one name, also when they are gathered in one folder", async () => {
  const { store, exporter, renders } = await setUp();
  const clip = trade(await footage(1));
  const merge = { mergedAt: "2126-09-05T08:00:00.000Z", join: "copy" as const, parts: [] };
  await store.upsertClip(clip);
  await store.upsertClip({ ...clip, id: "merged", merge });
  const names = [];
  for (const id of [clip.id, clip.id, "merged"]) {
    const exporting = exporter.export(id, {});
    await started(renders, names.length + 1);
    await renders.at(-1)!.finish();
    const { exportPath } = await exporting;
    names.push(basename(exportPath!));
    await rename(exportPath!, join(folder, basename(exportPath!)));
  }
  expect(names).toEqual([
    "ES-2126-09-04T14-03-22-123Z-clean-1080p.mp4",
    "ES-2126-09-04T14-03-22-123Z-clean-2-1080p.mp4",
    "ES-2126-09-05T08-00-00-000Z-clean-1080p.mp4",
  ]);
});

test("an export's choices hold for the next one and for automatic ones, but silence no other clip", async () => {
  const { store, clips, exporter, renders, capture } = await setUp();
  const account = { session: { accountId: "ada" }, cloud: { view: () => ({}) } };
  const services = { store, clips, account, controller: { setSettings() {} } } as unknown as Services;
  const muted = { ...trade(await footage(1)), webcamHasAudio: true };
  await store.upsertClip(muted);
  const choices = { resolution: 2160, allowUpscale: true, includeCameraAudio: false } as const;
  const page = { send() {} } as unknown as PageEvents;
  const exporting = exportRequests(services, page, exporter).renderClip(muted.id, "clean", choices);
  await started(renders, 1);
  expect(renders[0]!.settings).toMatchObject(choices);
  expect(store.getSettings().postingAccountId).toBe("ada");
  await renders[0]!.finish();
  await exporting;
  await capture({ ...trade(await footage(1)), id: "next", webcamHasAudio: true });
  await started(renders, 2);
  expect(renders[1]!.settings).toMatchObject({ ...choices, includeCameraAudio: true });
});

test("a new version of a clip's video has the size that was chosen for it, or else the one that is chosen now", async () => {
  const { store, exporter, renders, capture } = await setUp();
  const clip = trade(await footage(1));
  const sizeOfNext = async (settings?: Partial<ExportSettings>) => {
    const exporting = renders.length > 0 && exporter.export(clip.id, { settings });
    await started(renders, renders.length + 1);
    const next = renders.at(-1)!;
    await next.finish({ settings: next.settings });
    await exporting;
    await expect.poll(() => store.getClip(clip.id)?.status).toBe("ready");
    return next.settings.resolution;
  };
  await capture(clip);
  expect(await sizeOfNext()).toBe(1080);
  for (const resolution of [1440, 2160] as const) {
    await store.updateSettings({ exportSettings: { resolution } });
    expect(await sizeOfNext()).toBe(resolution);
  }
  expect(await sizeOfNext({ resolution: 1080 })).toBe(1080);
  expect(await sizeOfNext()).toBe(1080);
});

test("whether the trader is heard belongs to the clip's edit, also when the export that said so fails or its footage grows", async () => {
  const { store, clips, exporter, renders } = await setUp();
  const services = { store, clips, controller: { setSettings() {} } } as unknown as Services;
  const { renderClip } = exportRequests(services, { send() {} } as unknown as PageEvents, exporter);
  const clip = { ...trade(await footage(1)), webcamPath: "/camera.webm", webcamHasAudio: true };
  await store.upsertClip(clip);
  for (const includeCameraAudio of [false, true]) {
    const asked = renderClip(clip.id, "clean", { includeCameraAudio });
    await started(renders, renders.length + 1);
    renders.at(-1)!.fail();
    await expect(asked).rejects.toThrow();
    await clips.apply(clip.id, (latest) => withCarriedEdit(latest, { ...latest, autoEdit: clip.autoEdit }));
    const next = exporter.export(clip.id, {});
    await started(renders, renders.length + 1);
    expect(renders.at(-1)!.settings).toMatchObject({ includeCameraAudio });
    await renders.at(-1)!.finish({ settings: renders.at(-1)!.settings });
    expect(clipNeedsExport(await next, BUILT_IN_LAYOUTS)).toBe(false);
  }
});

test.each([false, true])(
  "in a library of schema 4, the next version of a clip's video has the voice if the last one has: %s",
  async (includeCameraAudio) => {
    const { store, exporter, renders } = await setUp();
    const lastExport = { settings: { ...DEFAULT_EXPORT_SETTINGS, includeCameraAudio } };
    const clip = { ...trade(await footage(1)), lastExport: lastExport as ClipRecord["lastExport"] };
    await store.upsertClip(clip);
    void exporter.export(clip.id, {}).catch(() => {});
    await started(renders, 1);
    expect(renders[0]!.settings.includeCameraAudio).toBe(includeCameraAudio);
  },
);

test("a camera that was placed in one layout, without a note of its canvas, keeps its proportions in the file of another", async () => {
  const { store, exporter, renders } = await setUp();
  const frame = { x: 0, y: 0.5, width: 0.64, height: 0.36 };
  const userEdit = {
    ...EDIT,
    selectedLayoutId: "builtin-mobile-vertical",
    webcam: { startSeconds: 0, endSeconds: 1, placement: { frame } },
  };
  const clip = { ...trade(await footage(1)), webcamPath: join(folder, "camera.mp4"), userEdit };
  await store.upsertClip(clip);
  const layout = BUILT_IN_LAYOUTS.find(({ aspect }) => aspect === "square")!;
  const exporting = exporter.export(clip.id, { layout });
  await started(renders, 1);
  expect(renders[0]!.clip.userEdit!.webcam!.placement!.frame).toMatchObject({ width: 0.36, height: 0.36 });
  await renders[0]!.finish();
  await exporting;
});

test("the preview of an export says that a downloaded recording has been deleted", async () => {
  const { store, exporter } = await setUp();
  const rawPath = join(folder, "deleted.mp4");
  const cloudSource = { accountId: "ada", remote: true, downloadState: "ready" } as const;
  const clip = { ...trade([]), rawPath, cloudSource, recordedSize: { width: 1920, height: 1080 } };
  await store.upsertClip(clip);
  const { previewExportPlan } = exportRequests({ store } as Services, {} as PageEvents, exporter);
  await expect(previewExportPlan(clip.id)).rejects.toThrow(
    "This clip has no recorded video segments on disk",
  );
});

test("quitting ends an export, and leaves it to the next start to tell of it", async () => {
  const { store, media, exporter, renders } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exporting = exporter.export(clip.id, {});
  exporting.catch(() => {});
  await started(renders, 1);
  media.work.stopAll();
  expect(renders[0]!.signal.aborted).toBe(true);
  await renders[0]!.fail();
  await expect(exporting).rejects.toThrow();
  expect(store.getClip(clip.id)).toMatchObject({ status: "rendering" });
});

test("an automatic export that quitting cut off begins again at the next start, and only once", async () => {
  const before = await setUp();
  await before.capture(trade(await footage(1)));
  await started(before.renders, 1);
  before.media.work.stopAll();
  await before.renders[0]!.fail();
  await before.store.settled();

  const { store, exporter, renders } = await setUp();
  exporter.exportLeftBehind();
  await started(renders, 1);
  await renders[0]!.finish();
  await expect.poll(() => store.getClips()).toMatchObject([{ status: "ready", awaitsExport: undefined }]);
});

test("the finished file is shown and its size told only to whoever chose one", async () => {
  const { store, exporter, renders, capture, notices, revealed } = await setUp();
  await store.updateSettings({ exportSettings: { revealWhenDone: true } });
  const clip = trade(await footage(1));
  const resolution = { upscaled: true, note: "Only 640x480 was recorded." };
  const flaws = { resolution, lostFootage: [{ start: 1, end: 2 }], warnings: ["No camera."] };
  await capture(clip);
  await started(renders, 1);
  await renders[0]!.finish(flaws);
  await expect.poll(() => notices().slice(-2)).toEqual(["Clip saved", "Some footage is missing"]);
  expect(revealed).toEqual([]);
  const exporting = exporter.export(clip.id, { settings: { resolution: 1080 } });
  await started(renders, 2);
  await renders[1]!.finish(flaws);
  await exporting;
  expect(notices().slice(-3)).toEqual(["Clip saved", "This export was scaled up", "Some footage is missing"]);
  expect(revealed).toEqual([renders[1]!.outputPath]);
});

test.each(["finish", "fail"] as const)(
  "a clip deleted before its export can %s stays deleted, and so does its folder",
  async (end) => {
    const { store, vault, exporter, renders } = await setUp();
    const clip = trade(await footage(1));
    await store.upsertClip(clip);
    const exporting = exporter.export(clip.id, {});
    exporting.catch(() => {});
    await started(renders, 1);
    await store.removeClip(clip.id);
    await vault.remove(clip.id);
    await renders[0]![end]();
    await expect(exporting).rejects.toThrow("That clip is no longer in the library.");
    expect(store.getClips()).toEqual([]);
    expect(await readdir(vault.root())).toEqual([]);
  },
);

test("a clip is exported once at a time, and a failed export says why", async () => {
  const { store, exporter, renders } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exporting = exporter.export(clip.id, {});
  exporting.catch(() => {});
  await expect(exporter.export(clip.id, {})).rejects.toThrow("This clip is already rendering.");
  await started(renders, 1);
  await renders[0]!.fail();
  await expect(exporting).rejects.toThrow("ffmpeg gave up");
  expect(store.getClip(clip.id)).toMatchObject({ status: "failed", failureReason: "ffmpeg gave up" });
});

test("an export that fails on a full disk does not stay rendering, and keeps its own reason", async () => {
  const { store, clips, exporter, renders } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exporting = exporter.export(clip.id, {});
  exporting.catch(() => {});
  await started(renders, 1);
  const told = vi.fn();
  clips.on("changed", told);
  vi.spyOn(store, "flush").mockRejectedValue(new Error("No room for the library."));
  await renders[0]!.fail();
  await expect(exporting).rejects.toThrow("ffmpeg gave up");
  expect(told.mock.calls).toMatchObject([[{ status: "failed", failureReason: "ffmpeg gave up" }]]);
});

test("what the last exit cut off is cleared away, and no finished export", async () => {
  const { store, vault, exporter } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exports = vault.exportsDirectoryFor(clip);
  await mkdir(exports, { recursive: true });
  for (const name of ["ES.mp4", ".ES-2-4711-17.tmp.mp4"]) await writeFile(join(exports, name), "video");
  await exporter.clearInterrupted();
  expect(await readdir(exports)).toEqual(["ES.mp4"]);
});

test("an export folder that cannot be opened is not called full", async () => {
  const { store, vault, exporter } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exports = vault.exportsDirectoryFor(clip);
  await mkdir(dirname(exports), { recursive: true });
  await writeFile(exports, "not a folder");
  await expect(exporter.export(clip.id, {})).rejects.toThrow(`Velmora could not write to ${exports}: `);
});

test("a clip whose drive was taken away is exported once that is back", async () => {
  const { store, vault, exporter, renders } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const first = exporter.export(clip.id, {});
  await started(renders, 1);
  await renders[0]!.finish();
  await first;
  const away = join(folder, "away");
  await rename(vault.root(), away);
  await expect(exporter.export(clip.id, {})).rejects.toThrow("If it lies on a drive");
  await rename(away, vault.root());
  const again = exporter.export(clip.id, {});
  await started(renders, 2);
  await renders[1]!.finish();
  expect(await again).toMatchObject({ status: "ready", failureReason: undefined });
});

test("on a full disk an export tells of the disk, not of the choices that it was to remember", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { store, exporter } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  vi.spyOn(store, "flush").mockRejectedValue(new Error("ENOSPC: no space left on device, write"));
  const services = { store, controller: { setSettings() {} } } as unknown as Services;
  const page = { send() {} } as unknown as PageEvents;
  const exporting = exportRequests(services, page, exporter).renderClip(clip.id, "clean", {
    quality: "fast",
  });
  await expect(exporting).rejects.toThrow("ENOSPC");
  expect(store.getSettings().exportSettings).toMatchObject({ quality: "fast" });
});

test("a file is known not to show an edit that was saved while it was made, whatever the time of that edit", async () => {
  const { store, exporter, renders } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const isOutdated = async (meanwhile: Partial<ClipRecord>) => {
    const exporting = exporter.export(clip.id, {});
    await started(renders, renders.length + 1);
    await store.upsertClip({ ...store.getClip(clip.id)!, ...meanwhile });
    await renders.at(-1)!.finish();
    return clipNeedsExport(await exporting, BUILT_IN_LAYOUTS);
  };
  const ofSlowClock: ClipUserEdit = { ...EDIT, aspect: "1:1", updatedAt: "2025-01-01T00:00:00.000Z" };
  expect([await isOutdated({ userEdit: ofSlowClock }), await isOutdated({})]).toEqual([true, false]);
});

test("what is saved while the footage is copied and rendered survives the export", async () => {
  const { store, exporter, renders, notices } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exporting = exporter.export(clip.id, {});
  await store.upsertClip({ ...clip, quantity: 7 });
  await started(renders, 1);
  expect(renders[0]!.clip).toMatchObject({ quantity: 7, vault: { fileCount: 2 } });
  await store.upsertClip({ ...store.getClip(clip.id)!, symbol: "MES" });
  await renders[0]!.finish();
  expect(await exporting).toMatchObject({
    symbol: "MES",
    quantity: 7,
    status: "ready",
    verified: { width: 1920 },
  });
  expect(notices()).toEqual(["ES now has a folder of its own", "Rendering on this PC", "Clip saved"]);
});

const cancelledInCloud = {
  renders: { hasPending: async () => false, isSaved: async () => false },
  export: () => Promise.reject(new CloudRenderFailure("withdrawn", "Cloud export cancelled.")),
} as unknown as CloudExports;

test.each([
  ["raw", undefined],
  ["ready", "/earlier.mp4"],
])(
  "a cloud export that its own user cancels is no failure to be told of, and leaves the clip %s",
  async (status, exportPath) => {
    const { store, exporter } = await setUp(cancelledInCloud);
    const clip = { ...trade(await footage(1)), exportPath };
    await store.upsertClip(clip);
    expect(await exporter.export(clip.id, { settings: { exportMode: "cloud" } })).toMatchObject({
      status,
      failureReason: undefined,
    });
  },
);

test("a cancelled export asks for no look, but a recording that may show too much still does", async () => {
  const { store, exporter } = await setUp(cancelledInCloud);
  for (const awaitsLook of [undefined, true]) {
    const clip = { ...trade(await footage(1)), awaitsLook, windowSizes: [{ width: 1600, height: 100 }] };
    await store.upsertClip(clip);
    const request = { layout: CROPPED, settings: { exportMode: "cloud" } } as const;
    expect((await exporter.export(clip.id, request)).awaitsLook).toBe(awaitsLook);
  }
});

test("what the cloud cannot take is rendered here, and told with all the time that it took", async () => {
  const { store, exporter, renders, notices } = await setUp({
    renders: { hasPending: async () => false, isSaved: async () => false },
    async export() {
      await setTimeout(200);
      throw new CloudRenderFallback("The cloud is busy.");
    },
  } as unknown as CloudExports);
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exporting = exporter.export(clip.id, { settings: { exportMode: "cloud" } });
  await started(renders, 1);
  await renders[0]!.finish();
  expect((await exporting).lastExport?.encodeSeconds).toBeGreaterThan(0.18);
  expect(notices().slice(1)).toEqual(["Rendering on this PC", "Rendering on this PC", "Clip saved"]);
});

const partlyFilmed = { filmed: [{ start: 0, end: 4 }] };
const joined = { mergedAt: "2126-09-05T08:00:00.000Z", join: "copy" as const, parts: [] };
const wholeClip = { startSeconds: 0, endSeconds: 10 };
test.each([
  ["is rendered here, as the cloud would show a black picture there", partlyFilmed, wholeClip, true],
  ["may be rendered in the cloud when it leaves the camera out", partlyFilmed, TAKEN_OUT, false],
  ["is rendered here, also when it was merged", { merge: { ...joined, ...partlyFilmed } }, wholeClip, true],
  [
    "may be rendered in the cloud when it ended with the camera",
    { merge: { ...joined, filmed: [{ start: 0, end: 9.6 }] } },
    wholeClip,
    false,
  ],
])("a video of a clip whose camera was away for a while %s", async (_, facts, webcam, isHere) => {
  const inCloud = vi.fn(() => Promise.reject(new CloudRenderFailure("withdrawn", "Cloud export cancelled.")));
  const { store, exporter, renders } = await setUp({
    renders: { hasPending: async () => false, isSaved: async () => false },
    export: inCloud,
  } as unknown as CloudExports);
  const camera = { webcamPath: "/camera.webm", durationSeconds: 10, ...facts };
  const clip = { ...trade(await footage(1)), ...camera, userEdit: { ...EDIT, webcam } };
  await store.upsertClip(clip);
  const exporting = exporter.export(clip.id, { settings: { exportMode: "cloud" } });
  if (isHere) {
    await started(renders, 1);
    await renders[0]!.finish();
  }
  await exporting;
  expect(inCloud).toHaveBeenCalledTimes(isHere ? 0 : 1);
});

test("a clip of another computer is rendered here from its download, as its fragments are only in the cloud", async () => {
  const { store, exporter, renders } = await setUp();
  const rawPath = join(folder, "download.mp4");
  const cloudSource = { accountId: "ada", remote: true, downloadState: "ready" } as const;
  const segments = (await footage(1)).map((segment) => ({ ...segment, path: "inputs/1.m4s" }));
  const clip = { ...trade(segments), rawPath, cloudSource };
  await store.upsertClip(clip);
  const exporting = exporter.export(clip.id, {});
  await started(renders, 1);
  expect(renders[0]!.clip).toMatchObject({ rawPath, segments: [] });
  await renders[0]!.finish();
  await exporting;
});

test("a merged clip of which only a part had come is exported anew once all of it is there", async () => {
  const { store, vault, media, exporter, renders } = await setUp();
  const directory = vault.directoryFor("merged");
  await mkdir(directory, { recursive: true });
  const rawPath = join(directory, "preview.mp4");
  await writeFile(rawPath, "part");
  const ownFolder = { directory, adoptedAt: "2026", fileCount: 1, sourceBytes: 9, cameraCopied: false };
  await store.upsertClip({ ...trade([]), id: "merged", rawPath, vault: ownFolder });
  const exported = exporter.export("merged", {});
  await started(renders, 1);
  await renders[0]!.finish({ lostFootage: [{ start: 0.5, end: 1 }] });
  expect((await exported).status).toBe("ready");
  expect((await media.latest("merged")).status).toBe("ready");
  await writeFile(rawPath, "all of it");
  expect((await media.latest("merged")).status).toBe("raw");
});

test("a finished video stays ready, though nothing can be exported since its recording was deleted", async () => {
  const { store, vault, exporter, renders } = await setUp();
  const clip = trade(await footage(1));
  await store.upsertClip(clip);
  const exported = exporter.export(clip.id, {});
  await started(renders, 1);
  await renders[0]!.finish();
  await exported;
  await rm(join(vault.directoryFor(clip.id), "source"), { recursive: true });
  await expect(exporter.export(clip.id, {})).rejects.toThrow("no recorded video segments on disk");
  expect(store.getClip(clip.id)!.status).toBe("ready");
});
