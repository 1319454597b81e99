import { expect, test } from "vitest";
import { Surface } from "../picture/surface.ts";
import { groundsAround } from "./heldPosition.ts";

test("a line of the grid is not taken for the ground of the chart", () => {
  const [width, height] = [400, 200];
  const pixels = new Uint8Array(width * height * 4);
  for (const row of [44, 144]) pixels.fill(28, row * width * 4, (row + 1) * width * 4);
  const line = { y: 100.5, colour: 0xff6229, ground: 0, isSolid: true, left: 0, length: width };
  expect(groundsAround(new Surface({ width, height, pixels }), line)).toEqual([0, 0, 0]);
});
