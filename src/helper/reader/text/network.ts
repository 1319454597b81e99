import { enlarge, type Ink } from "./ink.ts";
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

const LAYERS = trained.map((layer) => ({
  ...layer,
  weights: Float32Array.from(new Int8Array(Buffer.from(layer.weights, "base64"))),
}));
type Layer = (typeof LAYERS)[number];

/** The ink as the network takes it. */
export function lineOf(ink: Ink, stretch = 1): Ink {
  const scale = HEIGHT / ink.height;
  const margin = MARGIN / scale;
  const whole = { left: -margin, top: 0, right: ink.width + margin, bottom: ink.height };
  return enlarge(ink, whole, scale * stretch, scale);
}

/** For each step along the line, how likely each character of the alphabet stands there. */
export function chancesAlong(line: Ink): Float32Array[] {
  const shares = Float32Array.from(line.values, (value) => value / 255);
  let features: Features = { ...line, depth: 1, values: shares };
  for (const layer of LAYERS) {
    const next = join(convolve(features, layer), layer);
    const isLast = layer === LAYERS.at(-1);
    for (let at = 0; at < next.values.length; at++) {
      const value = next.values[at]! * layer.scales[at % next.depth]! + layer.shifts[at % next.depth]!;
      // Once the rows have become one, each layer only adds to the one before.
      next.values[at] = isLast
        ? Math.exp(value)
        : Math.max(0, value) + (features.height === 1 ? features.values[at]! : 0);
    }
    features = next;
  }
  return Array.from({ length: features.width }, (_, x) => {
    const odds = features.values.subarray(x * features.depth, x * features.depth + ALPHABET.length);
    const total = odds.reduce((sum, each) => sum + each);
    return odds.map((each) => each / total);
  });
}

/** A kernel that is as high as the features leaves one row. */
function convolve(
  { width, height, depth, values }: Features,
  { kernel, spread, weights, scales }: Layer,
): Features {
  const [rows, columns] = kernel as [number, number];
  const outputs = scales.length;
  const [high, above] = rows === height ? [1, 0] : [height, rows >> 1];
  const sums = new Float32Array(width * high * outputs);
  const inputs = new Float32Array(rows * columns * depth);
  const places = new Int32Array(inputs.length);
  for (let y = 0; y < high; y++)
    for (let x = 0; x < width; x++) {
      // Most inputs are zero, and are left out.
      let count = 0;
      for (let tap = 0; tap < rows * columns; tap++) {
        const fromY = y + Math.floor(tap / columns) - above;
        const fromX = x + ((tap % columns) - (columns >> 1)) * spread;
        if (fromY < 0 || fromY >= height || fromX < 0 || fromX >= width) continue;
        for (let input = 0, at = (fromY * width + fromX) * depth; input < depth; input++, at++) {
          inputs[count] = values[at]!;
          places[count] = (tap * depth + input) * outputs;
          count += Number(values[at] !== 0);
        }
      }
      for (let output = 0, to = (y * width + x) * outputs; output < outputs; output += 4, to += 4) {
        let [a, b, c, d] = [0, 0, 0, 0];
        for (let index = 0; index < count; index++) {
          const value = inputs[index]!;
          const at = places[index]! + output;
          a += value * weights[at]!;
          b += value * weights[at + 1]!;
          c += value * weights[at + 2]!;
          d += value * weights[at + 3]!;
        }
        sums[to] = a;
        sums[to + 1] = b;
        sums[to + 2] = c;
        sums[to + 3] = d;
      }
    }
  return { width, height: high, depth: outputs, values: sums };
}

/** Joins neighbouring places into one with their largest value. */
function join(features: Features, { joins }: Layer): Features {
  const [rows, columns] = joins as [number, number];
  if (rows * columns === 1) return features;
  const { depth } = features;
  const [width, height] = [Math.floor(features.width / columns), features.height / rows];
  const values = new Float32Array(width * height * depth).fill(-Infinity);
  for (let y = 0; y < height * rows; y++)
    for (let x = 0; x < width * columns; x++) {
      const from = (y * features.width + x) * depth;
      const to = (Math.floor(y / rows) * width + Math.floor(x / columns)) * depth;
      for (let at = 0; at < depth; at++)
        values[to + at] = Math.max(values[to + at]!, features.values[from + at]!);
    }
  return { width, height, depth, values };
}
