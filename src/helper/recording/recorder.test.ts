import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { open, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CaptureManifest, StartCapturePayload } from "#contract/helperProtocol.ts";
import { readManifest } from "#core/capture/trades/footage.ts";
import { freeMemory } from "#core/common/freeMemory.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { framedBox } from "#model/exporting/exportCanvas.ts";
import { FULL_SOURCE } from "#model/geometry.ts";
import type { Picture, Size } from "../picture.ts";
import { Recorder } from "./recorder.ts";

// Only these three are mocked: a spy on all of `node:fs` would also change the file streams of later tests.
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const { appendFileSync, renameSync, writeFileSync } = fs;
  return {
    ...fs,
    appendFileSync: vi.fn(appendFileSync),
    renameSync: vi.fn(renameSync),
    writeFileSync: vi.fn(writeFileSync),
  };
});
vi.mock("node:fs/promises", { spy: true });

const FPS = 30;
const SIZE = { width: 65, height: 36 };
/** A picture's grey tells its second. */
const GREY_PER_SECOND = 10;

let folder: string;
let zero: number;
let recorder: Recorder;
let completed: CaptureManifest[];
let failures: string[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmora-recorder-"));
  zero = Date.now() - 60_000;
  completed = [];
  failures = [];
});
afterEach(async () => {
  await recorder.stop();
  vi.resetAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

function start(recordMode: "rolling" | "on-trade", settings: Partial<StartCapturePayload> = {}) {
  recorder = new Recorder(
    {
      region: FULL_SOURCE,
      outputDirectory: folder,
      clipFiles: [],
      recordMode,
      bufferSeconds: 30,
      segmentSeconds: 2,
      fps: FPS,
      ffmpegPath: "ffmpeg",
      ...settings,
    },
    {
      wantsFrames: () => {},
      completed: (manifest) => completed.push(manifest),
      failed: (text) => failures.push(text),
    },
    Date.now,
  );
  recorder.start();
}

/** Records seven pictures a second, so that the video's 30 frames do not fall evenly on them. */
function film(from: number, until: number, size: Size & { pixels?: Uint8Array } = SIZE) {
  for (let second = from; second < until; second += 1 / 7) {
    const pixels = Buffer.alloc(size.width * size.height * 4, second * GREY_PER_SECOND);
    recorder.record({ picture: { pixels, ...size }, takenAt: Math.round(zero + second * 1000) });
  }
}

const mark = (sessionId: string, second: number, preRollSeconds = 0) =>
  recorder.mark({ sessionId, occurredAt: zero + second * 1000, preRollSeconds });
const end = (sessionId: string, second: number) =>
  recorder.end({ sessionId, occurredAt: zero + second * 1000, postRollSeconds: 1 });
async function completion(index = 0): Promise<CaptureManifest> {
  await eventually(() => expect(completed[index]).toBeDefined());
  return completed[index]!;
}

/** By how many seconds the worst frame is off: its grey tells when it was taken. Fails at a frame of another size. */
function worstDrift({ segments }: CaptureManifest): number {
  const drifts = segments.flatMap(({ initializationPath, path, startedAt, durationSeconds }) => {
    const pixels = execFileSync(
      "ffmpeg",
      ["-v", "error", "-i", "-", "-fps_mode", "passthrough", "-f", "rawvideo", "-pix_fmt", "gray", "-"],
      { input: Buffer.concat([readFileSync(initializationPath), readFileSync(path)]) },
    );
    const frames = Math.round(durationSeconds! * FPS);
    expect(pixels.length).toBe(frames * 64 * 36);
    return Array.from({ length: frames }, (_, frame) =>
      Math.abs(
        pixels[(frame * 36 + 18) * 64 + 32]! / GREY_PER_SECOND - (startedAt - zero / 1000 + frame / FPS),
      ),
    );
  });
  return Math.max(...drifts);
}

test("each frame of a trade stands at the moment it was taken, from the pre-roll to the post-roll", async () => {
  start("rolling");
  film(0, 7);
  mark("one", 7, 2);
  end("one", 8.5);
  film(7, 14);
  const manifest = await completion();
  const { segments } = manifest;
  expect(manifest).toMatchObject({ sessionId: "one", hasGaps: false, occurredAt: (zero + 7000) / 1000 });
  expect(manifest.effectivePreRollSeconds).toBeCloseTo(3);
  expect(segments.at(-1)!.endedAt - zero / 1000).toBeCloseTo(10);
  expect(segments.map(({ path }) => statSync(path).size)).toEqual(segments.map(({ byteCount }) => byteCount));
  expect(JSON.parse(readFileSync(manifest.manifestPath!, "utf8"))).toEqual(manifest);
  expect(worstDrift(manifest)).toBeLessThan(0.5);
});

test("a trade that is marked late opens with the frame that showed its entry", async () => {
  start("on-trade");
  recorder.mayOpenWith([{ picture: { ...SIZE, pixels: Buffer.alloc(65 * 36 * 4) }, takenAt: zero }]);
  mark("one", 0);
  end("one", 3);
  film(2, 6);
  const { segments, hasGaps } = await completion();
  expect([segments[0]!.startedAt, hasGaps]).toEqual([zero / 1000, false]);
});

test.each([
  [6, false],
  [11, true],
])(
  "a trade that is recorded after %d s shows what was seen of it until then; it has a gap: %s",
  async (recordedAfter, hasGaps) => {
    start("on-trade");
    recorder.mayOpenWith([{ picture: { ...SIZE, pixels: Buffer.alloc(65 * 36 * 4) }, takenAt: zero }]);
    for (let second = 1; second <= 5; second++) film(second, second + 0.1);
    mark("one", 0);
    end("one", recordedAfter + 2);
    film(recordedAfter, recordedAfter + 6);
    const manifest = await completion();
    expect([manifest.segments[0]!.startedAt, manifest.hasGaps]).toEqual([zero / 1000, hasGaps]);
    expect(worstDrift(manifest)).toBeLessThan(1.5);
  },
);

test("a trade that is recognised late shows all pictures that were kept of it, also of a large screen", async () => {
  const size = { width: 3840, height: 2160 };
  const greys = [0, 250].map((grey) => Buffer.alloc(4 * size.width * size.height, grey));
  const frameAt = (index: number) => ({
    picture: { ...size, pixels: greys[index % 2]! },
    takenAt: zero + index * 100,
  });
  start("on-trade");
  recorder.mayOpenWith([frameAt(0), ...[1, 2, 3, 4, 5, 6, 7].map(frameAt)]);
  mark("one", 0);
  recorder.record(frameAt(8));
  await recorder.stop();
  const { initializationPath, path } = (await completion()).segments[0]!;
  const seen = execFileSync(
    "ffmpeg",
    ["-v", "error", "-i", "-", "-vf", "scale=1:1,format=gray", "-f", "rawvideo", "-"],
    { input: Buffer.concat([readFileSync(initializationPath), readFileSync(path)]) },
  );
  const changes = [...seen].filter((grey, index) => index > 0 && Math.abs(grey - seen[index - 1]!) > 100);
  expect(changes).toHaveLength(7);
});

test.each([
  ["before", 10.9],
  ["after", 11.5],
])(
  "a trade that begins right before the recording of the last one ends, and is seen %s that, has no gap",
  async (_, shownAt) => {
    const news = () => {
      recorder.flatSince = undefined;
      recorder.mayOpenWith([
        { picture: { ...SIZE, pixels: Buffer.alloc(65 * 36 * 4) }, takenAt: zero + 10_500 },
      ]);
    };
    start("on-trade");
    mark("one", 0);
    recorder.flatSince = zero + 2000;
    film(0, 10.9);
    if (shownAt < 11) news();
    film(10.9, 11);
    await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThan(9));
    end("one", 2);
    film(11, 11.5);
    if (shownAt > 11) news();
    film(11.5, 12.5);
    mark("two", 10.5);
    film(12.5, 15);
    await recorder.stop();
    const { segments, hasGaps } = await completion(1);
    expect(hasGaps).toBe(false);
    for (const [index, { startedAt }] of segments.slice(1).entries())
      expect(startedAt).toBeGreaterThan(segments[index]!.endedAt - 0.2);
  },
);

test("pictures of a position that turned out to be none soon leave the memory", async () => {
  start("on-trade");
  const picture = new WeakRef<Picture>({ ...SIZE, pixels: Buffer.alloc(65 * 36 * 4) });
  recorder.mayOpenWith([{ picture: picture.deref()!, takenAt: zero }]);
  const isKept = async () => {
    await setImmediate();
    freeMemory();
    return picture.deref() !== undefined;
  };
  recorder.flatSince = zero + 1000;
  film(1, 11);
  expect(await isKept()).toBe(true);
  film(11, 12);
  expect(await isKept()).toBe(false);
});

test("the recording of a trade goes on for what may be the next one only until that turns out to be none", async () => {
  start("on-trade");
  mark("one", 0);
  film(0, 3);
  recorder.mayOpenWith([{ picture: { ...SIZE, pixels: Buffer.alloc(65 * 36 * 4) }, takenAt: zero + 3000 }]);
  end("one", 1);
  await completion();
  film(3, 4);
  recorder.flatSince = zero + 4000;
  film(4, 8);
  mark("two", 7.5);
  film(8, 10);
  await recorder.stop();
  expect((await completion(1)).segments[0]!.startedAt - zero / 1000).toBeGreaterThan(7.9);
});

test("the segment that is being written can be found on disk, until its trade is complete", async () => {
  start("on-trade", { segmentSeconds: 30 });
  const manifests = join(folder, "manifests");
  const onDisk = (): CaptureManifest[] =>
    readdirSync(manifests).map((name) => JSON.parse(readFileSync(join(manifests, name), "utf8")));
  mark("one", 0);
  film(0, 4.5);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThanOrEqual(3));
  const [before, unfinished] = onDisk()
    .flatMap(({ segments }) => segments)
    .sort((a, b) => a.endedAt - b.endedAt);
  expect(before).toMatchObject({ durationSeconds: recorder.retainedSeconds - 1 });
  expect(unfinished).toMatchObject({
    durationSeconds: recorder.retainedSeconds,
    byteCount: statSync(unfinished!.path).size,
  });
  await recorder.stop();
  await eventually(() => expect(onDisk()).toEqual(completed));
});

