import { expect, test } from "vitest";
import { resolveWebcamPlacement } from "./webcamPlacement.ts";

const LANDSCAPE = 16 / 9;
const RATIOS = [9 / 16, 4 / 5, 1, 16 / 10];

test.each(RATIOS)("a circle in a corner stays one when the canvas becomes %d wide", (ratio) => {
  const placed = resolveWebcamPlacement(
    { frame: { x: 0.82, y: 0.68, width: 0.18, height: 0.32 } },
    LANDSCAPE,
  );
  const { frame } = resolveWebcamPlacement(placed, ratio);
  expect((frame.width / frame.height) * ratio).toBeCloseTo(1);
  expect([frame.x + frame.width, frame.y + frame.height]).toEqual([expect.closeTo(1), expect.closeTo(1)]);
  expect(frame.width * frame.height).toBeCloseTo(0.18 * 0.32);
});

test("a camera too wide for the new canvas fits into it, and one beside the chart stays there", () => {
  const wide = { frame: { x: 0.1, y: 0.1, width: 0.8, height: 0.3 }, canvasRatio: LANDSCAPE };
  const { frame } = resolveWebcamPlacement(wide, 9 / 16);
  expect(frame).toMatchObject({ x: 0, width: 1 });
  expect(((frame.width / frame.height) * 9) / 16).toBeCloseTo(((0.8 / 0.3) * 16) / 9);
  const half = { frame: { x: 0, y: 0, width: 0.4, height: 1 }, canvasRatio: LANDSCAPE };
  expect(resolveWebcamPlacement(half, 9 / 16).frame).toEqual(half.frame);
});

test("a frame that was saved without its canvas stretches with the canvas, as it did", () => {
  const frame = { x: 0.1, y: 0.1, width: 0.2, height: 0.3 };
  expect(resolveWebcamPlacement({ frame }, 9 / 16).frame).toEqual(frame);
});
