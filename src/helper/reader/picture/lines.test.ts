import { expect, test } from "vitest";
import { findHints, findLines } from "./lines.ts";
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
  const found = findLines(surface, findHints(surface, { top: 0, bottom: height }), 10);
  expect(found.map(({ y, colour, isSolid }) => [y, colour, isSolid]).sort()).toEqual([
    [100.5, BLUE, true],
    [below + 0.5, other, true],
  ]);
});
