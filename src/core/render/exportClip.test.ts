/*
 * Exports small recorded clips through RenderService with real ffmpeg and judges the finished
 * files by their pixels, sound and frame counts. The first hook records the footage and camera
 * file that the tests share, and each test writes its export under its own name in the one
 * temporary folder. Tests in a file run one after another, which the checks for an empty temp
 * folder rely on. Expected moments follow from the played stretches: output time runs through them
 * in order, each divided by its speed.
 */
import { chmod, copyFile, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { ClipTemplate, SegmentRef, TextOverlay } from "#model/clip.ts";
import type { ClipLayout, LayoutElement } from "#model/layout.ts";
import { RenderService, type RenderServiceOptions } from "./renderService.ts";
import {
  ffmpeg,
  greyAt,
  pixelsAt,
  played,
  recordCamera,
  recordFootage,
  sourceSecondAt,
  testClip,
  testFolder,
} from "./testFootage.ts";

/**
 * Set once before the tests and then shared, so a test that needs a damaged or missing file makes
 * its own copy or path.
 */
let folder: Awaited<ReturnType<typeof testFolder>>;
let footage: SegmentRef[];
let cameraPath: string;

beforeAll(async () => {
  folder = await testFolder();
  footage = await recordFootage(join(folder.path, "recording"));
  cameraPath = join(folder.path, "camera.webm");
  // The camera runs for two seconds; the camera tests work out from this when it must vanish.
  await recordCamera(cameraPath, 2);
});
afterAll(() => folder.remove());

/**
 * Reads the folder when called, so it must not be used before the first hook has finished, for
 * instance in a table of cases.
 */
const at = (...parts: string[]) => join(folder.path, ...parts);
/**
 * Gives each export a new service with scratch files inside the test folder. The options come last
 * and can replace either root.
 */
const service = (options: RenderServiceOptions = {}) =>
  new RenderService({ tempRoot: at("temp"), thumbnailRoot: at("stills"), ...options });

/**
 * Makes a centred caption over source seconds 0 to 8; a test overrides only what it is about.
 */
const text = (more: Partial<TextOverlay>): TextOverlay => ({
  id: "caption",
  text: "",
  startSeconds: 0,
  endSeconds: 8,
  position: "center",
  ...more,
});
/** Exports at the recording's own tiny size wherever the canvas does not matter. */
const tiny = { aspect: "original" } as const;
/** For `toBeCloseTo`: within a sixth of a second. */
const CLOSE = 0.5;
/**
 * Keeps the camera wanted over all eight source seconds, so only its own running time limits where
 * it appears.
 */
const wholeLane = { webcam: { startSeconds: 0, endSeconds: 8 } };

describe("an export shows the right moments", () => {
  test.each<[ClipTemplate, number, number]>([
    ["clean", 1920, 1080],
    ["vertical", 1080, 1920],
    ["story", 1080, 1920],
    ["square", 1080, 1080],
  ])("in the %s template", async (template, width, height) => {
    // Plays 0.5 s at normal speed, then 3 s at fourfold speed in 0.75 s. That makes 1.25 s, or
    // 37.5 frames at 30 a second, rounded to 38.
    const clip = testClip(footage, [played(1, 1.5), played(5, 8, 4)]);
    const ratios: number[] = [];
    const output = at(`${template}.mp4`);
    const result = await service().renderClip(clip, template, output, ({ ratio }) => ratios.push(ratio));

    expect(result.verified).toMatchObject({ codec: "h264", width, height, frameCount: 38 });
    expect(await sourceSecondAt(output, 0.4)).toBeCloseTo(1.4, CLOSE);
    // Output 0.75 lies 0.25 s into the second stretch, which at speed 4 is source second 5 + 1 =
    // 6.
    expect(await sourceSecondAt(output, 0.75)).toBeCloseTo(6, CLOSE);
    // Progress must never step back, even though several chunks may report, and it must end at
    // exactly 1.
    expect(ratios).toEqual(ratios.toSorted((a, b) => a - b));
    expect(ratios.at(-1)).toBe(1);
    expect(result.thumbnailPath).toBe(at("stills", `${template}.jpg`));
    expect((await stat(result.thumbnailPath!)).size).toBeGreaterThan(0);
    // Joined footage and other scratch files must be gone once the export resolves.
    expect(await readdir(at("temp"))).toEqual([]);
  });

  test("in one pass as in chunks", async () => {
    const clip = testClip(footage, [played(0, 1), played(4, 8, 2)], {}, tiny);
    // The platform option leads to the single-pass pipeline, so the same timing rules are checked
    // on both ways of rendering.
    const result = await service({ platform: "freebsd" }).renderClip(clip, "clean", at("one-pass.mp4"));
    // One second plus four at double speed gives 3 s, or 90 frames.
    expect(result).toMatchObject({ pipeline: "legacy", verified: { frameCount: 90 } });
    expect(await sourceSecondAt(result.outputPath, 0.5)).toBeCloseTo(0.5, CLOSE);
    // Output 2 is one second into the fast stretch: 4 + 1 × 2 = 6.
    expect(await sourceSecondAt(result.outputPath, 2)).toBeCloseTo(6, CLOSE);
  });

  test("of a merged clip, whose recording is one file and stays untouched", async () => {
    const rawPath = at("merged.mp4");
    // The preview joins all fragments into one file, which then serves as the recording of a clip
    // without fragments.
    await service().materializeClipPreview(testClip(footage, [played(0, 8)]), rawPath);
    const before = await readFile(rawPath);
    const clip = testClip([], [played(3, 4)], { rawPath }, tiny);
    const { outputPath } = await service().renderClip(clip, "clean", at("from-merged.mp4"));
    expect(await sourceSecondAt(outputPath, 0.5)).toBeCloseTo(3.5, CLOSE);
    // Rendering onto the recording itself has to be refused before anything is written; the byte
    // comparison below proves that neither call changed it.
    await expect(service().renderClip(clip, "clean", rawPath)).rejects.toThrow("must not overwrite");
    expect(await readFile(rawPath)).toEqual(before);
  });

  test("of the framed region at its own size", async () => {
    // The right half at full height: 80 of the recording's 160 pixels across, all 90 down. The
    // reported size is the one measured in the finished file.
    const region = { x: 0.5, y: 0, width: 0.5, height: 1 };
    const clip = testClip(footage, [played(0, 1)], { region }, tiny);
    const { resolution } = await service().renderClip(clip, "clean", at("original.mp4"));
    expect(resolution).toMatchObject({ applied: "source", width: 80, height: 90 });
  });
});

describe("captions", () => {
  test("read letter for letter, for exactly their seconds", async () => {
    // Packs in characters with a meaning to ffmpeg's filter syntax, text expansion or subtitle
    // markup, so a missed escape alters the picture.
    const words = "it's 50%: [a], {b}; \\N \\ =x";
    const clip = testClip(
      footage,
      [played(0.5, 1.5), played(4, 6, 2)],
      {},
      { overlays: [text({ text: words, startSeconds: 1, endSeconds: 5 })] },
    );
    const { outputPath } = await service().renderClip(clip, "clean", at("caption.mp4"));

    // The reference drawing reads the words from a file with expansion off, so they need no
    // escaping and show what the caption must look like.
    await writeFile(at("words.txt"), words);
    const expected = at("expected.mp4");
    const drawn = `drawtext=textfile=${at("words.txt")}:expansion=none:font=Helvetica:fontcolor=white:fontsize=54:x=(w-text_w)/2:y=(h-text_h)/2`;
    const grey = "color=0x3f3f3f:s=1920x1080:r=30:d=1";
    await ffmpeg("-f", "lavfi", "-i", grey, "-vf", drawn, "-crf", "12", expected);
    // Turns pixels brighter than 200 white and the rest black, then averages blocks of 5 by 5.
    // Slight differences at letter edges stay small, while a wrong letter changes whole blocks.
    const bright = "format=gray,lut=y='gt(val,200)*255',crop=900:80,scale=180:16:flags=area";
    const letters = async (path: string, seconds: number) => [...(await pixelsAt(path, seconds, bright))];
    const [seen, wanted] = [await letters(outputPath, 1), await letters(expected, 0.5)];
    // Guards against a blank reference, which a blank export would match.
    expect(Math.max(...wanted)).toBeGreaterThan(100);
    expect(Math.max(...seen.map((value, index) => Math.abs(value - wanted[index]!)))).toBeLessThan(128);

    // Asks for a moment just before the frame's own time, so that rounding cannot skip to the next
    // one.
    const shown = async (frame: number) => Math.max(...(await letters(outputPath, frame / 30 - 0.01))) > 100;
    // Caption times are source seconds. Second 1 plays at output 0.5, frame 15; second 5 plays at
    // 1 + 1/2 = 1.5, frame 45. The caption is therefore seen on frames 15 to 44.
    expect(await Promise.all([14, 15, 44, 45].map(shown))).toEqual([false, true, true, false]);
  });
});

/**
 * Stacks elements in list order through z, unless an element brings its own.
 */
const mobile = (elements: Partial<LayoutElement>[]): ClipLayout => ({
  id: "layout",
  name: "Mine",
  aspect: "mobile",
  background: "#000000",
  elements: elements.map((element, index) => ({ id: `e${index}`, z: index, ...element }) as LayoutElement),
  createdAt: "",
  updatedAt: "",
});

describe("the camera", () => {
  // With this offset the two-second camera file covers source seconds 1 to 3.
  const withCamera = { webcamHasAudio: true, webcamOffsetSeconds: 1 };
  // Lists where silences begin and end, in whole seconds. The silencedetect filter reports in
  // ffmpeg's log at info level, hence the verbosity and the discarded output.
  const silences = async (path: string) => {
    const detect = ["-af", "silencedetect=d=0.3", "-vn", "-f", "null", "-"];
    const { stderr } = await ffmpeg("-v", "info", "-i", path, ...detect);
    return [...stderr.matchAll(/silence_(?:start|end): (-?[\d.]+)/g)].map((match) =>
      Math.round(Number(match[1])),
    );
  };

  test("shows and sounds only while it ran, and ends with the export", async () => {
    const recorded = { ...withCamera, webcamPath: cameraPath };
    const clip = testClip(footage, [played(0, 6)], recorded, { ...tiny, ...wholeLane });
    const { outputPath, warnings } = await service().renderClip(clip, "clean", at("camera.mp4"));
    expect(warnings).toBeUndefined();
    // Samples a point inside the camera's inset, which is bright while the camera runs and shows
    // darker footage otherwise.
    const inset = (seconds: number) => greyAt(outputPath, seconds, 0.085, 0.12);
    expect(await inset(0.5)).toBeLessThan(100);
    expect(await inset(2)).toBeGreaterThan(250);
    expect(await inset(3.5)).toBeLessThan(100);
    // Silent from 0 to 1 and from 3 to 6. The last number also shows that the sound lasts as long
    // as the six-second picture.
    expect(await silences(outputPath)).toEqual([0, 1, 3, 6]);
  });

  test("that cannot be read is told and left out", async () => {
    const webcamPath = at("broken.webm");
    await writeFile(webcamPath, "no video");
    // A damaged camera file costs a warning, not the export.
    const clip = testClip(footage, [played(0, 1)], { webcamPath }, { ...tiny, ...wholeLane });
    const { warnings } = await service().renderClip(clip, "clean", at("no-camera.mp4"));
    expect(warnings).toEqual([expect.stringContaining("carries no picture ffprobe could measure")]);
  });

  test("sits in a layout among charts and texts in their order", async () => {
    const layout = mobile([
      { kind: "chart", rect: { x: 0, y: 0, width: 1, height: 0.5 }, cornerRadius: 0.2 },
      { kind: "text", text: "under", rect: { x: 0, y: 0.6, width: 1, height: 0.2 }, fontSize: 0.2 },
      { kind: "webcam", rect: { x: 0, y: 0.6, width: 1, height: 0.2 } },
      { kind: "elapsed", rect: { x: 0, y: 0.9, width: 1, height: 0.1 } },
    ]);
    // Source 1 to 4 plays at output 0 to 3, so the camera, running from source 1 to 3, fills
    // output 0 to 2.
    const clip = testClip(footage, [played(1, 4)], { ...withCamera, webcamPath: cameraPath });
    const output = at("layout.mp4");
    const { verified, warnings } = await service().renderClipWithLayout(clip, layout, output);
    expect(verified).toMatchObject({ width: 1080, height: 1920, frameCount: 90 });
    expect(warnings).toEqual([expect.stringContaining("no entry marker")]);
    expect(await sourceSecondAt(output, 2, 0.5, 0.25)).toBeCloseTo(3, CLOSE);
    // The first point is the chart's rounded-off corner, where the black background shows; the
    // second is the camera, which hides the text under it.
    expect([await greyAt(output, 1, 0, 0), await greyAt(output, 1, 0.5, 0.7)]).toEqual([0, 255]);
    // At 2.5 s the camera has ended, and the background beside the text shows again.
    expect(await greyAt(output, 2.5, 0.02, 0.7)).toBe(0);
  });
});

test("a layout's text is as large as a caption of the same size", async () => {
  const letter = { kind: "text", text: "H", fontSize: 0.2 } as const;
  // The layout's letter sits in the left half and the caption's in the right, so one frame holds
  // both.
  const layout = {
    ...mobile([{ ...letter, rect: { x: 0, y: 0.4, width: 0.5, height: 0.2 } }]),
    aspect: "square",
  };
  const caption = text({ text: "H", fontSize: 0.2, x: 0.75, y: 0.5 });
  const clip = testClip(footage, [played(0, 0.2)], {}, { overlays: [caption] });
  const { outputPath } = await service().renderClipWithLayout(clip, layout as ClipLayout, at("letters.mp4"));
  const heightOf = async (side: number) => {
    const half = await pixelsAt(outputPath, 0.1, `crop=iw/2:ih:iw/2*${side}:0`);
    // The cropped half is 540 pixels wide with one grey byte each; counting rows with a bright
    // pixel gives the letter's height.
    const rows = Array.from({ length: 1080 }, (_, row) => half.subarray(row * 540, (row + 1) * 540));
    return rows.filter((row) => row.some((grey) => grey > 128)).length;
  };
  const [inLayout, asCaption] = [await heightOf(0), await heightOf(1)];
  // Two missing letters would also be equally tall, so one must be clearly there.
  expect(asCaption).toBeGreaterThan(100);
  expect(Math.abs(inLayout - asCaption)).toBeLessThanOrEqual(3);
});

describe("a failed export leaves nothing behind and the old file as it was", () => {
  /** An ffmpeg that misbehaves whenever it is to encode. */
  const faulty = async (name: string, misbehaviour: string) => {
    const path = at(`${name}.sh`);
    // The loop leaves the last argument, the output path, in $last. Calls without libx264 go on to
    // the real ffmpeg, so joining and probing still work.
    await writeFile(
      path,
      `#!/bin/sh\ncase "$*" in *libx264*) for last; do :; done\n${misbehaviour}\n;; esac\nexec ffmpeg "$@"\n`,
    );
    await chmod(path, 0o755);
    return path;
  };

  // The first two leave half a file behind. With exec, sleep takes over the shell's process, so
  // killing it leaves no child. Ignoring XFSZ turns the size limit into a failed write, which
  // ffmpeg reports with exit code 1.
  test.each([
    ["ffmpeg dies", 'echo half > "$last"; kill -9 $$', "FFmpeg failed with signal SIGKILL"],
    ["ffmpeg hangs", 'echo half > "$last"; exec sleep 60', "FFmpeg failed with signal SIGKILL"],
    ["the disk fills", "trap '' XFSZ; ulimit -f 1", "FFmpeg failed with exit code 1: "],
  ])("when %s", async (name, misbehaviour, sentence) => {
    const output = at("failed", "export.mp4");
    const clip = testClip(footage, [played(0, 4)], {}, tiny);
    const ffmpegPath = await faulty(name.replaceAll(" ", "-"), misbehaviour);
    // The hanging program would sleep for a minute, so the expected SIGKILL has to come from the
    // renderer's own watch.
    const silenceCheckMs = name === "ffmpeg hangs" ? 10 : undefined;
    const failing = service({ ffmpegPath, silenceCheckMs }).renderClip(clip, "clean", output);
    await expect(failing).rejects.toThrow(sentence);
    // The folder may never have been made, which counts as empty too.
    expect(await readdir(at("failed")).catch(() => [])).toEqual([]);
    expect(await readdir(at("temp"))).toEqual([]);
  });

  test("when a fragment is missing", async () => {
    const lost = at("lost.m4s");
    // Deletes a copy rather than the shared fragment, which other tests still read.
    await copyFile(footage[1]!.path, lost);
    const clip = testClip([footage[0]!, { ...footage[1]!, path: lost }], [played(0, 4)]);
    await rm(lost);
    const output = at("kept.mp4");
    await writeFile(output, "an earlier export");
    await expect(service().renderClip(clip, "clean", output)).rejects.toThrow(
      `Segment file does not exist: ${lost}`,
    );
    // The sources are checked before anything is staged, so the earlier export keeps its content.
    expect(await readFile(output, "utf8")).toBe("an earlier export");
  });

  test("when most of the footage was lost", async () => {
    const clip = testClip(footage.slice(0, 2), [played(0, 8)]);
    // Two fragments hold 4 s of the 8 planned. The missing 4 s exceed the limit of max(3, 8 ×
    // 0.15) = 3, so the plan is refused instead of shortened.
    clip.autoEdit!.sourceDurationSeconds = 8;
    await expect(service().renderClip(clip, "clean", at("short.mp4"))).rejects.toThrow(
      "The edit plan covers 8.00s but only 4.00s of footage was retained (4.00s missing across 1 recording group(s)).",
    );
  });
});
