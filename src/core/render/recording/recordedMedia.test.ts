import { readdir, readFile, stat, utimes, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import type { SegmentRef } from "#model/clip.ts";
import { defaultSpawn } from "../programs/mediaProcess.ts";
import {
  ffmpeg,
  ffmpegOutput,
  GREY_CLOCK,
  greyAt,
  played,
  recordFootage,
  sourceSecondAt,
  TINY,
  testClip,
} from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";
import {
  fractionsOf,
  framesOf,
  numbersOf,
  recordLiveScreen,
  recordTimedCamera,
  sourceSecondOf,
  TIMED,
} from "../testing/timedFootage.ts";

const { at, footage, service: newService } = testRecording();
const service = newService();

test("footage joins without holes after a recorder's restart and over lost fragments", async () => {
  const [first, second, , fourth] = footage as [SegmentRef, SegmentRef, SegmentRef, SegmentRef];
  const restarted = await recordFootage(at("restarted"));
  const later = { ...restarted[2]!, startedAt: 1_020, endedAt: 1_022 };
  const clip = testClip([later, first, second, fourth], [played(0, 8)]);
  const { path } = await service.materializeClipPreview(clip, at("clip", "preview.mp4"));
  expect((await service.probe(path)).durationSeconds).toBeCloseTo(8, 1);
  const seen = await Promise.all([1, 3, 5, 7].map((seconds) => sourceSecondAt(path, seconds)));
  expect(seen.map(Math.round)).toEqual([1, 3, 7, 5]);
  expect(await readdir(at("clip"))).toEqual(["preview.mp4"]);
});

test("footage is known to be intact or not also where nothing can be written", async () => {
  const whole = testClip(footage, [played(0, 8)]);
  const onFullDisk = newService({ tempRoot: `${footage[0]!.path}/temp` });
  expect(await onFullDisk.isIntact(whole)).toBe(true);
  const cut = at("cut.m4s");
  await writeFile(cut, (await readFile(footage[1]!.path)).subarray(0, -1));
  const segments = footage.with(1, { ...footage[1]!, path: cut });
  expect(await onFullDisk.isIntact({ ...whole, segments })).toBe(false);
});

test("long recordings are read to the frame, across a hole and a restart, and not copied", async () => {
  const [first, again] = await Promise.all([
    recordLiveScreen(at("long"), 270, 1),
    recordLiveScreen(at("again"), 30, 1),
    recordTimedCamera(at("live.webm"), 84, []),
  ]);
  // 10 s are missing after 250 s, and the recorder was started anew after 290 s.
  const later = (segment: SegmentRef, seconds: number) => ({
    ...segment,
    startedAt: segment.startedAt + seconds,
    endedAt: segment.endedAt + seconds,
  });
  const segments = [...first.toSpliced(125, 5), ...again.map((segment) => later(segment, 290))];
  const recordedAt = (second: number) => (second < 250 ? second : second < 260 ? second + 10 : second - 260);
  // The camera ran on through both.
  const webcamOffsetSeconds = 236;
  const filmedAt = (second: number) =>
    second + (second < 250 ? 0 : second < 260 ? 10 : 30) - webcamOffsetSeconds;
  const frameAt = (second: number) => Math.floor((second + 0.001) * TIMED.rate) % 4096;

  const plan = [played(10, 11), played(239, 241), played(249, 251), played(255, 261), played(288, 289)];
  const face = { x: 0, y: 28, width: 96, height: 48 };
  const webcam = {
    startSeconds: 0,
    endSeconds: 290,
    placement: { frame: fractionsOf(face), cornerRadius: 0 },
  };
  const clip = testClip(
    segments,
    plan,
    { webcamPath: at("live.webm"), webcamOffsetSeconds },
    { ...TINY, webcam },
  );
  const copies: string[] = [];
  const watched = newService({
    spawn: (command, args, options) => {
      if (args.includes("copy") && !args.includes("-movflags")) copies.push(args.at(-1)!);
      return defaultSpawn(command, args, options);
    },
  });
  const { outputPath } = await watched.renderClip(clip, "clean", at("long.mp4"));
  const frames = await framesOf(outputPath);
  const seconds = frames.map((_, frame) => sourceSecondOf(plan, frame / TIMED.rate));
  expect(frames.map((frame) => frame.numberIn())).toEqual(
    seconds.map((second) => frameAt(recordedAt(second))),
  );
  const filmed = (_: unknown, frame: number) => seconds[frame]! > webcamOffsetSeconds;
  expect(frames.filter(filmed).map((frame) => frame.numberIn(face))).toEqual(
    seconds.filter(filmed).map((second) => frameAt(filmedAt(second))),
  );

  const preview = await watched.materializeClipPreview(clip, at("long", "preview.mp4"));
  expect(await numbersOf(preview.path)).toEqual(
    Array.from({ length: 290 * TIMED.rate }, (_, frame) => frameAt(recordedAt(frame / TIMED.rate))),
  );
  expect(copies).toEqual([]);
}, 240_000);

test("a segment's proxy plays the segment at its speed", async () => {
  const clip = testClip(footage, [played(0, 8)]);
  const { path: rawPath } = await service.materializeClipPreview(clip, at("raw.mp4"));
  const ratios: number[] = [];
  const segment = { start: 2, end: 6, speed: 20 };
  const destination = at("proxy", "2.000-6.000-20.000.mp4");
  const made = await service.materializeSegmentProxy(
    { ...clip, rawPath },
    segment,
    destination,
    ({ ratio }) => ratios.push(ratio),
  );
  expect(made.probe.durationSeconds).toBeCloseTo(0.2, 1);
  expect(await sourceSecondAt(made.path, 0.1)).toBeCloseTo(4, 0);
  expect(ratios.at(-1)).toBe(1);
  expect(await readdir(at("proxy"))).toEqual(["2.000-6.000-20.000.mp4"]);
  await expect(service.materializeSegmentProxy(clip, segment, destination)).rejects.toThrow(
    "This clip has no joined recording to cut a fast preview from yet.",
  );
});

test("the library's still shows the middle of the recording and is made once", async () => {
  const clip = testClip(footage, [played(0, 8)]);
  const still = await service.createClipThumbnail(clip);
  expect(still).toMatch(/stills\/clip-[0-9a-f]{20}\.jpg$/);
  const middleOfRecording = 80;
  expect(Math.abs((await greyAt(still!, 0)) - middleOfRecording)).toBeLessThan(10);
  const past = new Date(1_000_000);
  await utimes(still!, past, past);
  expect(await service.createClipThumbnail(clip)).toBe(still);
  expect((await stat(still!)).mtime).toEqual(past);
  expect(await service.createClipThumbnail(clip, at("100%d", "still.jpg"))).toBe(at("100%d", "still.jpg"));
  expect(await service.createClipThumbnail({ ...clip, segments: [] }, at("none.jpg"))).toBeUndefined();
});

test("a part that is copied out of a live camera recording can be searched, and is said to begin where it does", async () => {
  const [session, part] = [at("session.webm"), at("part.webm.partial")];
  const live = [
    "-c:v",
    "libvpx",
    "-deadline",
    "realtime",
    "-b:v",
    "1M",
    "-g",
    "60",
    "-f",
    "webm",
    "-live",
    "1",
  ];
  const sound = ["-f", "lavfi", "-i", "sine=d=8", "-c:a", "libopus"];
  await ffmpeg("-f", "lavfi", "-i", GREY_CLOCK, ...sound, ...live, session);
  const begin = await service.cutCamera(session, part, 5.3, 7);
  expect(begin).toBeCloseTo(4, 1);
  expect(await sourceSecondAt(part, 1.5)).toBeCloseTo(begin + 1.5, 0);
  expect((await service.probe(part, "The part", [".partial"])).durationSeconds).toBeCloseTo(7 - begin, 1);

  const [next, cutOff, joined] = [at("next.webm"), at("cut-off.webm"), at("joined.webm")];
  await writeFile(cutOff, (await readFile(session)).subarray(0, 200));
  await ffmpeg("-i", session, "-map", "0:v", "-c", "copy", "-f", "webm", "-live", "1", next);
  const parts = [
    { path: session, startedAtMs: 1_000_000, hasSound: true },
    { path: cutOff, startedAtMs: 1_010_000, hasSound: true },
    { path: next, startedAtMs: 1_012_000, hasSound: false },
  ];
  const joinedAt = await service.joinCameras(parts, joined, 1_004_500, 1_018_000);
  expect(joinedAt).toBeCloseTo(1_004_000, -2);
  expect(await sourceSecondAt(joined, 2)).toBeCloseTo(4 + 2, 0);
  expect(await sourceSecondAt(joined, 8 + 3)).toBeCloseTo(3, 0);
  const again = at("again.webm");
  expect(await service.cutCamera(joined, again, 9, 12)).toBeCloseTo(8, 0);
  const samples = await ffmpegOutput("-i", joined, "-ac", "1", "-ar", "1000", "-f", "u8");
  expect(samples.length / 1000, "players close a gap in the sound").toBeCloseTo(8 + 6, 0);

  const ffmpegPath = at("full.sh");
  await writeFile(ffmpegPath, "#!/bin/sh\necho No space left on device >&2\n", { mode: 0o755 });
  const onFullDisk = newService({ ffmpegPath }).cutCamera(session, part, 5.3, 7);
  await expect(onFullDisk).rejects.toThrow("No space left on device");
});

test("a clip's captured size is measured on one fragment", async () => {
  expect(await service.probeClipSource(testClip(footage, []))).toMatchObject({ width: 160, height: 90 });
  await expect(service.probeClipSource(testClip([], []))).rejects.toThrow(
    "This clip has no recorded media to measure.",
  );
  await expect(service.probe(at("nothing.mp4"), "The film")).rejects.toThrow("The film does not exist");
});
