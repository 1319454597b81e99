import { writeFile } from "node:fs/promises";
import { beforeAll, describe, expect, test } from "vitest";
import type { MergeInfo } from "#model/clip.ts";
import {
  CLOSE,
  ffmpeg,
  greyAt,
  greysAt,
  played,
  recordCamera,
  sourceSecondAt,
  TINY,
  testClip,
  testLayout,
} from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";

const { at, footage, service } = testRecording();
const cameraPath = at("camera.webm");
beforeAll(() => recordCamera(cameraPath, 2));

const wholeLane = { webcam: { startSeconds: 0, endSeconds: 8 } };

describe("the camera", () => {
  const withCamera = { webcamHasAudio: true, webcamOffsetSeconds: 1 };
  const silences = async (path: string) => {
    const detect = ["-af", "silencedetect=d=0.3", "-vn", "-f", "null", "-"];
    const { stderr } = await ffmpeg("-v", "info", "-i", path, ...detect);
    return [...stderr.matchAll(/silence_(?:start|end): (-?[\d.]+)/g)].map((match) =>
      Math.round(Number(match[1])),
    );
  };

  test("shows and sounds only while it ran, and ends with the export", async () => {
    const recorded = { ...withCamera, webcamPath: cameraPath };
    const clip = testClip(footage, [played(0, 6, 0.5)], recorded, { ...TINY, ...wholeLane });
    const { outputPath, warnings } = await service().renderClip(clip, "clean", at("camera.mp4"));
    expect(warnings).toBeUndefined();
    const [before, during, after] = await greysAt(outputPath, [1.8, 4, 6.2], 0.085, 0.12);
    expect(before).toBeLessThan(100);
    expect(during).toBeGreaterThan(250);
    expect(after).toBeLessThan(100);
    expect(await silences(outputPath)).toEqual([0, 2, 6, 12]);
  });

  test("of a merged clip leaves the chart free where a part had none", async () => {
    const filmed = [1, 2.5].map((start) => ({ start, end: start + 0.5 }));
    const merge = { filmed } as MergeInfo;
    const recorded = { ...withCamera, webcamPath: cameraPath, merge };
    const clip = testClip(footage, [played(0, 4, 0.5)], recorded, { ...TINY, ...wholeLane });
    const { outputPath } = await service().renderClip(clip, "clean", at("merged-camera.mp4"));
    const greys = await greysAt(outputPath, [1.8, 2.5, 4, 5.5, 6.2], 0.085, 0.12);
    expect(greys.map((grey) => grey > 250)).toEqual([false, true, false, true, false]);
  });

  test("that cannot be read is told and left out", async () => {
    const webcamPath = at("broken.webm");
    await writeFile(webcamPath, "no video");
    const clip = testClip(footage, [played(0, 1)], { webcamPath }, { ...TINY, ...wholeLane });
    const { warnings } = await service().renderClip(clip, "clean", at("no-camera.mp4"));
    expect(warnings).toEqual([expect.stringContaining("carries no picture ffprobe could measure")]);
  });

  test("that has no picture is still heard in a layout", async () => {
    const webcamPath = at("voice.webm");
    await ffmpeg("-i", cameraPath, "-vn", "-c", "copy", webcamPath);
    const layout = testLayout("square", [{ kind: "webcam", rect: { x: 0, y: 0, width: 1, height: 1 } }]);
    const clip = testClip(footage, [played(0, 2)], { ...withCamera, webcamPath });
    const { outputPath, warnings } = await service().renderClipWithLayout(clip, layout, at("voice.mp4"));
    expect(warnings).toEqual([expect.stringContaining("carries no picture ffprobe could measure")]);
    expect(await silences(outputPath)).toEqual([0, 1]);
  });

  test("that the edit hides is left out of a layout, and told", async () => {
    const layout = testLayout("square", [{ kind: "webcam", rect: { x: 0, y: 0, width: 1, height: 1 } }]);
    const hidden = { webcam: { startSeconds: 0, endSeconds: 8, hidden: true } };
    const recorded = { ...withCamera, webcamPath: cameraPath };
    const clip = testClip(footage, [played(1, 2)], recorded, { ...TINY, ...hidden });
    const { outputPath, warnings } = await service().renderClipWithLayout(clip, layout, at("hidden.mp4"));
    expect(warnings).toEqual([
      "The camera lane is hidden in this edit, so the webcam element draws nothing.",
    ]);
    expect(await greyAt(outputPath, 0.5, 0.5, 0.5)).toBe(0);
  });

  test("that is gone is told once", async () => {
    const layout = testLayout("square", [{ kind: "webcam", rect: { x: 0, y: 0, width: 1, height: 1 } }]);
    const clip = testClip(footage, [played(0, 1)], { webcamPath: at("gone.webm") });
    const result = await service().renderClipWithLayout(clip, layout, at("gone.mp4"));
    expect(result).toMatchObject({
      lacksCamera: true,
      warnings: [expect.stringContaining("could not be used")],
    });
  });

  test("that a trader does not have is missing from no layout", async () => {
    const layout = testLayout("square", [{ kind: "webcam", rect: { x: 0, y: 0, width: 1, height: 1 } }]);
    const clip = testClip(footage, [played(0, 1)]);
    const { warnings } = await service().renderClipWithLayout(clip, layout, at("without-camera.mp4"));
    expect(warnings).toEqual([]);
  });

  test.each([
    ["stopped long before", -20],
    ["started after", 20],
  ])("that %s the edit leaves it silent", async (_, webcamOffsetSeconds) => {
    const recorded = { ...withCamera, webcamPath: cameraPath, webcamOffsetSeconds };
    const clip = testClip(footage, [played(0, 1), played(4, 6, 2)], recorded, { ...TINY, ...wholeLane });
    const { outputPath } = await service().renderClip(clip, "clean", at("silent.mp4"));
    expect(await silences(outputPath)).toEqual([0, 2]);
  });

  test("that was thought to have sound and has none is told", async () => {
    const webcamPath = at("mute.webm");
    await ffmpeg("-i", cameraPath, "-an", "-c", "copy", webcamPath);
    const clip = testClip(footage, [played(0, 1)], { ...withCamera, webcamPath }, TINY);
    const { warnings } = await service().renderClip(clip, "clean", at("mute.mp4"));
    expect(warnings).toEqual([expect.stringContaining("carries no sound")]);
  });

  test("sits in a layout among charts and texts in their order", async () => {
    const layout = testLayout("mobile", [
      { kind: "chart", rect: { x: 0, y: 0, width: 1, height: 0.5 }, cornerRadius: 0.2 },
      { kind: "text", text: "under", rect: { x: 0, y: 0.6, width: 1, height: 0.2 }, fontSize: 0.2 },
      { kind: "webcam", rect: { x: 0, y: 0.6, width: 1, height: 0.2 } },
      { kind: "elapsed", rect: { x: 0, y: 0.9, width: 1, height: 0.1 } },
    ]);
    const clip = testClip(footage, [played(1, 4, 10)], { ...withCamera, webcamPath: cameraPath });
    const output = at("layout.mp4");
    const { verified, warnings } = await service().renderClipWithLayout(clip, layout, output);
    expect(verified).toMatchObject({ width: 1080, height: 1920, frameCount: 9 });
    expect(warnings).toEqual([expect.stringContaining("no entry marker")]);
    expect(await sourceSecondAt(output, 0.2, 0.5, 0.25)).toBeCloseTo(3, CLOSE);
    expect([await greyAt(output, 0.1, 0, 0), await greyAt(output, 0.1, 0.5, 0.7)]).toEqual([0, 255]);
    expect(await greyAt(output, 0.25, 0.02, 0.7)).toBe(0);
  });
});
