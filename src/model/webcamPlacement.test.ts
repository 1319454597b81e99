import { expect, test } from "vitest";
import { resolveWebcamPlacement } from "./webcamPlacement.ts";

test.each([9 / 16, 1, 16 / 9])(
  "an unplaced camera is a circle in the corner of a canvas %d wide",
  (ratio) => {
    const { frame, cornerRadius } = resolveWebcamPlacement(undefined, ratio);
    expect((frame.width / frame.height) * ratio).toBeCloseTo(1);
    expect([frame.x, frame.y, frame.height, cornerRadius]).toEqual([0.045, 0.045, 0.22, 0.5]);
  },
);

test("a placed camera has the same fractions of every canvas", () => {
  const frame = { x: 0.1, y: 0.1, width: 0.2, height: 0.3 };
  expect(resolveWebcamPlacement({ frame }, 9 / 16).frame).toEqual(frame);
  expect(resolveWebcamPlacement({ frame }, 16 / 9).frame).toEqual(frame);
});
