import { writeFile } from "node:fs/promises";
import { beforeAll, describe, expect, test, vi } from "vitest";
import type { SegmentRef } from "#model/clip.ts";
import { planOutputSeconds } from "#model/editing/outputTime.ts";
import { defaultSpawn, type ProcessSpawner } from "../programs/mediaProcess.ts";
import { ffmpeg, ffmpegOutput, played, recordFragments, TINY, testClip } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";
import {
  CHART_GREEN,
  colorDistance,
  frameInForce,
  framesOf,
  recordTimedScreen,
  type Stills,
  sourceSecondOf,
  timedScreen,
} from "../testing/timedFootage.ts";
import { recordedFrameRate } from "./media.ts";

/** Footage as real recorders make it. */

const { at, footage, service } = testRecording();
for (const level of ["warn", "info"] as const) vi.spyOn(console, level).mockImplementation(() => {});

describe("while the screen stood still", () => {
  const stills: Stills = [[2, 13]];
  let screen: SegmentRef[];
  const rawPath = at("still.mp4");
  beforeAll(async () => {
    screen = await recordTimedScreen(at("still"), 16, stills);
    await service().materializeClipPreview(testClip(screen, []), rawPath);
  });
  const numbersOf = async (path: string) => (await framesOf(path)).map((frame) => frame.numberIn());

  test.each([
    ["an uncut export, across its chunks,", [played(0, 16)]],
    ["an export from inside the stillness", [played(5, 6)]],
    ["one that leaps from inside it to its end", [played(5, 5.1), played(13, 13.5)]],
    ["an export shorter than a frame", [played(7, 7.1, 100)]],
  ])("%s shows the last frame before it", async (_, plan) => {
    const clip = testClip(screen, plan, {}, TINY);
    const { outputPath } = await service({ platform: "linux" }).renderClip(clip, "clean", at("export.mp4"));
    const length = Math.ceil(30 * planOutputSeconds(plan) - 1e-6);
    const wanted = Array.from({ length }, (_, frame) =>
      frameInForce(sourceSecondOf(plan, frame / 30), stills),
    );
    expect(await numbersOf(outputPath)).toEqual(wanted);
  });

  test("a proxy keeps its length", async () => {
    const clip = testClip(screen, [], { rawPath });
    const { path } = await service().materializeSegmentProxy(clip, played(11, 15, 20), at("proxy.mp4"));
    expect(await numbersOf(path)).toEqual([60, 60, 60, 390, 410, 430]);
  });

  test("the library's still shows the last frame before it, in its colours", async () => {
    const still = await service().createClipThumbnail(testClip(screen, [], { rawPath }));
    const [frame] = await framesOf(still!);
    expect(frame!.numberIn()).toBe(60);
    expect(colorDistance(frame!.colorAt(96, 70), CHART_GREEN)).toBeLessThanOrEqual(3);
  });
});

test.each([
  ["that begins long after the recorder's start", [], 2],
  ["whose frames depend on others beyond a key frame", ["-x264-params", "open-gop=1:b-adapt=0:keyint=15"], 0],
])("cuts of footage %s show their frames", async (name, encoder, dropped) => {
  const fragments = await recordFragments(at(name), [...timedScreen(24, []), ...encoder], 2);
  const plan = [0.9, 2.95, 4.5, 7, 9.1, 10.9, 12.5, 15.6, 19].map((start) => played(start, start + 0.4));
  const clip = testClip(fragments.slice(dropped), plan, {}, TINY);
  const { outputPath } = await service().renderClip(clip, "clean", at("cuts.mp4"));
  const shown = (await framesOf(outputPath)).map((frame) => frame.numberIn());
  const recorded = (frame: number) => frameInForce(2 * dropped + sourceSecondOf(plan, frame / 30), []);
  expect(shown).toEqual(Array.from({ length: 108 }, (_, frame) => recorded(frame)));
});

/** The most memory of a program counts from what its parent has, and the tests' own process is large. */
const FROM_SMALL_PARENT = `
  const [, command, ...args] = process.argv;
  process.exitCode = require("node:child_process").spawnSync(command, args, { stdio: "inherit" }).status;`;

test("a long stillness does not fill the memory", async () => {
  const rawPath = at("long-still.mp4");
  const fewFrames = "color=s=1280x720:r=30:d=21,select='lt(n,9)+gt(n,620)'";
  await ffmpeg("-f", "lavfi", "-i", fewFrames, "-vsync", "vfr", "-preset", "ultrafast", rawPath);
  let report = "";
  const spawn: ProcessSpawner = (command, args, options) => {
    const measured = command === "ffmpeg" ? [...args.slice(0, -1), "-benchmark", args.at(-1)!] : args;
    const talking = measured.map((arg) => (arg === "error" ? "info" : arg));
    const child = defaultSpawn(process.execPath, ["-e", FROM_SMALL_PARENT, command, ...talking], options);
    child.stderr!.on("data", (text) => {
      report += text;
    });
    return child;
  };
  // On Windows ffmpeg gets the same few threads on every machine, and so needs the same memory.
  const renderer = service({ spawn, platform: "win32" });
  await renderer.materializeSegmentProxy(testClip([], [], { rawPath }), played(0, 20), at("long.mp4"));
  const kilobytes = Number([...report.matchAll(/maxrss=(\d+)/g)].at(-1)![1]);
  expect(kilobytes).toBeLessThan(400_000);
});

