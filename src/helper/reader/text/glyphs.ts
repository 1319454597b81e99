/*
 * Finds connected blots of ink by flood fill and returns their boxes in the order of their first
 * pixels, row by row. The middle of a text comes from the same boxes, measured on ink enlarged to
 * a fixed height.
 */
import { type Box, heightOf, median, middleOf } from "../picture/surface.ts";
import { enlarge, type Ink } from "./ink.ts";

const LARGE_HEIGHT = 40;
const THRESHOLD = 80;
/** In pixels. A smaller blot is noise. */
const LEAST_AREA = 4;

/** Halfway between the baseline and the top of the digits. */
export function middleOfText(ink: Ink): number {
  const scale = LARGE_HEIGHT / ink.height;
  const blots = findBlots(enlarge(ink, scale), THRESHOLD);
  const tallest = Math.max(...blots.map(heightOf));
  // With a tallest blot of 30 rows, those of 18 or fewer drop out, so points and commas don't pull
  // the median down. Dividing by the scale returns to the ink's own pixels.
  return median(blots.filter((blot) => heightOf(blot) > tallest * 0.62).map(middleOf)) / scale;
}

export function findBlots({ width, values }: Ink, threshold: number): Box[] {
  const left = values.map((value) => Number(value > threshold));
  const around = [1, width - 1, width, width + 1].flatMap((step) => [-step, step]);
  const blots: Box[] = [];
  for (let start = left.indexOf(1); start >= 0; start = left.indexOf(1, start)) {
    // The scan runs row by row, so the first pixel found already lies in the blot's top row.
    const blot = { left: width, top: Math.floor(start / width), right: 0, bottom: 0 };
    const waiting = [start];
    left[start] = 0;
    let area = 0;
    for (let at = waiting.pop(); at !== undefined; at = waiting.pop(), area++) {
      blot.left = Math.min(blot.left, at % width);
      blot.right = Math.max(blot.right, (at % width) + 1);
      blot.bottom = Math.max(blot.bottom, Math.floor(at / width) + 1);
      for (const step of around)
        if (left[at + step]) {
          // Cleared when queued, not when visited, or a pixel with several neighbours would count
          // twice in the area.
          left[at + step] = 0;
          waiting.push(at + step);
        }
    }
    if (area >= LEAST_AREA) blots.push(blot);
  }
  return blots;
}