test("the disk itself holds what a trade has recorded, should the power fail", async () => {
  const held = new Map<string, number>();
  const { open: openFile } = await vi.importActual<typeof import("node:fs/promises")>("node:fs/promises");
  vi.mocked(open).mockImplementation(async (path, flags) => {
    const file = await openFile(path, flags);
    const sync = file.sync.bind(file);
    file.sync = async () => {
      const { size } = await file.stat();
      await sync();
      held.set(String(path), size);
    };
    return file;
  });
  start("rolling", { segmentSeconds: 30 });
  film(0, 3.5);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThanOrEqual(3));
  expect(held, "what no trade needs").toEqual(new Map());
  mark("one", 3, 3);
  film(3.5, 6.5);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThanOrEqual(6));
  const footage = readdirSync(folder).filter((name) => name.startsWith("capture-"));
  const sizes = footage.map((name) => [join(folder, name), statSync(join(folder, name)).size] as const);
  expect(sizes).toHaveLength(2);
  await eventually(() => expect(held).toEqual(new Map(sizes)));
  const waitsForDisk = (options: unknown) => Object(options).flush === true;
  expect(vi.mocked(writeFile).mock.calls.some(([, , options]) => waitsForDisk(options))).toBe(true);
  const whileRecordingWaits = vi
    .mocked(writeFileSync)
    .mock.calls.filter(([, , options]) => waitsForDisk(options));
  expect(whileRecordingWaits, "a busy disk takes seconds").toEqual([]);
});

