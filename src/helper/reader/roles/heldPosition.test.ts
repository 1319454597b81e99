import { expect, test } from "vitest";
import { panesAround } from "../axis/panes.ts";
import { Surface } from "../picture/surface.ts";
import { recognize } from "../text/recognize.ts";
import { TextReader } from "../text/textReader.ts";
import { lookFor } from "./heldPosition.ts";

test("lines of the grid are not taken for the ground of a chart that was turned from light to dark", () => {
  const [width, height] = [400, 400];
  const pixels = new Uint8Array(width * height * 4);
  for (let row = 10; row < height; row += 24) pixels.fill(28, row * width * 4, (row + 1) * width * 4);
  const line = { y: 200.5, colour: 0xff6229, ground: 0xffffff, isSolid: true, left: 0, length: width };
  const surface = new Surface({ width, height, pixels });
  const held = { line, left: 250, x: 350, textHeight: 10 };
  const chart = { rows: [], panes: panesAround(surface) };
  const sight = { surface, lifted: surface, phrases: [], panels: [], reader: new TextReader(recognize) };
  expect(lookFor(held, sight, chart).isGone).toBe(true);
});
