import { expect, test } from "vitest";
import { findHints, findLines } from "./lines.ts";
import { Surface } from "./surface.ts";

test("a line is found, though another runs three pixels below it", () => {
  const [width, height, blue, orange] = [400, 200, 0xff6229, 0x0098ff];
  const colours = new Int32Array(width * height).fill(0x221713);
  colours.fill(blue, 100 * width, 101 * width).fill(orange, 103 * width, 104 * width);
  const surface = new Surface({ width, height, pixels: new Uint8Array(colours.buffer) });
  const found = findLines(surface, findHints(surface, { top: 0, bottom: height }), 10);
  expect(found.map(({ y, colour, isSolid }) => [y, colour, isSolid]).sort()).toEqual([
    [100.5, blue, true],
    [103.5, orange, true],
  ]);
});