test("a trade that begins in another's footage is told how much of it lies before its entry", async () => {
  start("on-trade", { segmentSeconds: 10 });
  mark("one", 0);
  film(0, 8);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThan(5));
  end("one", 2);
  mark("two", 7.5);
  end("two", 9);
  film(8, 12);
  const { effectivePreRollSeconds, segments } = await completion(1);
  expect(effectivePreRollSeconds).toBeGreaterThan(0);
  expect(segments[0]!.startedAt + effectivePreRollSeconds!).toBeCloseTo(zero / 1000 + 7.5);
});

test("a trade that is told long after its entry has all that was recorded for another one meanwhile", async () => {
  start("rolling", { bufferSeconds: 2 });
  film(0, 1);
  mark("one", 1);
  film(1, 12);
  await eventually(() => expect(recorder.retainedSeconds).toBeLessThan(5));
  mark("two", 5);
  end("one", 3);
  film(12, 14);
  end("two", 12);
  const { segments, hasGaps } = await completion(1);
  expect(segments[0]!.startedAt).toBeLessThanOrEqual(zero / 1000 + 5);
  expect(hasGaps).toBe(false);
});

test.each([
  ["a stall", 3, () => recorder.interrupt()],
  ["a sleeping computer", 8, () => {}],
])("%s is a hole in the footage, and is told as one", async (_, resumed, disturb) => {
  start("on-trade");
  mark("one", -0.2);
  film(0, 2);
  disturb();
  film(resumed, resumed + 3);
  end("one", resumed);
  const manifest = await completion();
  expect(manifest).toMatchObject({ hasGaps: true, effectivePreRollSeconds: 0 });
  expect(worstDrift(manifest)).toBeLessThan(0.5);
});

