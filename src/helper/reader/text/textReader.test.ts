/*
 * Draws short texts in several fonts, has a `TextReader` with the real recogniser read them back,
 * and checks both the words and whether the reader is sure of them. Each read makes a new reader,
 * so nothing remembered from one look can answer for the next.
 */
import { createCanvas } from "@napi-rs/canvas";
import { expect, test } from "vitest";
import { Surface } from "../picture/surface.ts";
import { recognize } from "./recognize.ts";
import { TextReader } from "./textReader.ts";

/** The network was not trained on the first of these fonts. */
const FONTS = [
  '13px "DejaVu Serif"',
  'bold 11px "Liberation Sans"',
  '12px "DejaVu Sans Mono"',
  '24px "DejaVu Sans"',
];

/** `cut` is the share of a digit that is missing at the end. */
function read(text: string, font: string, cut = 0) {
  const canvas = createCanvas(400, 60);
  const pen = canvas.getContext("2d");
  pen.fillRect(0, 0, 400, 60);
  pen.font = font;
  pen.fillStyle = "#26a69a";
  pen.fillText(text, 10, 40);
  const ink = pen.measureText(text);
  // With a `cut` of 0.5 and digits 8 pixels wide, the edge moves 4 pixels to the left, and the
  // black box below hides half of the last digit.
  const right = Math.ceil(10 + ink.actualBoundingBoxRight - cut * pen.measureText("0").width);
  pen.fillStyle = "#000";
  pen.fillRect(right, 0, 400, 60);
  const [top, bottom] = [
    40 - Math.ceil(ink.actualBoundingBoxAscent),
    41 + Math.ceil(ink.actualBoundingBoxDescent),
  ];
  const surface = new Surface({ width: 400, height: 60, pixels: canvas.data() });
  return new TextReader(recognize).read(surface, { left: 10, top, right: right + 1, bottom, ground: 0 });
}

test.each([
  ["+1,365.50 USD", "+1,365.50 USD"],
  ["−€43.03", "-€43.03"],
  ["+£608.07", "+£608.07"],
  ["-$7", "-$7"],
  ["+0.39%", "+0.39%"],
  ["111", "111"],
  ["100,000", "100,000"],
  ["1.000", "1.000"],
  ["2'019.37", "2019.37"],
  ["CL1!", "CL1!"],
  ["12  ×", "12"],
  ["POS: -15", "POS: -15"],
  ["DELL 100", "DELL 100"],
  ["BUD", "BUD"],
  ["▲ Buy 1.00", "Buy 1.00"],
  ["▼ Sell 5.00", "Sell 5.00"],
  ["PINS", "PINS"],
  ["CAKE", "CAKE"],
])("%s is read in any face", (written, text) => {
  for (const font of FONTS) expect(read(written, font), font).toMatchObject({ text, isSure: true });
});

test.each(["⇅", "✕"])("the picture %s on a button is no text", (sign) => {
  expect(read(sign, '14px "DejaVu Sans"')).toBeUndefined();
});

test("half of a digit is not taken for a whole one", () => {
  // No answer at all is as good as an unsure one, so `undefined` passes too.
  for (const font of FONTS)
    for (const text of ["128", "+$40", "3.56"])
      expect(read(text, font, 0.5)?.isSure, `${text} ${font}`).toBeFalsy();
});

test("money that breaks off behind its thousands is not taken for whole", () => {
  // Here the text must be read, yet be unsure: "$1," at the end counts as damaged however high the
  // confidence is.
  for (const font of FONTS) expect(read("T/P | +$1,", font)?.isSure, font).toBe(false);
});

test("an instrument is never taken for the side that it resembles", () => {
  for (const font of [...FONTS, '8px "DejaVu Sans"', '9px "Liberation Sans"', 'bold 9px "Liberation Serif"'])
    for (const text of ["DELL 100", "CELL 100", "BUD 5", "BUL 5", "BOY 5"])
      expect(read(text, font)?.text, `${text} ${font}`).not.toMatch(/sell|buy/i);
});
