import { expect, test } from "vitest";
import type { Rect } from "./geometry.ts";
import { resolveWebcamPlacement } from "./webcamPlacement.ts";

test.each([9 / 16, 1, 16 / 9])(
  "an unplaced camera is a circle in the corner of a canvas %d wide",
  (ratio) => {
    const { frame, cornerRadius } = resolveWebcamPlacement(undefined, ratio);
    expect((frame.width / frame.height) * ratio).toBeCloseTo(1);
    expect([frame.x, frame.y, frame.height, cornerRadius]).toEqual([0.045, 0.045, 0.22, 0.5]);
  },
);

test("a placed camera keeps its height, its proportions and its place between the edges", () => {
  const [landscape, portrait] = [16 / 9, 9 / 16];
  const circle = { x: 0.82, y: 0.6, width: 0.18, height: 0.32 };
  const on = (frame: Rect, placedOn: number | undefined, canvasRatio: number) =>
    resolveWebcamPlacement({ frame, canvasRatio: placedOn }, canvasRatio).frame;
  const width = (0.18 * landscape) / portrait;
  expect(on(circle, landscape, portrait)).toEqual({ ...circle, x: expect.closeTo(1 - width), width });
  expect(on(circle, undefined, portrait)).toEqual(circle);
  // A strip as wide as the canvas cannot keep its height: it is scaled down.
  const strip = { x: 0, y: 0, width: 1, height: 0.3 };
  expect(on(strip, landscape, portrait)).toEqual({ ...strip, height: expect.closeTo((0.3 * 81) / 256) });
});
