import { type Box, contrast, heightOf, type Surface, widthOf } from "../picture/surface.ts";
import type { Phrase } from "./phrases.ts";

/** What shines through a label is no ink. */
const FAINTEST = 0.12;

/** How much ink each pixel has, from 0 to 255. */
export interface Ink {
  width: number;
  height: number;
  values: Uint8Array;
}

/** A phrase without its colours, with a rim of one pixel. Each word is as dark as its own colour allows. */
export function inkOf(surface: Surface, phrase: Phrase): Ink {
  const width = phrase.right - phrase.left + 1;
  const height = heightOf(phrase) + 1 + roomBelow(surface, phrase);
  const distances = new Float32Array(width * height);
  const peaks = new Float32Array(width);
  const { ground } = phrase;
  for (let y = 0; y < height; y++) {
    const row = distances.subarray(y * width, (y + 1) * width);
    for (let x = 0; x < width; x++) {
      const colour = surface.at(phrase.left - 1 + x, phrase.top - 1 + y);
      const apart = (shift: number) => Math.abs(((colour >> shift) & 255) - ((ground >> shift) & 255));
      row[x] = apart(0) + 2 * apart(8) + apart(16);
    }
    // A grid line behind the text, or the label's border, runs through the whole row.
    const shade = Math.min(...row);
    for (let x = 0; x < width; x++) row[x]! -= shade;
    for (let x = 0; x < width; x++) peaks[x] = Math.max(peaks[x]!, row[x]!);
  }
  const values = new Uint8Array(width * height);
  for (const [x, peak] of peaksOfWords(peaks, height).entries())
    for (let at = x; at < values.length; at += width)
      values[at] = (Math.max(0, distances[at]! / peak - FAINTEST) / (1 - FAINTEST)) * 255;
  return { width, height, values };
}

/** For each column the strongest ink nearby. That of the next word counts less: it may have a brighter colour. */
function peaksOfWords(peaks: Float32Array, height: number): Float32Array {
  return peaks.map((own, x) => {
    let peak = Math.max(120, own);
    for (const direction of [-1, 1])
      for (let step = 1, blank = 0, weight = 1; step <= height; step++) {
        const other = peaks[x + step * direction] ?? 0;
        blank = other < peak * 0.3 ? blank + 1 : 0;
        if (blank > height * 0.3) weight = 0.55;
        peak = Math.max(peak, other * weight);
      }
    return peak;
  });
}

/** The rows that a comma's tail may reach into, short of a border. */
function roomBelow(surface: Surface, { left, right, top, bottom, ground }: Phrase): number {
  const inkAt = (y: number) => surface.row(y, left, right).filter((colour) => contrast(colour, ground) > 20);
  let rows = 0;
  while (rows < (bottom - top) * 0.2 && inkAt(bottom + rows).length <= (right - left) * 0.25) rows++;
  return rows;
}

/** A part of the ink, which may reach beyond it, smoothly enlarged. */
export function enlarge(ink: Ink, part: Box, scaleX: number, scaleY = scaleX): Ink {
  const width = Math.round(widthOf(part) * scaleX);
  const height = Math.round(heightOf(part) * scaleY);
  const wide = new Float32Array(width * ink.height);
  for (let x = 0; x < width; x++)
    for (const [from, weight] of taps(part.left + (x + 0.5) / scaleX - 0.5, ink.width))
      for (let y = 0; y < ink.height; y++) wide[y * width + x]! += ink.values[y * ink.width + from]! * weight;
  const sums = new Float32Array(width * height);
  for (let y = 0; y < height; y++)
    for (const [from, weight] of taps(part.top + (y + 0.5) / scaleY - 0.5, ink.height))
      for (let x = 0; x < width; x++) sums[y * width + x]! += wide[from * width + x]! * weight;
  return { width, height, values: new Uint8Array(new Uint8ClampedArray(sums).buffer) };
}

/** The pixels around a place and their cubic weights. */
function taps(place: number, length: number): [number, number][] {
  return [-1, 0, 1, 2]
    .map((offset) => Math.floor(place) + offset)
    .filter((index) => index >= 0 && index < length)
    .map((index) => {
      const d = Math.abs(place - index);
      return [index, d < 1 ? (1.5 * d - 2.5) * d * d + 1 : ((-0.5 * d + 2.5) * d - 4) * d + 2];
    });
}
