import { expect, test } from "vitest";
import type { ClipUserEdit } from "#model/clip.ts";
import { segment } from "../editor/testing/plannedClip.ts";
import { devClip } from "../testing/clips.ts";
import { describeCameraSound } from "./cameraSound.ts";

test.each([
  ["as long as the video, but for a moment", [0.4, 39.5], "Included"],
  ["that ends in it", [0, 30], "Until 0:15"],
  ["that begins in it", [24, 40], "From 0:12"],
  ["that begins and ends in it", [12, 30], "0:06 to 0:15"],
  ["that lies in footage that was cut out", [40, 60], undefined],
])("the export dialog tells of a camera's lane %s", (_, [startSeconds, endSeconds], told) => {
  const userEdit = {
    segments: [segment(0, 40, 2)],
    webcam: { startSeconds, endSeconds },
  } as ClipUserEdit;
  const clip = devClip(0, { webcamHasAudio: true, durationSeconds: 60, userEdit });
  expect(describeCameraSound(clip, undefined)).toBe(told);
});

test.each([
  [
    "in which Auto Edit hurries through a trade",
    [segment(0, 10), segment(10, 50, 8), segment(50, 60)],
    "In parts",
  ],
  [
    "that hurries through half a minute in a moment",
    [segment(0, 10), segment(10, 40, 20), segment(40, 60)],
    "In parts",
  ],
  ["that hurries to the trade", [segment(0, 10, 12), segment(10, 60)], "In parts"],
  ["that ends too fast to be heard", [segment(0, 10), segment(10, 60, 4)], "Until 0:10"],
  ["that is too fast to be heard throughout", [segment(0, 60, 4)], undefined],
])("the export dialog tells when the camera is heard in an edit %s", (_, segments, told) => {
  const clip = devClip(0, {
    webcamHasAudio: true,
    durationSeconds: 60,
    autoEdit: { segments, sourceDurationSeconds: 60, estimatedDurationSeconds: 20 },
  });
  expect(describeCameraSound(clip, undefined)).toBe(told);
});

test("the export dialog tells when the microphone was on", () => {
  const voiced = [{ start: 0, end: 12 }];
  const clip = devClip(0, { webcamHasAudio: true, durationSeconds: 40, voiced });
  expect(describeCameraSound(clip, undefined)).toBe("Until 0:12");
});

test.each([
  ["for a moment", 12, "Included"],
  ["for longer", 20, "In parts"],
])("the export dialog tells when the camera's sound in a merged clip pauses %s", (_, start, told) => {
  const voiced = [
    { start: 0, end: 10 },
    { start, end: 40 },
  ];
  const merge = { mergedAt: "", parts: [], join: "copy" as const, filmed: voiced, voiced };
  const userEdit = { segments: [segment(0, 40)] } as ClipUserEdit;
  const clip = devClip(0, { webcamHasAudio: true, durationSeconds: 40, merge, userEdit });
  expect(describeCameraSound(clip, undefined)).toBe(told);
});
