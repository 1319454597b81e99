import type { Picture, Size } from "./picture.ts";

/**
 * Baseline JPEG for previews and thumbnails. A preview is made each second, between two frames of the recording, so
 * this is made for speed: its codes have plain lengths, and a chart's many blocks of one colour cost next to nothing.
 */

const range = (length: number): number[] => Array.from({ length }, (_, index) => index);
const diagonalOf = (at: number): number => (at >> 3) + (at & 7);
const ZIGZAG = range(64).sort((a, b) => diagonalOf(a) - diagonalOf(b) || (diagonalOf(a) % 2 ? a - b : b - a));
const STEPS = ZIGZAG.map((at) => 4 + diagonalOf(at) * 2);
const COSINES = Float32Array.from(range(64), (at) =>
  at < 8 ? Math.SQRT1_2 / 2 : Math.cos(((2 * (at & 7) + 1) * (at >> 3) * Math.PI) / 16) / 2,
);
/** Red, green, blue and an offset for Y, Cb and Cr. */
const CHANNELS = [
  [0.299, 0.587, 0.114, -128],
  [-0.1687, -0.3313, 0.5, 0],
  [0.5, -0.4187, -0.0813, 0],
] as const;

/**
 * The lengths of the Huffman codes: four bits for the size of a block's mean, two for the end of a block, and eight for
 * a run of zeros together with the size of the value behind it.
 */
const SIXTEEN_ZEROS = 64;
const RUNS = range(160).map((index) => (Math.floor(index / 10) << 4) + (index % 10) + 1);
const lengths = (counts: Record<number, number>): number[] => range(16).map((at) => counts[at + 1] ?? 0);
const CODES = [0, ...lengths({ 4: 12 }), ...range(12), 16, ...lengths({ 2: 1, 8: 161 }), 0, 0xf0, ...RUNS];

export function toJpeg(picture: Picture, maxWidth = picture.width): Size & { jpegBase64: string } {
  const small = picture.width > maxWidth ? shrink(picture, maxWidth) : picture;
  return { width: small.width, height: small.height, jpegBase64: encodeJpeg(small).toString("base64") };
}

/** Each pixel is the mean of those it replaces, so that a chart's thin lines stay. */
function shrink(source: Picture, width: number): Picture {
  const step = source.width / width;
  const height = Math.max(1, Math.floor(source.height / step));
  const pixels = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++) {
    const top = Math.floor(y * step);
    const bottom = Math.min(source.height, Math.floor((y + 1) * step));
    for (let x = 0; x < width; x++) {
      const left = Math.floor(x * step);
      const right = Math.floor((x + 1) * step);
      let red = 0;
      let green = 0;
      let blue = 0;
      for (let row = top; row < bottom; row++)
        for (let at = (row * source.width + left) * 4; at < (row * source.width + right) * 4; at += 4) {
          red += source.pixels[at]!;
          green += source.pixels[at + 1]!;
          blue += source.pixels[at + 2]!;
        }
      const count = (bottom - top) * (right - left);
      const to = (y * width + x) * 4;
      pixels[to] = red / count;
      pixels[to + 1] = green / count;
      pixels[to + 2] = blue / count;
    }
  }
  return { width, height, pixels };
}

function encodeJpeg({ width, height, pixels }: Picture): Buffer {
  const word = (value: number) => [value >> 8, value & 255];
  const segment = (marker: number, data: number[]) => [255, marker, ...word(data.length + 2), ...data];
  const bits = new Bits([
    ...[255, 0xd8],
    ...segment(0xdb, [0, ...STEPS]),
    ...segment(0xc0, [8, ...word(height), ...word(width), 3, ...[1, 2, 3].flatMap((id) => [id, 0x11, 0])]),
    ...segment(0xc4, CODES),
    ...segment(0xda, [3, 1, 0, 2, 0, 3, 0, 0, 63, 0]),
  ]);
  const block = new Float32Array(64);
  const means = [0, 0, 0];
  for (let top = 0; top < height; top += 8)
    for (let left = 0; left < width; left += 8)
      for (const [channel, [red, green, blue, offset]] of CHANNELS.entries()) {
        let isPlain = true;
        for (let at = 0; at < 64; at++) {
          const from =
            (Math.min(top + (at >> 3), height - 1) * width + Math.min(left + (at & 7), width - 1)) * 4;
          block[at] = pixels[from]! * red + pixels[from + 1]! * green + pixels[from + 2]! * blue + offset;
          isPlain &&= block[at] === block[0];
        }
        if (!isPlain) transform(block);
        const mean = Math.round((block[0]! * (isPlain ? 8 : 1)) / STEPS[0]!);
        bits.putValue(0, 4, mean - means[channel]!);
        means[channel] = mean;
        if (isPlain || !putDetail(bits, block)) bits.put(0, 2);
      }
  bits.put(127, 7);
  return Buffer.from(bits.bytes.concat(255, 0xd9));
}

const turned = new Float32Array(64);

/** The cosine transform, along the rows and then along the columns. */
function transform(block: Float32Array): void {
  transformRows(block, turned);
  transformRows(turned, block);
}

function transformRows(from: Float32Array, to: Float32Array): void {
  for (let row = 0; row < 8; row++)
    for (let wave = 0; wave < 8; wave++) {
      let sum = 0;
      for (let x = 0; x < 8; x++) sum += from[row * 8 + x]! * COSINES[wave * 8 + x]!;
      to[wave * 8 + row] = sum;
    }
}

/** Answers whether the block's last value was written, so that no code for its end must follow. */
function putDetail(bits: Bits, block: Float32Array): boolean {
  let zeros = 0;
  for (let at = 1; at < 64; at++) {
    const value = Math.round(block[ZIGZAG[at]!]! / STEPS[at]!);
    if (value === 0) zeros++;
    else {
      for (; zeros >= 16; zeros -= 16) bits.put(SIXTEEN_ZEROS, 8);
      bits.putValue(SIXTEEN_ZEROS + zeros * 10, 8, value);
      zeros = 0;
    }
  }
  return zeros === 0;
}

class Bits {
  private waiting = 0;
  private count = 0;

  constructor(readonly bytes: number[]) {}

  /** The code for the value's size, counted from `firstCode`, and the value. */
  putValue(firstCode: number, codeLength: number, value: number): void {
    const size = 32 - Math.clz32(Math.abs(value));
    this.put(firstCode + size, codeLength);
    this.put(value < 0 ? value + (1 << size) - 1 : value, size);
  }

  put(value: number, length: number): void {
    this.waiting = (this.waiting << length) | value;
    for (this.count += length; this.count >= 8; this.count -= 8) {
      const byte = (this.waiting >> (this.count - 8)) & 255;
      this.bytes.push(byte);
      if (byte === 255) this.bytes.push(0);
    }
  }
}
