import { execFileSync, spawnSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { DesktopEvent } from "#contract/desktopApi.ts";
import { silentLogger } from "#core/common/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { ClipStore, ClipVault } from "#core/library/index.ts";
import { RenderService, type Video } from "#core/render/index.ts";
import { testClip } from "#core/render/testing/testFootage.ts";
import {
  frameInForce,
  framesOf,
  recordLiveScreen,
  recordTimedCamera,
  recordTimedScreen,
  TONE,
  toneOf,
} from "#core/render/testing/timedFootage.ts";
import { type ClipRecord, type ClipUserEdit, clipSchema } from "#model/clip.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { cameraInExport } from "#model/layouts/layoutCamera.ts";
import { withTickerOf } from "#model/trades.ts";
import { ClipMergeMedia, cameraPieces } from "./mergeMedia.ts";
import { ClipMergeService, type ClipMergeServiceOptions } from "./mergeService.ts";

const folder = mkdtempSync(join(tmpdir(), "velmora-merge-test-"));
const ffmpeg = (...args: string[]) => execFileSync("ffmpeg", ["-v", "error", "-y", ...args]);
const footage = (name: string, seconds: number, size = "160x90") => {
  const path = join(folder, name);
  ffmpeg("-f", "lavfi", "-i", `testsrc=s=${size}:r=30:d=${seconds}`, "-pix_fmt", "yuv420p", path);
  return path;
};
const ONE_PIXEL = ["-frames:v", "1", "-vf", "scale=1:1", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
/** Written through a pipe, as a browser does: the file declares no length. */
const camera = (name: string, seconds: number) => {
  const path = join(folder, name);
  const picture = ["-f", "lavfi", "-i", `color=red:s=64x48:r=30:d=${seconds}`];
  const sound = ["-f", "lavfi", "-i", `sine=440:d=${seconds}`];
  writeFileSync(path, ffmpeg(...picture, ...sound, "-c:v", "libvpx", "-c:a", "libopus", "-f", "webm", "-"));
  return path;
};

const renderWith = (ffmpegPath: string) =>
  new RenderService({
    ffmpegPath,
    ffprobePath: "ffprobe",
    tempRoot: join(folder, "temp"),
    thumbnailRoot: join(folder, "stills"),
  });
const render = renderWith("ffmpeg");
const media = new ClipMergeMedia(render);

let store: ClipStore;
let vault: ClipVault;
let events: DesktopEvent[];
let service: ClipMergeService;
let deletion: AbortController;
let paths: Record<"seven" | "eight" | "wide" | "camera", string>;

beforeAll(() => {
  mkdirSync(join(folder, "Clips"));
  paths = {
    seven: footage("seven.mp4", 7),
    eight: footage("eight.mp4", 8),
    wide: footage("wide.mp4", 2, "200x90"),
    camera: camera("camera.webm", 4),
  };
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const clip = (id: string, facts: Partial<ClipRecord>): ClipRecord => ({
  id,
  symbol: id.toUpperCase(),
  side: "long",
  quantity: 1,
  pnl: 40,
  pnlUnit: "USD",
  openedAt: "2026-01-02T10:00:00.000Z",
  closedAt: "2026-01-02T10:01:00.000Z",
  durationSeconds: 7,
  segments: [],
  hasGaps: false,
  template: "clean",
  markers: [{ id: "in", type: "entry", offsetSeconds: 2, label: "Entry" }],
  status: "raw",
  ...facts,
});

/** An edit of everything, which shows the camera between these seconds. */
const filmedFrom = (startSeconds: number, endSeconds: number): ClipUserEdit => ({
  sourceDurationSeconds: endSeconds,
  estimatedDurationSeconds: endSeconds,
  segments: [{ start: 0, end: endSeconds, speed: 1, kind: "context" }],
  overlays: [],
  webcam: { startSeconds, endSeconds },
  updatedAt: "2026-01-02T11:00:00.000Z",
});

/** A service that is still at work refuses the next merge for that, whatever clips it is given. */
const expectReady = (merging: ClipMergeService) =>
  expect(merging.merge([])).rejects.toThrow("A merge needs at least two clips.");
const serviceWith = (merging: ClipMergeServiceOptions["media"]) =>
  new ClipMergeService({
    store,
    clipVault: vault,
    media: merging,
    ensureFootage: async (each) => each,
    inRoom: (_clips, _directory, signal, work) => work(signal),
    thumbnail: async () => undefined,
    getLayout: () => undefined,
    signalOf: () => deletion.signal,
    sendEvent: (event) => events.push(event),
  });

beforeEach(async () => {
  deletion = new AbortController();
  writeFileSync(join(folder, "broken.mp4"), "no video");
  rmSync(join(folder, "library.json"), { force: true });
  store = new ClipStore(join(folder, "library.json"), { logger: silentLogger });
  await store.load();
  for (const each of [
    clip("es", {
      rawPath: paths.seven,
      webcamPath: paths.camera,
      webcamOffsetSeconds: 1,
      webcamHasAudio: true,
    }),
    clip("nq", { rawPath: paths.eight, durationSeconds: 8 }),
    clip("cl", { rawPath: paths.wide, durationSeconds: 2 }),
    clip("gc", { rawPath: join(folder, "broken.mp4") }),
    clip("busy", { status: "rendering" }),
  ])
    await store.upsertClip(each);
  vault = new ClipVault(join(folder, "Clips"), { isDeleted: (id) => store.isClipDeleted(id) });
  events = [];
  service = serviceWith(media);
});
afterEach(() => vi.restoreAllMocks());

test("two clips become one of their whole length, with a camera track as long", async () => {
  const { clipId } = await service.merge(["es", "nq"]);
  expect(store.getClip(clipId)).toMatchObject({ status: "rendering", durationSeconds: 15 });
  const symbolEditedAt = "2026-01-02T12:00:00.000Z";
  await store.upsertClip({ ...store.getClip(clipId)!, symbol: "MES", symbolEditedAt });
  await expect(service.merge(["es", "nq"])).rejects.toThrow(
    "Another merge is still running. Wait for it to finish before starting the next one.",
  );
  await service.settled();

  const merged = store.getClip(clipId)!;
  const recorded = [{ start: 1, end: expect.closeTo(5, 1) }];
  expect(merged).toMatchObject({
    status: "raw",
    symbol: "MES",
    symbolEditedAt,
    pnl: 80,
    merge: { join: "copy", filmed: recorded, voiced: recorded },
    webcamHasAudio: true,
  });
  const { camera } = effectiveEdit(merged);
  expect(cameraInExport(merged, camera, undefined).seen, "a face that nobody has asked for").toEqual([]);
  // What the schema does not know is lost at the next start.
  expect(clipSchema.parse(merged)).toEqual(merged);
  expect(merged.markers.map(({ offsetSeconds }) => Math.round(offsetSeconds))).toEqual([2, 9]);
  expect((await render.probe(merged.rawPath!)).durationSeconds).toBeCloseTo(15, 1);
  expect((await media.probe(merged.webcamPath!)).durationSeconds).toBeCloseTo(15, 1);
  const ratios = events.flatMap((event) => (event.type === "render-progress" ? [event.payload.ratio] : []));
  expect(ratios).toEqual([...new Set(ratios)].sort((a, b) => a - b));
  expect(ratios.at(-1)).toBe(1);
  expect(events.slice(-2).map(({ type }) => type)).toEqual(["render-progress-cleared", "clip-updated"]);
});

test("a ticker that is corrected during the merge names the merged clip, too", async () => {
  const { clipId } = await service.merge(["es", "nq"]);
  const card = store.getClip(clipId)!;
  const corrected = clip("es", { symbol: "MES", symbolEditedAt: "2026-01-02T12:00:00.000Z" });
  await store.upsertClip({ ...card, ...withTickerOf(corrected, card) });
  await service.settled();
  expect(store.getClip(clipId)).toMatchObject({ status: "raw", symbol: "MES", cloudSymbol: "ES" });
});

test("recordings of different sizes are encoded into one picture, without losing a column", async () => {
  const region = { x: 0, y: 0, width: 0.9699999, height: 1 };
  await store.upsertClip({ ...store.getClip("cl")!, region });
  const { clipId } = await service.merge(["cl", "es"]);
  await service.settled();
  const merged = store.getClip(clipId)!;
  expect(merged.merge!.join).toBe("normalized");
  expect(merged.recordedSize).toEqual({ width: 194, height: 90 });
  const { durationSeconds, picture } = await media.probe(merged.rawPath!);
  expect(picture.keyFrames.length, "it can be scrubbed").toBeGreaterThanOrEqual(durationSeconds / 2);
});

test("encoded parts and their cameras keep every moment, also one in which nothing was recorded", async () => {
  const stills = [[1, 3]] as const;
  const [rawPath, webcamPath] = [join(folder, "timed.mp4"), join(folder, "timed.webm")];
  const screen = await recordTimedScreen(join(folder, "timed"), 4, stills);
  await render.materializeClipPreview(testClip(screen, []), rawPath);
  await recordTimedCamera(webcamPath, 5, stills);
  const facts = { rawPath, webcamPath, webcamOffsetSeconds: -2, webcamHasAudio: true, durationSeconds: 4 };
  await store.upsertClip(clip("ym", { ...facts, userEdit: filmedFrom(0, 4) }));
  const { clipId } = await service.merge(["cl", "ym"]);
  await service.settled();

  const merged = store.getClip(clipId)!;
  const numbersFrom = async (path: string, first: number) =>
    (await framesOf(path)).slice(first).map((frame) => frame.numberIn());
  const recorded = (from: number, length: number) =>
    Array.from({ length }, (_, frame) => frameInForce(from + frame / 30, stills));
  expect(await numbersFrom(merged.rawPath!, 60)).toEqual(recorded(0, 120));
  expect((await numbersFrom(merged.webcamPath!, 59)).slice(0, 91)).toEqual([0, ...recorded(2, 90)]);
  const toneAt = await toneOf(merged.webcamPath!);
  expect([toneAt(1), toneAt(3), toneAt(5.5)]).toEqual([undefined, expect.closeTo(3, 1.5), undefined]);
});

test("clips are joined from their footage without a preview of each, and what is lost keeps its seconds", async () => {
  const [damaged, whole] = await Promise.all([
    recordLiveScreen(join(folder, "damaged"), 8, 1),
    recordLiveScreen(join(folder, "whole"), 6, 1),
  ]);
  rmSync(damaged[0]!.path);
  await store.upsertClip(clip("ym", { segments: damaged, durationSeconds: 8 }));
  await store.upsertClip(clip("si", { segments: whole, durationSeconds: 6 }));
  const { clipId } = await service.merge(["ym", "si"]);
  await service.settled();

  const merged = store.getClip(clipId)!;
  expect(merged).toMatchObject({ merge: { join: "copy" }, lostFootage: [{ start: 0, end: 2 }] });
  const numbers = (await framesOf(merged.rawPath!, 30)).map((frame) => frame.numberIn());
  const upTo = (length: number) => Array.from({ length }, (_, frame) => frame);
  expect(numbers).toEqual([...upTo(240).map((frame) => Math.max(60, frame)), ...upTo(180)]);
});

test("a camera that ran on through a hole in its recording stays with the chart", async () => {
  const webcamPath = join(folder, "running-on.webm");
  await recordTimedCamera(webcamPath, 8, []);
  const fragment = (startedAt: number, durationSeconds: number) => ({
    ...{ path: "/gone/part.m4s", initializationPath: "/gone/init.mp4" },
    ...{ startedAt, durationSeconds, endedAt: startedAt + durationSeconds },
  });
  const segments = [fragment(100, 2), fragment(104, 5)];
  const facts = { rawPath: paths.seven, webcamPath, webcamHasAudio: true, segments };
  await store.upsertClip(clip("si", { ...facts, userEdit: filmedFrom(0, 7) }));
  const { clipId } = await service.merge(["nq", "si"]);
  await service.settled();

  const merged = store.getClip(clipId)!;
  expect(merged.merge!.filmed).toEqual([{ start: 8, end: expect.closeTo(14, 1) }]);
  const toneAt = await toneOf(merged.webcamPath!);
  expect([toneAt(9), toneAt(12)]).toEqual([expect.closeTo(1, 1), expect.closeTo(6 - TONE.period, 1)]);
});

test("a merge takes from each camera only what the clip's own video has of it", async () => {
  const edited = async (id: string, webcam?: ClipUserEdit["webcam"], more?: Partial<ClipRecord>) => {
    const rawPath = join(folder, `${id}.mp4`);
    copyFileSync(paths.wide, rawPath);
    const facts = { rawPath, durationSeconds: 2, webcamPath: paths.camera, webcamHasAudio: true };
    const userEdit = id === "untouched" ? undefined : { ...filmedFrom(0, 2), webcam };
    await store.upsertClip(clip(id, { ...facts, userEdit, ...more }));
    return id;
  };
  const placement = { frame: { x: 0.1, y: 0.1, width: 0.2, height: 0.3 }, canvasRatio: 16 / 9 };
  const parts = mergePartsOf(clip("earlier", {}));
  const faceless: ClipRecord["merge"] = { mergedAt: "", parts, join: "copy", filmed: [], voiced: [] };
  const { clipId } = await service.merge([
    await edited("untouched"),
    await edited("part", { startSeconds: 0.5, endSeconds: 1.5, placement }),
    await edited("removed"),
    await edited("hidden", { startSeconds: 0, endSeconds: 2, hidden: true }),
    await edited("muted", undefined, { lastExport: { settings: { includeCameraAudio: false } } as never }),
    await edited("merged without faces", undefined, { merge: faceless }),
    await edited("laid out", undefined, { userEdit: { ...filmedFrom(0, 2), selectedLayoutId: "deleted" } }),
  ]);
  await service.settled();
  const merged = store.getClip(clipId)!;
  expect(merged.userEdit!.webcam).toEqual({ startSeconds: 0, endSeconds: 6, placement });
  const uses = {
    filmed: [{ start: 2.5, end: 3.5 }],
    voiced: [
      { start: 0, end: 2 },
      { start: 2.5, end: 3.5 },
      { start: 4, end: 6 },
    ],
  };
  expect(merged.merge).toMatchObject(uses);
  const told = events.flatMap((event) => (event.type === "notice" ? [event.payload.title] : []));
  expect(told).toEqual([
    "The merged clip lacks the camera of UNTOUCHED",
    "The merged clip may show more of LAID OUT",
  ]);
  const redAt = (second: number) =>
    ffmpeg("-ss", `${second}`, "-i", merged.webcamPath!, ...ONE_PIXEL)[0]! > 200;
  expect([1, 3, 5, 7].map(redAt)).toEqual([false, true, false, false]);
  const measured = (from: number) => {
    const read = ["-nostdin", "-ss", `${from}`, "-t", "0.3", "-i", merged.webcamPath!];
    return `${spawnSync("ffmpeg", [...read, "-vn", "-af", "volumedetect", "-f", "null", "-"]).stderr}`;
  };
  expect([0.5, 2.1, 2.8, 5, 7].map((from) => /mean_volume: -[1-3]\d?\.\d/.test(measured(from)))).toEqual([
    true,
    false,
    true,
    true,
    false,
  ]);

  const again = await service.merge([clipId, "nq"]);
  await service.settled();
  expect(store.getClip(again.clipId)!.merge).toMatchObject(uses);
});

test("a camera recording that is missing is told, and everything else is merged", async () => {
  await store.upsertClip(
    clip("rty", { rawPath: paths.wide, webcamPath: "/gone.webm", webcamHasAudio: true }),
  );
  const { clipId } = await service.merge(["rty", "es"]);
  await service.settled();
  const message = expect.stringMatching(/^RTY: the camera recording at \/gone\.webm could not be used/);
  expect(store.getClip(clipId)!.merge).toMatchObject({ warnings: [message], voiced: [{ start: 3 }] });
  expect(events.at(-1)).toMatchObject({ type: "notice", payload: { level: "warning", message } });
});

test("a merge tells of a clip's lost footage, also when nothing was recorded after it", async () => {
  const lostFootage = [{ start: 7, end: 9 }];
  await store.upsertClip(clip("rty", { rawPath: paths.seven, durationSeconds: 9, lostFootage }));
  await service.merge(["rty", "nq"]);
  await service.settled();
  const message = expect.stringMatching(/^RTY: 2\.0 s .* \(at 0:07\)/);
  expect(events.at(-1)).toMatchObject({
    type: "notice",
    payload: { title: "Some footage is missing", message },
  });
});

test("a merge says when it leaves a clip's layout, as it looks like its first clip", async () => {
  await store.upsertClip(clip("plain", { rawPath: paths.eight, durationSeconds: 8 }));
  await store.upsertClip(clip("laid out", { rawPath: paths.seven, layoutId: "mine" }));
  const uncovered = async (...ids: string[]) => {
    events.length = 0;
    await service.merge(ids);
    await service.settled();
    return events.flatMap((event) => (event.type === "notice" ? event.payload.title : []));
  };
  expect(await uncovered("plain", "laid out")).toEqual(["The merged clip may show more of LAID OUT"]);
  expect(await uncovered("laid out", "plain")).toEqual([]);
});

test("a source that cannot be read fails the card, says why and leaves no media", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { clipId } = await service.merge(["es", "gc"]);
  await service.settled();
  const card = store.getClip(clipId)!;
  expect(card.status).toBe("failed");
  // What ffprobe said, and nothing of how it was run.
  expect(card.failureReason).toMatch(/^Could not measure broken\.mp4: (?!.*exit code).*Invalid data/s);
  expect(card.rawPath).toBeUndefined();
  expect(readdirSync(vault.directoryFor(clipId))).toEqual([]);
  expect(events.at(-1)).toMatchObject({ type: "notice", payload: { title: "Merge failed", clipId } });
  await expectReady(service);
});

test("a merge whose drive is taken away says so", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { clipId } = await service.merge(["es", "gc"]);
  const directory = vault.directoryFor(clipId);
  renameSync(directory, `${directory} away`);
  await service.settled();
  expect(store.getClip(clipId)!.failureReason).toContain("If it lies on a drive");
});

test("an original that is deleted before it was read is named", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { clipId } = await service.merge(["es", "gc"]);
  await store.removeClip("gc");
  await service.settled();
  expect(store.getClip(clipId)!.failureReason).toBe("GC was deleted before it had been merged.");
});

test("an original that is deleted with its camera while the recordings are joined is named", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const webcamPath = join(folder, "deleted.webm");
  copyFileSync(paths.camera, webcamPath);
  await store.upsertClip({ ...store.getClip("es")!, webcamPath });
  const joinClips = media.join.bind(media);
  vi.spyOn(media, "join").mockImplementation(async (...parts) => {
    const joined = await joinClips(...parts);
    await store.removeClip("es");
    rmSync(webcamPath);
    return joined;
  });
  const { clipId } = await service.merge(["es", "nq"]);
  await service.settled();
  const failureReason = "ES was deleted before it had been merged.";
  expect(store.getClip(clipId)).toMatchObject({ status: "failed", failureReason });
  expect(readdirSync(vault.directoryFor(clipId), { recursive: true })).toEqual(["camera"]);
});

