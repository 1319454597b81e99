import { chmod, copyFile, readdir, readFile, stat, truncate, writeFile } from "node:fs/promises";
import { describe, expect, test } from "vitest";
import type { ClipRecord, ClipTemplate, StoredElement } from "#model/clip.ts";
import { defaultSpawn, type ProcessSpawner } from "../programs/mediaProcess.ts";
import {
  CLOSE,
  greysAt,
  played,
  recordCamera,
  sourceSecondAt,
  sourceSecondsAt,
  TINY,
  testClip,
} from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";
import { framesOf, recordTimedCamera, TIMED, TONE, toneOf } from "../testing/timedFootage.ts";

const { at, footage, service } = testRecording();

/** `moments` has for seconds of the export the seconds of the recording that are to be shown there. */
async function expectMoments(path: string, moments: Record<number, number>): Promise<void> {
  const seen = await sourceSecondsAt(path, Object.keys(moments).map(Number));
  for (const [index, moment] of Object.values(moments).entries())
    expect(seen[index]).toBeCloseTo(moment, CLOSE);
}

describe("an export shows the right moments", () => {
  test.each<[ClipTemplate, number, number]>([
    ["clean", 1920, 1080],
    ["vertical", 1080, 1920],
    ["story", 1080, 1920],
    ["square", 1080, 1080],
  ])("in the %s template", async (template, width, height) => {
    const clip = testClip(footage, [played(1, 1.1), played(5, 7, 10)]);
    const ratios: number[] = [];
    const output = at(`${template}.mp4`);
    const result = await service().renderClip(clip, template, output, ({ ratio }) => ratios.push(ratio));

    expect(result.verified).toMatchObject({ codec: "h264", width, height, frameCount: 9 });
    await expectMoments(output, { 0.05: 1.03, 0.21: 6 });
    expect(ratios).toEqual(ratios.toSorted((a, b) => a - b));
    expect(ratios.at(-1)).toBe(1);
    expect(result.thumbnailPath).toBe(at("stills", `${template}.jpg`));
    expect((await stat(result.thumbnailPath!)).size).toBeGreaterThan(0);
    expect(await readdir(at("temp"))).toEqual([]);
  });

  test.each([
    ["in one pass", "freebsd", "legacy"],
    ["in chunks", "linux", "chunked"],
  ])("%s", async (_, platform, pipeline) => {
    const clip = testClip(footage, [played(0, 2, 0.25), played(5, 8, 0.5)], {}, TINY);
    const result = await service({ platform }).renderClip(clip, "clean", at(`${pipeline}.mp4`));
    expect(result).toMatchObject({ pipeline, verified: { frameCount: 14 * 30 } });
    const aroundTheSeam = { 6.9: 1.725, 7.1: 1.775 };
    await expectMoments(result.outputPath, { 1: 0.25, 6: 1.5, ...aroundTheSeam, 8.1: 5.05, 12: 7 });
    expect(await sourceSecondAt(result.thumbnailPath!, 0)).toBeCloseTo(1.75, CLOSE);
  });

  test("in one pass, and its progress moves already while the sound is made", async () => {
    await recordCamera(at("camera.webm"), 1);
    const camera = { webcamPath: at("camera.webm"), webcamHasAudio: true };
    const edit = { ...TINY, webcam: { startSeconds: 0, endSeconds: 1 } };
    const clip = testClip(footage, [played(0, 1)], camera, edit);
    let reached = 0;
    let reachedBySound = 0;
    const spawn: ProcessSpawner = (command, args, options) => {
      if (args.includes("libx264")) reachedBySound = reached;
      return defaultSpawn(command, args, options);
    };
    const tell = ({ ratio }: { ratio: number }) => (reached = ratio);
    await service({ platform: "freebsd", spawn }).renderClip(clip, "clean", at("told.mp4"), tell);
    expect(reachedBySound).toBeGreaterThan(0);
    expect(reached).toBe(1);
  });

  test("of a merged clip, whose recording is one file and stays untouched", async () => {
    const rawPath = at("merged.mp4");
    await service().materializeClipPreview(testClip(footage, [played(0, 8)]), rawPath);
    const before = await readFile(rawPath);
    const clip = testClip([], [played(3, 4)], { rawPath }, TINY);
    const { outputPath } = await service().renderClip(clip, "clean", at("from-merged.mp4"));
    expect(await sourceSecondAt(outputPath, 0.5)).toBeCloseTo(3.5, CLOSE);
    await expect(service().renderClip(clip, "clean", rawPath)).rejects.toThrow("must not overwrite");
    expect(await readFile(rawPath)).toEqual(before);
  });

  test("of a merged clip, whose thumbnail does not replace that of a trade with the same file name", async () => {
    const exported = (clip: ClipRecord, folder: string) =>
      service().renderClip(clip, "clean", at(folder, "same-name.mp4"));
    const merge = { mergedAt: "", parts: [], join: "copy" as const };
    const trade = await exported(testClip(footage, [played(0, 1)], {}, TINY), "trade");
    const merged = await exported(testClip(footage, [played(5, 6)], { merge }, TINY), "merged");
    expect(await sourceSecondAt(trade.thumbnailPath!, 0)).toBeCloseTo(0.5, CLOSE);
    expect(await sourceSecondAt(merged.thumbnailPath!, 0)).toBeCloseTo(5.5, CLOSE);
  });

  test("of the framed region at its own size, up to its edge", async () => {
    const region = { x: 0.5, y: 0, width: 79.7 / 160, height: 1 };
    const clip = testClip(footage, [played(5, 6)], { region }, TINY);
    const { resolution, outputPath } = await service().renderClip(clip, "clean", at("original.mp4"));
    expect(resolution).toMatchObject({ applied: "source", width: 78, height: 90 });
    expect(await sourceSecondAt(outputPath, 0.5, 1)).toBeCloseTo(5.5, CLOSE);
  });
});