test("a trade whose exit is told late has no more after it than its post-roll", async () => {
  start("on-trade", { segmentSeconds: 10 });
  mark("one", 0);
  recorder.flatSince = zero + 3500;
  film(0, 9);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThan(7));
  end("one", 3.5);
  // The helper may be killed at any moment, and only its manifests tell of the footage.
  const manifests = readdirSync(join(folder, "manifests")).filter((name) => name.endsWith(".json"));
  expect(manifests.map((name) => join(folder, "manifests", name))).toEqual([completed[0]?.manifestPath]);
  film(9, 10.5);
  expect((await completion()).segments.at(-1)!.endedAt - zero / 1000).toBeCloseTo(5);
});

test("a trade begins with its pre-roll, however long the segments of a trade are", async () => {
  start("rolling", { segmentSeconds: 10 });
  recorder.flatSince = zero;
  film(0, 9.5);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThan(7));
  mark("one", 9.5, 3);
  await recorder.stop();
  expect((await completion()).segments[0]!.startedAt - zero / 1000).toBeCloseTo(6);
});

test("a recording reaches to its last frame, however far behind its encoder is", async () => {
  start("on-trade", { fps: 5 });
  mark("one", 0);
  film(0, 4, { width: 1280, height: 720 });
  expect(recorder.framesDropped).toBeGreaterThan(0);
  await recorder.stop();
  expect((await completion()).segments.at(-1)!.endedAt - zero / 1000).toBeCloseTo(4, 0);
});

test("a trade whose window is gone is finished with what there is", async () => {
  start("on-trade");
  mark("one", 0);
  film(0, 1.5);
  end("one", 5);
  recorder.interrupt();
  expect((await completion()).segments).toHaveLength(1);
});

test("a trade waits for what an encoder that is behind has still to write of it", async () => {
  start("on-trade");
  mark("one", 0);
  film(0, 2);
  recorder.interrupt();
  film(3, 5);
  end("one", 5);
  recorder.interrupt();
  film(9, 10);
  expect((await completion()).segments.at(-1)!.endedAt - zero / 1000).toBeCloseTo(5, 0);
});

test("a window that is dragged to another size goes on in the trade's size, without a hole", async () => {
  start("on-trade");
  mark("one", 0);
  film(0, 2);
  for (let step = 0; step < 5; step++)
    film(2 + step / 50, 2.01 + step / 50, { width: 70 + step, height: 40 });
  film(2.1, 6, { width: 90, height: 90 });
  end("one", 4);
  const manifest = await completion();
  expect(manifest.hasGaps).toBe(false);
  expect(new Set(manifest.segments.map(({ initializationPath }) => initializationPath)).size).toBe(2);
  expect(worstDrift(manifest)).toBeLessThan(1);
});