test("a card that is deleted while its clips are encoded ends its merge, and leaves nothing behind", async () => {
  const slow = join(folder, "slow.sh");
  const started = join(folder, "started");
  writeFileSync(
    slow,
    `#!/bin/sh\ncase "$*" in *libx264*) touch ${started}; exec sleep 60;; esac\nexec ffmpeg "$@"\n`,
    { mode: 0o755 },
  );
  const merging = serviceWith(new ClipMergeMedia(renderWith(slow)));
  const { clipId } = await merging.merge(["es", "cl"]);
  await eventually(() => expect(existsSync(started)).toBe(true));
  await store.removeClip(clipId);
  deletion.abort(new Error("That clip is no longer in the library."));
  await vault.remove(clipId);
  await merging.settled();
  await expectReady(merging);
  expect(store.getClip(clipId)).toBeUndefined();
  expect(existsSync(vault.directoryFor(clipId))).toBe(false);
  expect(events.some(({ type }) => type === "clip-updated" || type === "notice")).toBe(false);
});

describe("on a full disk", () => {
  const fill = () =>
    vi.spyOn(store, "flush").mockRejectedValue(new Error("ENOSPC: no space left on device, write"));

  test("a merge that cannot begin leaves no card", async () => {
    const clips = store.getClipIds();
    fill();
    await expect(service.merge(["es", "nq"])).rejects.toThrow("ENOSPC");
    expect(store.getClipIds()).toEqual(clips);
    expect(events).toEqual([]);
  });

  test("a recording whose end found no room on the disk is refused, although ffmpeg reports success", async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const ffmpegPath = join(folder, "full.sh");
    const complaint = "Error writing trailer of preview.partial.mp4: No space left on device";
    const script = `#!/bin/sh\nfor last; do :; done\necho half > "$last"\necho "${complaint}" >&2\n`;
    writeFileSync(ffmpegPath, script, { mode: 0o755 });
    const full = new ClipMergeMedia(renderWith(ffmpegPath));
    service = serviceWith(full);
    const { clipId } = await service.merge(["nq", "cl"]);
    await service.settled();
    expect(store.getClip(clipId)!.failureReason).toMatch(/^The clips could not be joined: .*No space left/);
    expect(readdirSync(vault.directoryFor(clipId))).toEqual([]);
  });

  test("a merge that cannot be saved says so and leaves no media", async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const { clipId } = await service.merge(["nq", "cl"]);
    fill();
    await service.settled();
    const message = "The merged clip could not be saved: ENOSPC: no space left on device, write";
    expect(store.getClip(clipId)).toMatchObject({ status: "failed", failureReason: message });
    expect(readdirSync(vault.directoryFor(clipId))).toEqual([]);
    expect(events.slice(-3)).toMatchObject([
      { type: "render-progress-cleared" },
      { type: "clip-updated", payload: { status: "failed" } },
      { type: "notice", payload: { title: "Merge failed", message } },
    ]);
  });
});

