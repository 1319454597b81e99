import { type Colour, heightOf, type Surface } from "../picture/surface.ts";
import { type Phrase, shareOfRow } from "./phrases.ts";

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
  for (let y = 0; y < height; y++) {
    const row = distances.subarray(y * width, (y + 1) * width);
    // A grid line behind the text, or the label's border, runs through the whole row.
    let shade = Infinity;
    for (let x = 0; x < width; x++) {
      row[x] = distance(surface.at(phrase.left - 1 + x, phrase.top - 1 + y), phrase.ground);
      shade = Math.min(shade, row[x]!);
    }
    for (let x = 0; x < width; x++) {
      row[x]! -= shade;
      peaks[x] = Math.max(peaks[x]!, row[x]!);
    }
  }
  const values = new Uint8Array(width * height);
  for (const [x, peak] of peaksOfWords(peaks, height).entries())
    for (let at = x; at < values.length; at += width)
      values[at] = (Math.max(0, distances[at]! / peak - FAINTEST) / (1 - FAINTEST)) * 255;
  return { width, height, values };
}

const distance = (a: Colour, b: Colour): number =>
  Math.abs((a & 255) - (b & 255)) +
  2 * Math.abs(((a >> 8) & 255) - ((b >> 8) & 255)) +
  Math.abs(((a >> 16) & 255) - ((b >> 16) & 255));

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
function roomBelow(surface: Surface, phrase: Phrase): number {
  let rows = 0;
  while (rows < heightOf(phrase) * 0.2 && shareOfRow(surface, phrase, phrase.bottom + rows, 20) <= 0.25)
    rows++;
  return rows;
}

/** The ink smoothly enlarged, with a blank margin before and behind it. */
export function enlarge(ink: Ink, scaleX: number, scaleY = scaleX, margin = 0): Ink {
  const width = Math.round((ink.width + margin * 2) * scaleX);
  const height = Math.round(ink.height * scaleY);
  const wide = new Float32Array(width * ink.height);
  for (let x = 0; x < width; x++) {
    const place = (x + 0.5) / scaleX - 0.5 - margin;
    for (let from = firstTap(place); from <= place + 2 && from < ink.width; from++) {
      const weight = weightAt(place - from);
      for (let y = 0; y < ink.height; y++) wide[y * width + x]! += ink.values[y * ink.width + from]! * weight;
    }
  }
  const sums = new Float32Array(width * height);
  for (let y = 0; y < height; y++) {
    const place = (y + 0.5) / scaleY - 0.5;
    for (let from = firstTap(place); from <= place + 2 && from < ink.height; from++) {
      const weight = weightAt(place - from);
      for (let x = 0; x < width; x++) sums[y * width + x]! += wide[from * width + x]! * weight;
    }
  }
  return { width, height, values: new Uint8Array(new Uint8ClampedArray(sums).buffer) };
}

const firstTap = (place: number): number => Math.max(0, Math.floor(place) - 1);

/** The cubic weight of a pixel. */
function weightAt(distance: number): number {
  const d = Math.abs(distance);
  return d < 1 ? (1.5 * d - 2.5) * d * d + 1 : ((-0.5 * d + 2.5) * d - 4) * d + 2;
}
