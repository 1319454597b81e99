/*
 * Encodes pictures with `toJpeg`, decodes them with an independent library and compares size and
 * colours with the original.
 */
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { expect, test } from "vitest";
import { toJpeg } from "./jpeg.ts";
import { generateChart } from "./reader/testing/generatedChart.ts";

const noise = (width: number, height: number) => ({
  width,
  height,
  pixels: Uint8Array.from(
    { length: width * height * 4 },
    (_, at) => (Math.imul(at, at + 0x9e3779b1) >>> 13) % 256,
  ),
});

test.each([
  ["a chart", (await generateChart(1)).picture, 2],
  ["noise of an odd size", noise(37, 21), 10],
])("the JPEG of %s shows it to another decoder", async (_, picture, meanError) => {
  const image = await loadImage(Buffer.from(toJpeg(picture).jpegBase64, "base64"));
  const canvas = createCanvas(image.width, image.height);
  canvas.getContext("2d").drawImage(image, 0, 0);
  // Alpha counts as no error yet stays in the divisor, so a limit of 10 allows about 13.3 per
  // colour value.
  const errors = canvas.data().map((value, at) => (at % 4 === 3 ? 0 : Math.abs(value - picture.pixels[at]!)));
  expect([image.width, image.height]).toEqual([picture.width, picture.height]);
  expect(errors.reduce((sum, error) => sum + error, 0) / errors.length).toBeLessThan(meanError);
});