test.each([
  [["es"], "A merge needs at least two clips."],
  [["es", "es"], "A clip can only be in a merge once."],
  [["es", "gone"], "One of those clips is no longer in the library."],
  [["es", "busy"], "BUSY: Wait for this clip to finish rendering"],
])("%j is refused before anything is written", async (ids, sentence) => {
  await expect(service.merge(ids)).rejects.toThrow(sentence);
  expect(events).toEqual([]);
  await expectReady(service);
});

test("the camera track has picture and sound where the camera ran and the clip's video has them", () => {
  const all = [{ start: 0, end: Number.POSITIVE_INFINITY }];
  const pieces = (durationSeconds: number, offsetSeconds: number, length: number, seen = all, heard = seen) =>
    cameraPieces({
      durationSeconds,
      camera: {
        offsetSeconds,
        seen,
        heard,
        video: { durationSeconds: length, hasAudio: true, picture: {} } as Video,
      },
    }).map(({ seconds, video, from }) =>
      [seconds, video?.picture && "seen", video?.hasAudio && "heard", video && `from ${from}`]
        .filter((each) => each !== undefined)
        .join(" "),
    );
  expect(pieces(10, 2, 20)).toEqual(["2", "8 seen heard from 0"]);
  expect(pieces(6, -3, 5)).toEqual(["2 seen heard from 3", "4"]);
  expect(pieces(6, 7, 5)).toEqual(["6"]);
  const mergedBefore = [1, 5].map((start) => ({ start, end: start + 2 }));
  expect(pieces(8, 0, 8, mergedBefore, all)).toEqual([
    "1 heard from 0",
    "2 seen heard from 1",
    "2 heard from 3",
    "2 seen heard from 5",
    "1 heard from 7",
  ]);
});
