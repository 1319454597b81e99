import { expect, test } from "vitest";
import { findHints, findLines, hasLineLike } from "./lines.ts";
import { Surface } from "./surface.ts";

const [BLUE, ORANGE] = [0xff6229, 0x0098ff];

test.each([
  [3, "orange", ORANGE],
  [4, "blue", BLUE],
])("a blue line is found, though another runs %i pixels below it, in %s", (distance, _, other) => {
  const [width, height] = [400, 200];
  const colours = new Int32Array(width * height).fill(0x221713);
  const below = 100 + distance;
  colours.fill(BLUE, 100 * width, 101 * width).fill(other, below * width, (below + 1) * width);
  const surface = new Surface({ width, height, pixels: new Uint8Array(colours.buffer) });
  const found = findLines(surface, findHints(surface), 10);
  expect(found.map(({ y, colour, isSolid }) => [y, colour, isSolid]).sort()).toEqual([
    [100.5, BLUE, true],
    [below + 0.5, other, true],
  ]);
});

test("the ground of a chart is no line, though a blue curve crosses it, and blue letters stand beside it", () => {
  const [width, height, y] = [600, 200, 100];
  const colours = new Int32Array(width * height);
  for (let row = 0; row < height; row++) colours.fill(0x261b17, row * width, row * width + 400);
  for (const x of [10, 420, 432, 444, 456, 468, 480, 492])
    colours.fill(x < 400 ? BLUE : 0x3c2616, y * width + x, y * width + x + 2);
  const surface = new Surface({ width, height, pixels: new Uint8Array(colours.buffer) });
  const line = { y, colour: BLUE, ground: 0x261b17, isSolid: true, left: 0, length: 400 };
  expect(hasLineLike(surface, line, [y], 10)).toBe(false);
});

test("a line that is known by its colour is also seen on a darkened page", () => {
  const [width, height] = [400, 200];
  const colours = new Int32Array(width * height).fill(0x0b0909).fill(0x163502, 100 * width, 101 * width);
  const surface = new Surface({ width, height, pixels: new Uint8Array(colours.buffer) });
  const line = { y: 100.5, colour: 0x3caa00, ground: 0x1c1917, isSolid: true, left: 0, length: width };
  expect(hasLineLike(surface, line, [100], 10)).toBe(true);
});