const burst = (from: number, frames: number, rate: number) =>
  Array.from({ length: frames }, (_, n) => from + n / rate);

test.each([
  ["a steady recording", burst(0, 100, 24), 24],
  ["one timed in milliseconds", burst(0, 600, 60).map((time) => Math.round(time * 1000) / 1000), 60],
  ["one that mostly stands still", [...burst(0, 60, 60), ...burst(1, 100, 2), ...burst(90, 9, 60)], 60],
  ["a single frame", [0], 60],
])("the rate of %s", (_, times, rate) => {
  expect(recordedFrameRate(Float64Array.from(times))).toBe(rate);
});

const green = (size: string, matrix = "bt709", more = "format=yuv420p") => [
  ...["-f", "lavfi", "-i", `color=0x25a69a:s=${size}:r=30:d=2,format=rgb24`],
  ...["-vf", `scale=flags=accurate_rnd:out_color_matrix=${matrix},${more}`, "-c:v", "libx264", "-crf", "10"],
];
const TAGGED = ["-colorspace", "bt709"];

test.each(["linux", "win32"])(
  "a window that was resized is exported at its first size on %s",
  async (platform) => {
    const [narrow] = await recordFragments(at(`narrow-${platform}`), [...green("120x180"), ...TAGGED], 2);
    const resized = { ...narrow!, startedAt: 1_004, endedAt: 1_006 };
    const again = footage
      .slice(2)
      .map((part) => ({ ...part, startedAt: part.startedAt + 2, endedAt: part.endedAt + 2 }));
    const plan = [played(0, 4.5, 0.5), played(5.5, 7, 0.5), played(9, 10)];
    const clip = testClip([...footage.slice(0, 2), resized, ...again], plan, {}, TINY);
    const { outputPath, verified } = await service({ platform }).renderClip(clip, "clean", at("resized.mp4"));
    expect(verified).toMatchObject({ width: 160, height: 90, frameCount: 390 });
    const unscaled = await ffmpegOutput(
      "-i",
      outputPath,
      "-autoscale",
      "0",
      "-pix_fmt",
      "gray",
      "-f",
      "rawvideo",
    );
    expect(unscaled.length).toBe(390 * 160 * 90);
    const frames = await framesOf(outputPath);
    const inWindow = frames.flatMap((frame, index) =>
      frame.colorAt(96, 48)[1] - frame.colorAt(96, 48)[0] > 80 ? [index] : [],
    );
    expect(inWindow).toEqual(Array.from({ length: 60 }, (_, index) => 240 + index));
    expect(colorDistance(frames[280]!.colorAt(20, 48), [0, 0, 0])).toBeLessThanOrEqual(3);
  },
);

test("of a window that was resized, an export shows nothing beside its region", async () => {
  const region = { x: 0.25, y: 0.25, width: 0.5, height: 0.5 };
  const files = ["160x90", "80x90", "200x40"].map((size) => [size, at(`framed-${size}.mp4`)] as const);
  for (const [size, path] of files) {
    const framed = "drawbox=x=iw/4-1:y=ih/4-1:w=iw/2+2:h=ih/2+2:c=gray:t=fill";
    const source = ["-f", "lavfi", "-i", `color=white:s=${size}:r=30:d=1,${framed}`];
    await ffmpeg(...source, "-pix_fmt", "yuv420p", "-crf", "1", path);
  }
  const [list, rawPath] = [at("framed.txt"), at("framed.mp4")];
  await writeFile(list, files.map(([, path]) => `file '${path}'\n`).join(""));
  await ffmpeg("-f", "concat", "-safe", "0", "-i", list, "-c", "copy", rawPath);
  const clip = testClip([], [played(0, 3)], { rawPath, region }, { ...TINY, sourceDurationSeconds: 3 });
  const renderer = service();
  const { outputPath } = await renderer.renderClip(clip, "story", at("framed-export.mp4"));
  const proxy = await renderer.materializeSegmentProxy(clip, played(0, 3, 20), at("framed-proxy.mp4"));
  for (const path of [outputPath, proxy.path]) {
    const seen = await ffmpegOutput("-i", path, "-pix_fmt", "gray", "-f", "rawvideo");
    expect(seen.some((grey) => grey > 100)).toBe(true);
    expect(seen.every((grey) => grey < 160)).toBe(true);
  }
});

test.each([
  ["of an odd size", [...green("152x98", "bt709", "format=yuv444p,crop=151:97"), ...TAGGED], 150, 96],
  ["in BT.601", [...green("160x90", "bt601"), "-colorspace", "smpte170m"], 160, 90],
  ["of the full range", [...green("160x90", "bt709:out_range=pc", "format=yuvj420p"), ...TAGGED], 160, 90],
  ["without tags", green("160x720"), 160, 720],
])("footage %s keeps its size and its colours", async (_, source, width, height) => {
  const rawPath = at("source.mp4");
  await ffmpeg(...source, rawPath);
  const clip = testClip([], [played(0, 0.2)], { rawPath }, { ...TINY, sourceDurationSeconds: 2 });
  const { outputPath, verified, resolution } = await service().renderClip(clip, "clean", at("kept.mp4"));
  expect([verified, resolution]).toMatchObject([
    { width, height },
    { width, height },
  ]);
  const [frame] = await framesOf(outputPath);
  expect(colorDistance(frame!.colorAt(191, 95), CHART_GREEN)).toBeLessThanOrEqual(3);
});