const LARGE = { width: 91, height: 50 };

const sizesOf = ({ segments }: CaptureManifest) =>
  segments.map(({ initializationPath, path }) =>
    execFileSync("ffprobe", ["-v", "error", "-show_entries", "stream=width,height", "-of", "csv=p=0", "-"], {
      input: Buffer.concat([readFileSync(initializationPath), readFileSync(path)]),
      encoding: "utf8",
      timeout: 15_000,
    }).trim(),
  );

test.each(["rolling", "on-trade"] as const)(
  "after a window was resized in a trade, the next trade has its present size (%s)",
  async (recordMode) => {
    start(recordMode);
    mark("one", 0);
    film(0, 2);
    film(2, 6, LARGE);
    end("one", 4);
    expect(new Set(sizesOf(await completion()))).toEqual(new Set(["64,36"]));
    film(6, 10, LARGE);
    recorder.mayOpenWith([
      { picture: { ...LARGE, pixels: Buffer.alloc(91 * 50 * 4) }, takenAt: zero + 10_000 },
    ]);
    mark("two", 10, 8);
    film(10, 12, LARGE);
    await recorder.stop();
    const next = await completion(1);
    expect(new Set(sizesOf(next))).toEqual(new Set(["90,50"]));
    expect(next.effectivePreRollSeconds).toBeCloseTo(recordMode === "rolling" ? 4 : 0);
  },
);

test("a trade that follows soon has the window's present size, though the last one's exit is told only then", async () => {
  start("rolling", { segmentSeconds: 1 });
  mark("one", 0);
  film(0, 2);
  film(2, 3, LARGE);
  recorder.flatSince = zero + 3000;
  film(3, 8, LARGE);
  recorder.flatSince = undefined;
  film(8, 9, LARGE);
  end("one", 3);
  mark("two", 8, 8);
  film(9, 10, LARGE);
  await recorder.stop();
  const [one, two] = [await completion(), await completion(1)];
  expect(sizesOf(one).slice(0, 3)).toEqual(["64,36", "64,36", "64,36"]);
  expect(one.hasGaps).toBe(false);
  expect(new Set(sizesOf(two))).toEqual(new Set(["90,50"]));
  expect(two.segments[0]!.startedAt - zero / 1000).toBeCloseTo(5);
});

test("an entry that is told after the window was resized is not cut off", async () => {
  start("rolling", { segmentSeconds: 1 });
  film(0, 3);
  film(3, 5, LARGE);
  mark("one", 2);
  await recorder.stop();
  const manifest = await completion();
  expect(manifest.segments[0]!.startedAt - zero / 1000).toBeCloseTo(2);
  expect(manifest.hasGaps).toBe(false);
});

/** A trading platform's window: a grey chart, with a white panel of 80 points beside it and one of 60 below. */
function platform(width: number, height: number, scale = 1): Picture {
  const pixels = Buffer.alloc(4 * width * height, 255);
  for (let y = 0; y < height - 60 * scale; y++)
    pixels.fill(100, 4 * y * width, 4 * (y * width + width - 80 * scale));
  return { width, height, scale, pixels };
}
const LARGE_WINDOW = platform(640, 360);
const SMALL_WINDOW = platform(400, 240);
const BESIDE_PANELS = {
  ...{ x: 0, y: 0, width: 560 / 640, height: 300 / 360 },
  framedIn: { width: 640, height: 360 },
};

/** Looks at each frame as a clip shows it. */
function expectNoPanel(manifest: CaptureManifest): void {
  const [width, height] = sizesOf(manifest)[0]!.split(",").map(Number);
  const box = framedBox({ width: width!, height: height! }, readManifest({ ...manifest }).region);
  const cut = `fps=5,scale=${width}:${height},crop=${box.width}:${box.height}:${box.x}:${box.y}`;
  const play = ["-v", "error", "-i", "-", "-vf", cut, "-f", "rawvideo", "-pix_fmt", "gray", "-"];
  for (const [index, { initializationPath, path }] of manifest.segments.entries()) {
    const input = Buffer.concat([readFileSync(initializationPath), readFileSync(path)]);
    const seen = execFileSync("ffmpeg", play, { input });
    // Where pictures are scaled, the panel's edge is blurred.
    expect(seen.every((grey) => grey < 150 && (index > 0 || grey > 90))).toBe(true);
  }
}