test("a region is magnified inside its border, whatever its size", async () => {
  const style = { cornerRadius: 0.1, shadow: false, borderColor: "#ffffff", borderWidth: 0.1 };
  const region: StoredElement = {
    id: "region",
    trackId: "overlay-1",
    kind: "region",
    startSeconds: 1,
    endSeconds: 8,
    style,
    source: { x: 0, y: 0, width: 0.1, height: 0.1 },
    frame: { x: 0.5, y: 0, width: 41 / 160, height: 45 / 90 },
  };
  const clip = testClip(footage, [played(0, 2)], {}, { ...TINY, elements: [region] });
  const { outputPath } = await service().renderClip(clip, "clean", at("region.mp4"));
  const [before, border] = await greysAt(outputPath, [0.5, 1.5], 81 / 152, 0.25);
  expect(before).toBeLessThan(100);
  expect(border).toBeGreaterThan(200);
  expect(await sourceSecondAt(outputPath, 1.5, 0.63, 0.25)).toBeCloseTo(1.5, CLOSE);
});

describe("a failed export leaves nothing behind and the old file as it was", () => {
  /** An ffmpeg that misbehaves whenever it is to encode. */
  const faulty = async (name: string, misbehaviour: string) => {
    const path = at(`${name}.sh`);
    await writeFile(
      path,
      `#!/bin/sh\ncase "$*" in *libx264*) for last; do :; done\n${misbehaviour}\n;; esac\nexec ffmpeg "$@"\n`,
    );
    await chmod(path, 0o755);
    return path;
  };

  test.each([
    ["ffmpeg dies", 'echo half > "$last"; kill -9 $$', "FFmpeg failed with signal SIGKILL"],
    ["the disk fills", "trap '' XFSZ; ulimit -f 1", /^FFmpeg failed with exit code .*: File too large/s],
    [
      "footage vanishes early in a long run",
      'echo Impossible to open >&2; printf "%080000d" 0 >&2',
      /^FFmpeg failed with .*: Impossible to open$/,
    ],
    ["the folder goes", `rm -r "$(dirname "$last")"`, "FFmpeg failed with"],
  ])("when %s", async (name, misbehaviour, sentence) => {
    const output = at("failed", "export.mp4");
    const clip = testClip(footage, [played(0, 4)], {}, TINY);
    const ffmpegPath = await faulty(name.replaceAll(" ", "-"), misbehaviour);
    const failing = service({ ffmpegPath }).renderClip(clip, "clean", output);
    await expect(failing).rejects.toThrow(sentence);
    expect(await readdir(at("failed")).catch(() => [])).toEqual([]);
    expect(await readdir(at("temp"))).toEqual([]);
  });

  test.each([
    ["cut off", "truncate -s 2000", "The recording was cut off while it was exported"],
    ["moved or deleted", "rm", "FFmpeg failed with"],
  ])("when the recording is %s meanwhile", async (_, command, sentence) => {
    const path = at("short-lived.m4s");
    await copyFile(footage[1]!.path, path);
    const clip = testClip([footage[0]!, { ...footage[1]!, path }], [played(0, 4)], {}, TINY);
    const ffmpegPath = await faulty(`${command.slice(0, 2)}-footage`, `${command} '${path}'`);
    const exporting = service({ ffmpegPath }).renderClip(clip, "clean", at("failed", "export.mp4"));
    await expect(exporting).rejects.toThrow(sentence);
    expect(await readdir(at("failed"))).toEqual([]);
  });

  test.each([
    ["its footage is gone", "lost.m4s", "segments", "Segment file does not exist: "],
    ["its footage is damaged", "damaged.m4s", "segments", "The joined recording has no usable duration"],
    ["its joined recording is damaged", "damaged.mp4", "rawPath", "Invalid data found"],
  ])("when %s", async (_, name, kind, sentence) => {
    if (name !== "lost.m4s") await writeFile(at(name), "noise");
    const clip = testClip(
      kind === "segments" ? [{ ...footage[1]!, path: at(name) }] : [],
      [played(0, 2)],
      kind === "rawPath" ? { rawPath: at(name) } : {},
    );
    const output = at("kept.mp4");
    await writeFile(output, "an earlier export");
    await expect(service().renderClip(clip, "clean", output)).rejects.toThrow(sentence);
    expect(await readFile(output, "utf8")).toBe("an earlier export");
  });
});

