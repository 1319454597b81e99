import { describe, expect, test } from "vitest";
import { formatRegionRatio, type Rect } from "#model/geometry.ts";
import {
  applyRegionPreset,
  drawRegion,
  formatRegionSize,
  fractionToRegion,
  moveRegionTo,
  presetRegion,
  regionToFraction,
  resizeRegion,
} from "./geometry.ts";

const SCREEN = { width: 1920, height: 1080 };
const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });

test.each([
  ["full", rect(0, 0, 1920, 1080), "16:9"],
  ["desktop-16-9", rect(0, 0, 1920, 1080), "16:9"],
  ["mobile-9-16", rect(656.25, 0, 607.5, 1080), "0.56:1"],
  ["square-1-1", rect(420, 0, 1080, 1080), "1:1"],
] as const)("the preset %s over a whole screen", (preset, expected, ratio) => {
  expect(presetRegion(preset, SCREEN)).toEqual(expected);
  expect(formatRegionRatio(expected)).toBe(ratio);
});

test("a preset keeps the centre and never enlarges", () => {
  const square = applyRegionPreset(rect(100, 100, 800, 400), "square-1-1", SCREEN);
  expect(square).toEqual(rect(300, 100, 400, 400));
  expect(applyRegionPreset(square, "square-1-1", SCREEN)).toEqual(square);
  expect(applyRegionPreset(rect(0, 0, 300, 600), "desktop-16-9", SCREEN)).toEqual(
    rect(0, 215.625, 300, 168.75),
  );
});

test("trying the presets in turn ends at the smallest region, which is restored the next time", () => {
  const source = { width: 1568, height: 882 };
  let region = presetRegion("full", source);
  for (let turn = 0; turn < 6; turn++)
    region = applyRegionPreset(applyRegionPreset(region, "desktop-16-9", source), "mobile-9-16", source);
  expect(region.width).toBe(64);
  expect(fractionToRegion(regionToFraction(region, source)!, source)?.width).toBeCloseTo(64);
});

test("a sliver at the edge is confirmed as a region with which a session can start", () => {
  expect(regionToFraction(rect(1910, 540, 10, 5.625), SCREEN)).toEqual(rect(0.99, 0.5, 0.01, 0.01));
});

describe("resizing", () => {
  const base = rect(500, 300, 400, 200);
  test.each([
    ["an edge past the opposite one", "e", { x: 100, y: 400 }, undefined, rect(500, 300, 64, 200)],
    ["a corner out of the source", "nw", { x: -50, y: -50 }, undefined, rect(0, 0, 900, 500)],
    ["a locked corner farther down than right", "se", { x: 600, y: 700 }, 1, rect(500, 300, 400, 400)],
    ["a locked edge grows around its middle", "e", { x: 1100, y: 0 }, 1, rect(500, 100, 600, 600)],
    ["a locked top edge stops at the source", "n", { x: 0, y: -900 }, 1, rect(450, 0, 500, 500)],
  ] as const)("%s", (_, handle, pointer, aspect, expected) => {
    expect(resizeRegion(base, handle, pointer, SCREEN, { aspect })).toEqual(expected);
  });

  test("a source of 50 points has no smaller region", () => {
    const low = { width: 400, height: 50 };
    expect(resizeRegion(rect(0, 0, 400, 50), "w", { x: 390, y: 0 }, low)).toEqual(rect(350, 0, 50, 50));
  });
});

test("a click on the shade draws the smallest region there", () => {
  const click = (x: number, y: number, aspect?: number) => drawRegion({ x, y }, { x, y }, SCREEN, { aspect });
  expect(click(300, 200)).toEqual(rect(300, 200, 64, 64));
  expect(click(1910, 1075)).toEqual(rect(1856, 1016, 64, 64));
  expect(click(300, 200, 16 / 9)).toEqual(rect(300, 200, 64 * (16 / 9), 64));
  expect(click(1910, 200, 16 / 9).width).toBe(10);
});

test("fractions stay inside the source and come back as the same region", () => {
  const region = regionToFraction(rect(1800, 0, 607.5, 1080), SCREEN)!;
  expect(region.x + region.width).toBeLessThanOrEqual(1);
  expect(fractionToRegion(region, SCREEN)).toEqual(rect(1312.5, 0, 607.5, 1080));
  expect(fractionToRegion({ x: 0, y: 0, width: 0.01, height: 1 }, SCREEN)).toBeUndefined();
  expect(moveRegionTo(rect(0, 0, 100, 100), 1900, -5, SCREEN)).toEqual(rect(1820, 0, 100, 100));
  expect(regionToFraction(rect(0, 0, 10, 10), { width: 0, height: 0 })).toBeUndefined();
});

test.each([
  [2, "1600 × 900 px (800 × 450 pt @2x)"],
  [1, "800 × 450 px"],
  [undefined, "800 × 450 px"],
])("the size at scale %s", (scale, expected) => {
  expect(formatRegionSize({ width: 800, height: 450 }, scale)).toBe(expected);
});