test.each([
  ["is smaller in the next trade", 5, [LARGE_WINDOW, SMALL_WINDOW, SMALL_WINDOW]],
  ["becomes smaller in the trade", 5, [LARGE_WINDOW, LARGE_WINDOW, SMALL_WINDOW]],
  ["becomes smaller before the entry is told", 2, [LARGE_WINDOW, SMALL_WINDOW, SMALL_WINDOW]],
  ["becomes larger in the trade", 5, [SMALL_WINDOW, SMALL_WINDOW, LARGE_WINDOW]],
  ["comes to a 150 % screen with as many pixels", 5, [LARGE_WINDOW, LARGE_WINDOW, platform(640, 360, 1.5)]],
  ["becomes tiny", 5, [LARGE_WINDOW, LARGE_WINDOW, platform(160, 130)]],
] as const)(
  "a panel that the region left out is in no frame of a clip when the window %s",
  async (_, entry, [before, first, last]) => {
    start("rolling", { region: BESIDE_PANELS, segmentSeconds: 1 });
    film(0, 3, before);
    film(3, 6, first);
    mark("one", entry, 1);
    film(6, 9, last);
    recorder.flatSince = zero + 9000;
    film(9, 13, last);
    end("one", 12);
    film(13, 15, last);
    const manifest = await completion();
    expect(manifest.segments.some(({ mayShowPanel }) => mayShowPanel)).toBe(false);
    expectNoPanel(manifest);
  },
);

test("a window that comes back on another screen is recorded once it has been drawn for that", async () => {
  start("rolling", { region: BESIDE_PANELS, segmentSeconds: 1 });
  film(0, 3, platform(640, 360, 1.5));
  mark("one", 0);
  recorder.interrupt();
  film(3, 3.3, { ...platform(640, 360, 1.5), scale: 1 });
  film(3.3, 6, LARGE_WINDOW);
  await recorder.stop();
  expectNoPanel(await completion());
});

test("the ring keeps its length and a trade's footage, and only that outlives the recorder", async () => {
  start("rolling", { bufferSeconds: 4 });
  mark("one", 0);
  end("one", 0.5);
  film(0, 21.5);
  const { segments } = await completion();
  const footage = () => readdirSync(folder).filter((name) => name.endsWith(".m4s"));
  await eventually(() => expect(footage().at(-1)).toMatch(/0001[01]/));
  expect(footage().length).toBeLessThanOrEqual(5);
  await recorder.stop();
  expect(footage().map((name) => join(folder, name))).toEqual(segments.map(({ path }) => path));
});

test("a buffer that is switched off during a session leaves nothing behind, and a trade is recorded all the same", async () => {
  start("rolling");
  const footage = () => readdirSync(folder).filter((name) => name.endsWith(".m4s"));
  film(0, 4);
  await eventually(() => expect(footage()).not.toEqual([]));
  recorder.follow({ recordMode: "on-trade", bufferSeconds: 30 });
  film(4, 8);
  await eventually(() => expect([recorder.segmentCount, footage()]).toEqual([0, []]));
  mark("one", 8);
  film(8, 12);
  end("one", 10);
  const { segments } = await completion();
  expect(segments[0]!.startedAt - zero / 1000).toBeCloseTo(8, 0);
});

test("a released trade leaves the cache, but for the footage that it shares with another", async () => {
  start("on-trade");
  mark("one", 0);
  mark("one2", 2.5);
  end("one", 2.5);
  end("one2", 4.5);
  film(0, 7);
  const { segments, manifestPath } = await completion(1);
  await recorder.stop();
  start("on-trade");
  recorder.release("one");
  const files = () =>
    readdirSync(folder, { recursive: true, encoding: "utf8" }).map((name) => join(folder, name));
  const kept = [...segments.map(({ path }) => path), segments[0]!.initializationPath, manifestPath];
  await eventually(() => expect(files().sort()).toEqual([...kept, join(folder, "manifests")].sort()));
});

