/*
 * Renders a layout with two charts, a camera and an emoji over a cut and sped-up recording, then
 * reads the finished frames back. The footage carries its frame number in the picture, so each box
 * can be checked against the source second that the plan puts at that output frame.
 */
import { expect, test } from "vitest";
import { defaultSpawn, type ProcessSpawner } from "../programs/mediaProcess.ts";
import { played, testClip, testLayout } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";
import {
  type Box,
  fractionsOf,
  frameInForce,
  framesOf,
  recordTimedCamera,
  recordTimedScreen,
  sourceSecondOf,
  TIMED,
} from "../testing/timedFootage.ts";

const { at, serviceWithBrowser } = testRecording();
const SECONDS = 80;

/** In pixels of the frames that are read back at the footage's size. On the canvas the box has the footage's shape. */
const boxAt = (x: number, y: number): Box => ({ x, y, width: 96, height: 128 / 3 });
const [COVERED, CONTAINED, CAMERA, TEXT] = [boxAt(0, 0), boxAt(96, 0), boxAt(96, 48), boxAt(0, 48)];

test("a layout's pictures and emoji are there in every frame, also where two chunks meet", async () => {
  const webcamPath = at("camera.webm");
  const [screen] = await Promise.all([
    recordTimedScreen(at("screen"), SECONDS, []),
    recordTimedCamera(webcamPath, SECONDS, []),
  ]);
  // The plan starts before the camera does at 1.1 and ends after it stops at 79.9, so frames
  // without a camera picture occur at both ends.
  const plan = [played(1.01, 1.2), played(2, 79.5, 100), played(79.8, SECONDS)];
  const webcam = { startSeconds: 1.1, endSeconds: 79.9 };
  const layout = testLayout("desktop", [
    { kind: "chart", rect: fractionsOf(COVERED), cornerRadius: 0.03 },
    { kind: "chart", rect: fractionsOf(CONTAINED), cornerRadius: 0.03, fit: "contain" },
    { kind: "webcam", rect: fractionsOf(CAMERA), cornerRadius: 0.03 },
    { kind: "text", text: "🟥", rect: fractionsOf(TEXT), fontSize: 0.2 },
  ]);
  const written: string[] = [];
  const spawn: ProcessSpawner = (command, args, options) => {
    written.push(args.at(-1)!);
    return defaultSpawn(command, args, options);
  };

  const clip = testClip(screen, plan, { webcamPath }, { webcam });
  await serviceWithBrowser({ platform: "linux", spawn }).renderClipWithLayout(clip, layout, at("layout.mp4"));

  // Without a second chunk the test would pass and say nothing about the place where two meet.
  expect(written).toContainEqual(expect.stringContaining("chunk-001"));
  const frames = await framesOf(at("layout.mp4"));
  // The point lies in the middle of the text box, where the red square must show: much red, little
  // green.
  expect(frames.every(({ colorAt }) => colorAt(48, 69)[0] > 180 && colorAt(48, 69)[1] < 90)).toBe(true);
  expect(frames.map((frame) => [COVERED, CONTAINED, CAMERA].map(frame.numberIn))).toEqual(
    frames.map((_, index) => {
      const second = sourceSecondOf(plan, index / TIMED.rate);
      const number = frameInForce(second, []);
      // Both charts must show the number in force at that second; the camera's box reads 0 outside
      // its time.
      return [number, number, second >= webcam.startSeconds && second < webcam.endSeconds ? number : 0];
    }),
  );
});
