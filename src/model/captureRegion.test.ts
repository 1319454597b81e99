import { expect, test } from "vitest";
import { mayShowPanel, regionIn } from "./captureRegion.ts";

const FRAMED_IN = { width: 1600, height: 900 };
const SMALL = { width: 800, height: 600 };

test.each([
  ["beside a panel of 300 points", [0, 0, 1300, 900], SMALL, [0, 0, 500, 600], false],
  ["above a panel of 200 points", [0, 0, 1600, 700], SMALL, [0, 0, 800, 400], false],
  ["that is the whole window", [0, 0, 1600, 900], SMALL, [0, 0, 800, 600], false],
  ["that shows one of two charts", [800, 0, 800, 900], SMALL, [400, 0, 400, 600], false],
  ["in the middle, of which at least a half stays", [560, 0, 480, 900], SMALL, [340, 0, 120, 600], true],
  ["in a larger window", [0, 0, 1280, 900], { width: 3200, height: 900 }, [0, 0, 2560, 900], false],
  ["on a 125 % screen", [0, 0, 1280, 900], { ...FRAMED_IN, scale: 1.25 }, [0, 0, 1200, 900], false],
] as const)("a region %s", (_, [left, top, across, down], picture, pixels, mayShow) => {
  const region = { x: left / 1600, y: top / 900, width: across / 1600, height: down / 900 };
  const framed = { ...region, framedIn: FRAMED_IN };
  const { x, y, width, height } = regionIn(framed, picture);
  const seen = [x * picture.width, y * picture.height, width * picture.width, height * picture.height];
  expect(seen.map(Math.round)).toEqual(pixels);
  expect(mayShowPanel(framed, picture)).toBe(mayShow);
  expect(regionIn(region, picture), "framed in a source of unknown size").toEqual(region);
  expect(mayShowPanel(region, picture)).toBe(false);
});