test("a full cache gives up its oldest trades, but none that the library may still need", () => {
  mkdirSync(join(folder, "manifests"));
  const trades = [
    ["fresh", 3, 1],
    ["fresh-too", 3, 2],
    ["old", 1, 120],
  ] as const;
  for (const [name, gigabytes, minutesAgo] of trades) {
    const path = join(folder, `capture-${name}`);
    const manifest = join(folder, "manifests", `${name}.json`);
    writeFileSync(path, "");
    writeFileSync(
      manifest,
      JSON.stringify({ segments: [{ path, initializationPath: path, byteCount: gigabytes * 2 ** 30 }] }),
    );
    utimesSync(manifest, new Date(), new Date(Date.now() - minutesAgo * 60_000));
  }
  const played = join(folder, "capture-played");
  writeFileSync(played, "");
  start("on-trade", { clipFiles: [played] });
  expect(existsSync(played)).toBe(true);
  expect(trades.map(([name]) => existsSync(join(folder, `capture-${name}`)))).toEqual([true, true, false]);
  expect(readdirSync(join(folder, "manifests"))).toHaveLength(2);
});

test("what a clip of this session still plays from outlives its manifest", async () => {
  start("on-trade");
  const played = join(folder, "capture-played");
  writeFileSync(played, "");
  mark("one", 0);
  recorder.keepClipFiles([played]);
  end("one", 1);
  film(0, 3);
  await completion();
  expect(existsSync(played)).toBe(true);
});

test("an encoder that cannot run is told once, and the trade still ends", async () => {
  start("on-trade", { ffmpegPath: join(folder, "missing") });
  mark("one", 0);
  film(0, 1);
  await eventually(() => expect(recorder.failure).toMatch(/could not be written.*ENOENT/));
  end("one", 1);
  film(1, 2);
  expect((await completion()).segments).toEqual([]);
  expect(failures).toHaveLength(1);
});

test("a disk that runs full costs a trade only the seconds that found no room", async () => {
  start("on-trade", { segmentSeconds: 30 });
  mark("one", 0);
  film(0, 3.5);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThanOrEqual(3));
  const { writeFileSync: write } = await vi.importActual<typeof import("node:fs")>("node:fs");
  const noRoom = () => {
    throw new Error("ENOSPC");
  };
  vi.mocked(writeFileSync).mockImplementation(noRoom);
  vi.mocked(appendFileSync).mockImplementation((path) => {
    write(path, "half a fragment", { flag: "a" });
    noRoom();
  });
  film(3.5, 6);
  await recorder.stop();
  const manifest = await completion();
  expect(manifest.segments).toMatchObject([{ durationSeconds: 3 }]);
  expect(statSync(manifest.segments[0]!.path).size).toBe(manifest.segments[0]!.byteCount);
  expect(worstDrift(manifest)).toBeLessThan(0.5);
});

test("on a disk that the ring has filled, what no trade needs any more makes room for the next one", async () => {
  start("rolling", { segmentSeconds: 1 });
  mark("before", 0);
  film(0, 9);
  await eventually(() => expect(recorder.segmentCount).toBeGreaterThanOrEqual(8));
  end("before", 0.5);
  const { writeFileSync: write } = await vi.importActual<typeof import("node:fs")>("node:fs");
  const countSegments = () => readdirSync(folder).filter((name) => name.endsWith(".m4s")).length;
  const room = countSegments();
  vi.mocked(appendFileSync).mockImplementation((path, data) => {
    if (!existsSync(String(path)) && countSegments() >= room) throw new Error("ENOSPC");
    write(path, data, { flag: "a" });
  });
  film(9, 11);
  await eventually(() => expect(recorder.failure).toContain("disk is full"));
  // The recorder tries again only two seconds after a failure, so the next frames are dated later than now.
  zero = Date.now();
  mark("one", 5);
  film(5, 8);
  await recorder.stop();
  expect((await completion(1)).segments.at(-1)!.endedAt - zero / 1000).toBeCloseTo(8, 0);
});

