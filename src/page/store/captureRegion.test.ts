import { expect, test } from "vitest";
import { formatRegionRatio } from "#model/geometry.ts";
import { describeCaptureRegion, parseCaptureRegion } from "./captureRegion.ts";

test.each([
  [{ x: 0.5, y: 0, width: 0.50005, height: 1, note: "extra" }, true],
  [{ x: 0.5, y: 0, width: 0.5002, height: 1 }, false],
  [{ x: 0, y: 0, width: 0, height: 1 }, false],
  [{ x: -0.1, y: 0, width: 1, height: 1 }, false],
  [{ x: "0", y: 0, width: 1, height: 1 }, false],
  [{ x: Number.NaN, y: 0, width: 1, height: 1 }, false],
  [null, false],
])("region %j is valid: %s", (value, valid) => {
  const region = parseCaptureRegion(value);
  expect(region !== undefined).toBe(valid);
  if (region) expect(Object.keys(region)).toEqual(["x", "y", "width", "height"]);
});

test.each([
  [{ width: 1920, height: 1080 }, "16:9"],
  [{ width: 1280, height: 1024 }, "5:4"],
  [{ width: 1366, height: 768 }, "1.78:1"],
  [{ width: 0, height: 768 }, "—"],
])("ratio of %j", (size, ratio) => {
  expect(formatRegionRatio(size)).toBe(ratio);
});

test.each([
  [{ x: 0.0005, y: 0, width: 0.9995, height: 1 }, "Full source", "1919 × 1080 pt · 1.78:1"],
  [{ x: 0.25, y: 0.5, width: 0.5, height: 0.5 }, "960 × 540 pt", "16:9 · offset 25% / 50% from the top left"],
])("region %j is described", (region, title, detail) => {
  expect(describeCaptureRegion(region, { width: 1920, height: 1080 })).toMatchObject({ title, detail });
});