test("a recording that ends a little before its plan does is exported up to its end", async () => {
  const rawPath = at("half.mp4");
  await service().materializeClipPreview(testClip(footage, [played(0, 8)]), rawPath);
  await truncate(rawPath, Math.floor((await stat(rawPath)).size * 0.75));
  const half = testClip([], [played(0, 8)], { rawPath }, TINY);
  const exported = await service().renderClip(half, "clean", at("cut.mp4"));
  const [lost] = exported.lostFootage!;
  expect(exported.lostFootage).toEqual([{ start: expect.closeTo(6, -0.5), end: 8 }]);
  expect(exported.verified.durationSeconds).toBeCloseTo(lost!.start, 1);
  await expectMoments(exported.outputPath, { 1: 1, 3: 3 });

  const short = testClip(footage.slice(0, 3), [played(1, 8)], {}, TINY);
  short.userEdit!.sourceDurationSeconds = 8;
  const { lostFootage, verified } = await service().renderClip(short, "clean", at("short.mp4"));
  expect(lostFootage).toEqual([{ start: 6, end: 8 }]);
  expect(verified.durationSeconds).toBeCloseTo(5, 1);

  short.segments = footage.slice(0, 1);
  await expect(service().renderClip(short, "clean", at("short.mp4"))).rejects.toThrow(
    "The edit plan covers 7.00s but only 1.00s of footage was retained (6.00s missing across 1 recording group(s)). Refusing to export a clip cut from the wrong moments.",
  );
  short.userEdit!.segments = [played(6, 8)];
  await expect(service().renderClip(short, "clean", at("short.mp4"))).rejects.toThrow(
    "The edit plan covers 2.00s but only 0.00s of footage was retained, and no part of the plan falls inside it. There is nothing to export.",
  );
});

test("the camera keeps picture and sound with the chart behind a hole in the recording", async () => {
  await recordTimedCamera(at("running-on.webm"), 12, []);
  const missed = 3;
  const holed = footage.map((segment, index) => {
    const late = index < 2 ? 0 : missed;
    return { ...segment, startedAt: segment.startedAt + late, endedAt: segment.endedAt + late };
  });
  const camera = { webcamPath: at("running-on.webm"), webcamHasAudio: true, webcamOffsetSeconds: -0.5 };
  const placement = { frame: { x: 0, y: 0, width: 1, height: 1 }, cornerRadius: 0 };
  const webcam = { startSeconds: 0, endSeconds: 8, placement };
  const clip = testClip(holed, [played(0, 8)], camera, { ...TINY, webcam });
  const { outputPath } = await service().renderClip(clip, "clean", at("running-on.mp4"));

  const [frames, toneAt] = [await framesOf(outputPath), await toneOf(outputPath)];
  for (const [second, filmed] of [
    [1, 1.5],
    [3.8, 4.3],
    [4.2, 7.7],
    [7.2, 10.7],
  ] as const) {
    expect(frames[Math.round(second * TIMED.rate)]!.numberIn() / TIMED.rate).toBeCloseTo(filmed, 1);
    expect(toneAt(second)).toBeCloseTo(filmed % TONE.period, 1);
  }
});

test.each([
  ["whose camera lane was cut out says so", { startSeconds: 6, endSeconds: 8 }, 2],
  [
    "of what only the camera and the microphone have missed has no flaw",
    { startSeconds: 0, endSeconds: 8 },
    0,
  ],
])("a video %s", async (_, webcam, warnings) => {
  await recordCamera(at("late.webm"), 8);
  const late = [{ start: 5, end: 8 }];
  const camera = { webcamPath: at("late.webm"), webcamHasAudio: true, filmed: late, voiced: late };
  const clip = testClip(footage, [played(0, 1)], camera, { ...TINY, webcam });
  const result = await service().renderClip(clip, "clean", at("late.mp4"));
  expect(result.warnings ?? []).toHaveLength(warnings);
});