test("a disk that is full again and again is told of once, until it has been well for a while", async () => {
  const clock = vi.spyOn(Date, "now");
  start("rolling");
  vi.mocked(writeFileSync).mockImplementation(() => {
    throw new Error("ENOSPC");
  });
  for (const second of [0, 30, 80, 150]) {
    clock.mockReturnValue(zero + second * 1000);
    mark(`${second}`, second);
  }
  clock.mockRestore();
  expect(failures).toHaveLength(2);
});

test("a trade that ends on a full disk keeps its footage once there is room", async () => {
  start("rolling");
  mark("one", 0);
  film(0, 1.5);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThanOrEqual(1));
  const { writeFileSync: write } = await vi.importActual<typeof import("node:fs")>("node:fs");
  vi.mocked(writeFileSync).mockImplementation((path, ...content) => {
    if (String(path).includes("manifests")) throw new Error("ENOSPC");
    write(path, ...content);
  });
  end("one", 5);
  film(1.5, 8);
  const { segments, manifestPath } = await completion();
  vi.mocked(writeFileSync).mockReset();
  await recorder.stop();
  expect(segments).toHaveLength(3);
  expect(segments.every(({ path }) => existsSync(path))).toBe(true);
  expect(JSON.parse(readFileSync(manifestPath!, "utf8")).segments).toEqual(segments);
});

test("a trade that ends while its drive is away keeps its footage once the drive is back", async () => {
  start("rolling", { segmentSeconds: 1 });
  mark("one", 0);
  film(0, 3.5);
  await eventually(() => expect(recorder.segmentCount).toBeGreaterThanOrEqual(2));
  renameSync(folder, `${folder} away`);
  writeFileSync(folder, "");
  end("one", 3);
  film(3.5, 5);
  await eventually(() => expect(recorder.failure).toContain("its files were deleted"));
  film(5, 5.1);
  const { segments, manifestPath } = await completion();
  expect(segments).toEqual([]);
  rmSync(folder);
  renameSync(`${folder} away`, folder);
  await recorder.stop();
  const kept: CaptureManifest = JSON.parse(readFileSync(manifestPath!, "utf8"));
  expect(kept.segments.length).toBeGreaterThanOrEqual(2);
  expect(kept.segments.every(({ path }) => existsSync(path))).toBe(true);
});

test("a trade ends though the disk stays full and every try to go on fails", async () => {
  zero = Date.now();
  start("on-trade");
  mark("one", 0);
  end("one", 1);
  vi.mocked(appendFileSync).mockImplementation(() => {
    throw new Error("ENOSPC");
  });
  film(0, 3);
  await eventually(() => expect(failures).toHaveLength(1));
  film(3, 3.1);
  film(8, 9);
  expect((await completion()).segments).toEqual([]);
  expect(recorder.failure, "nothing is to be written before the next trade").toBeUndefined();
});

test("a manifest that a virus scanner holds for a moment is replaced all the same", async () => {
  start("on-trade");
  mark("one", 0);
  film(0, 1);
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw new Error("EPERM");
  });
  end("one", 1);
  expect(renameSync).toHaveLastReturnedWith(undefined);
  expect(failures).toEqual([]);
});

test("a cache that is deleted during a session is made again, and no trade names what went with it", async () => {
  start("rolling");
  film(0, 3.5);
  await eventually(() => expect(recorder.retainedSeconds).toBeGreaterThanOrEqual(3));
  rmSync(folder, { recursive: true });
  film(3.5, 5);
  await eventually(() => expect(recorder.failure).toContain("its files were deleted"));
  // The recorder tries again only two seconds after a failure, so the next frames are dated later than now.
  zero = Date.now();
  mark("one", 5, 100);
  film(5, 6.5);
  await eventually(() => expect(recorder.retainedSeconds).toBe(4));
  film(6.5, 8);
  expect(recorder.failure, "it is over with the first second that is written").toBeUndefined();
  await recorder.stop();
  const manifest = await completion();
  expect(manifest.segments[0]!.startedAt).toBeCloseTo(zero / 1000 + 5);
  expect(worstDrift(manifest)).toBeLessThan(0.5);
});
