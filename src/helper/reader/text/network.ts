import { enlarge, type Ink } from "./ink.ts";
import { add, memory } from "./weightedSums.ts";
import trained from "./weights.json" with { type: "json" };

/** A small convolutional network that looks along one line of text. `scripts/recogniser` trains it. */

/** The first stands for no character, "×" for the picture on a button, and "?" for what is no text. */
export const ALPHABET =
  "_ 0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz+-.,'$€£¥%@&/:|()!·×?";
const HEIGHT = 20;
const MARGIN = 4;

/** Row by row, with `depth` values for each place. */
interface Features {
  width: number;
  height: number;
  depth: number;
  values: Float32Array;
}

/** One memory holds the sums of a place, all weights, and the inputs of a layer, each with the address of its weights. */
const numbers = new Float32Array(memory.buffer);
const addresses = new Int32Array(memory.buffer);
const MOST_OUTPUTS = 128;
let free = MOST_OUTPUTS;
const LAYERS = trained.map((layer) => {
  const weights = new Int8Array(Buffer.from(layer.weights, "base64"));
  const firstWeight = free;
  numbers.set(weights, firstWeight);
  free += weights.length;
  return { ...layer, firstWeight };
});
type Layer = (typeof LAYERS)[number];

/** The ink as the network takes it. */
export function lineOf(ink: Ink, stretch = 1): Ink {
  const scale = HEIGHT / ink.height;
  return enlarge(ink, scale * stretch, scale, MARGIN / scale);
}

/** For each step along the line, how likely each character of the alphabet stands there. */
export function chancesAlong(line: Ink): Float32Array[] {
  const { width, height } = line;
  let features: Features = { width, height, depth: 1, values: new Float32Array(line.values) };
  for (let at = 0; at < features.values.length; at++) features.values[at]! /= 255;
  for (const layer of LAYERS) {
    const next = convolve(features, layer);
    const { depth, values } = next;
    const { scales, shifts } = layer;
    const isLast = layer === LAYERS.at(-1);
    // Once the rows have become one, each layer only adds to the one before.
    const before = features.height === 1 ? features.values : new Float32Array(values.length);
    for (let from = 0; from < values.length; from += depth)
      for (let output = 0; output < depth; output++) {
        const value = values[from + output]! * scales[output]! + shifts[output]!;
        // The larger of the value and zero: a comparison takes longer, as the processor often guesses it wrong.
        const risen = (value + Math.abs(value)) / 2;
        values[from + output] = isLast ? Math.exp(value) : risen + before[from + output]!;
      }
    features = next;
  }
  return Array.from({ length: features.width }, (_, x) => {
    const odds = features.values.subarray(x * features.depth, x * features.depth + ALPHABET.length);
    let total = 0;
    for (const each of odds) total += each;
    for (let at = 0; at < odds.length; at++) odds[at]! /= total;
    return odds;
  });
}

/**
 * Adds up what stands around each place, and joins neighbouring places into one with their largest sums. A kernel that
 * is as high as the features leaves one row.
 */
function convolve(features: Features, { kernel, spread, joins, firstWeight, scales }: Layer): Features {
  const { width, height, depth } = features;
  const [rows, columns] = kernel as [number, number];
  const [high, wide] = joins as [number, number];
  const above = rows === height ? 0 : rows >> 1;
  const nextHeight = rows === height ? 1 : Math.floor(height / high);
  const nextWidth = Math.floor(width / wide);
  const outputs = scales.length;
  const starts = listInputs(features, outputs);
  const sums = new Float32Array(nextWidth * nextHeight * outputs).fill(-Infinity);
  // Neighbouring columns are added in one go.
  const step = spread === 1 ? columns : 1;
  for (let y = 0; y < nextHeight * high; y++)
    for (let x = 0; x < nextWidth * wide; x++) {
      for (let row = Math.max(0, above - y); row < rows && y + row - above < height; row++)
        for (let column = 0; column < columns; column += step) {
          const line = (y + row - above) * width;
          const fromX = x + (column - (columns >> 1)) * spread;
          const from = starts[line + Math.min(width, Math.max(0, fromX))]!;
          const to = starts[line + Math.min(width, Math.max(0, fromX + step))]!;
          const weights = firstWeight + (row * columns + column - line - fromX) * depth * outputs;
          if (from < to) add(from, to, weights * 4, outputs * 4);
        }
      const place = (Math.floor(y / high) * nextWidth + Math.floor(x / wide)) * outputs;
      for (let output = 0; output < outputs; output++) {
        if (numbers[output]! > sums[place + output]!) sums[place + output] = numbers[output]!;
        numbers[output] = 0;
      }
    }
  return { width: nextWidth, height: nextHeight, depth: outputs, values: sums };
}

/** Writes down all inputs but the many zeros, each with the place of its weights. Answers where those of each place begin. */
function listInputs({ width, height, depth, values }: Features, outputs: number): Int32Array {
  const starts = new Int32Array(width * height + 1);
  let end = free;
  for (let place = 0, at = 0; place < width * height; place++) {
    starts[place] = end * 4;
    for (let input = 0; input < depth; input++, at++) {
      numbers[end] = values[at]!;
      addresses[end + 1] = at * outputs * 4;
      end += Number(values[at] !== 0) * 2;
    }
  }
  starts[width * height] = end * 4;
  return starts;
}
