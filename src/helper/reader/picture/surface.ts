import type { Picture } from "../../picture.ts";

/** Red in the lowest byte, then green and blue. */
export type Colour = number;

/** `right` and `bottom` lie just outside. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const widthOf = ({ left, right }: Pick<Box, "left" | "right">): number => right - left;
export const heightOf = (box: Box): number => box.bottom - box.top;
export const middleOf = (box: Box): number => (box.top + box.bottom) / 2;

export const meet = (a: Box, b: Box): boolean =>
  a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top;

export function grow(box: Box, other: Box): void {
  box.left = Math.min(box.left, other.left);
  box.top = Math.min(box.top, other.top);
  box.right = Math.max(box.right, other.right);
  box.bottom = Math.max(box.bottom, other.bottom);
}

/** The largest difference in one channel. */
export const contrast = (a: Colour, b: Colour): number =>
  Math.max(
    Math.abs((a & 255) - (b & 255)),
    Math.abs(((a >> 8) & 255) - ((b >> 8) & 255)),
    Math.abs(((a >> 16) & 255) - ((b >> 16) & 255)),
  );

/** The colour between two. */
export const mixed = (a: Colour, b: Colour): Colour => (a & b) + (((a ^ b) & 0xfefefe) >> 1);

/** In degrees; nothing for a grey. */
export function hueOf(colour: Colour): number | undefined {
  const [red, green, blue] = [colour & 255, (colour >> 8) & 255, (colour >> 16) & 255];
  if (Math.max(red, green, blue) - Math.min(red, green, blue) < 30) return undefined;
  return ((Math.atan2(Math.sqrt(3) * (green - blue), 2 * red - green - blue) * 180) / Math.PI + 360) % 360;
}

/** A line that falls between two rows of pixels is paler, but keeps its hue. */
export function alike(a: Colour, b: Colour): boolean {
  const [first, second] = [hueOf(a), hueOf(b)];
  if (first === undefined || second === undefined) return contrast(a, b) < 40;
  return Math.abs(((first - second + 540) % 360) - 180) < 14;
}

export function commonest<T>(values: T[]): T | undefined {
  const counts = new Map<T, number>();
  let [best, most] = [values[0], 0];
  // Colours that stand side by side are mostly the same, and are counted at once.
  for (let from = 0, to = 0; from < values.length; from = to) {
    const value = values[from]!;
    while (to < values.length && values[to] === value) to++;
    const count = (counts.get(value) ?? 0) + to - from;
    counts.set(value, count);
    if (count > most) [best, most] = [value, count];
  }
  return best;
}

export const median = (values: number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

/** A picture as colours. */
export class Surface {
  readonly width: number;
  readonly height: number;
  readonly scale: number;
  readonly colours: Int32Array;

  /** `page` is the whole of which the picture is a part, and where this begins. */
  constructor(
    { width, height, scale = 1, pixels }: Picture,
    readonly page = { width, height, left: 0 },
  ) {
    this.width = width;
    this.height = height;
    this.scale = scale;
    const aligned = pixels.byteOffset % 4 === 0 ? pixels : new Uint8Array(pixels);
    this.colours = new Int32Array(aligned.buffer, aligned.byteOffset, width * height);
  }

  /** The part with these boxes, down to the lowest. Where it is cut off, a line in another colour shows it. */
  partAround(boxes: Box[], margin: number): Surface {
    const left = Math.max(0, Math.min(...boxes.map((box) => box.left)) - margin);
    const right = Math.min(this.width, Math.max(...boxes.map((box) => box.right)) + margin);
    const height = Math.min(this.height, Math.max(...boxes.map((box) => box.bottom)) + margin);
    const width = right - left;
    const colours = new Int32Array(width * height);
    for (let y = 0; y < height; y++) {
      colours.set(this.colours.subarray(y * this.width + left, y * this.width + right), y * width);
      if (left > 0) colours[y * width]! ^= 0x808080;
      if (right < this.width) colours[(y + 1) * width - 1]! ^= 0x808080;
    }
    const picture = { width, height, scale: this.scale, pixels: new Uint8Array(colours.buffer) };
    return new Surface(picture, { width: this.width, height: this.height, left });
  }

  /** Outside the picture, the colour of its nearest edge. */
  at(x: number, y: number): Colour {
    const column = Math.min(this.width - 1, Math.max(0, x));
    return this.colours[Math.min(this.height - 1, Math.max(0, y)) * this.width + column]! & 0xffffff;
  }

  /** The colours of a row of pixels. */
  row(y: number, left: number, right: number): Colour[] {
    const colours: Colour[] = [];
    for (let x = left; x < right; x++) colours.push(this.at(x, y));
    return colours;
  }

  /** The colour that a box stands on. */
  around({ left, top, right, bottom }: Box): Colour {
    const rim: Colour[] = [];
    const step = 1 + ((right - left) >> 4);
    for (let x = left; x < right; x += step) rim.push(this.at(x, top - 1), this.at(x, bottom - 1));
    for (let y = top; y < bottom; y++) rim.push(this.at(left - 1, y), this.at(right - 1, y));
    return commonest(rim) ?? 0;
  }

  /** The share of a column's pixels that are not of this colour. */
  covered(x: number, top: number, bottom: number, ground: Colour, least: number): number {
    let count = 0;
    for (let y = top; y < bottom; y++) if (contrast(this.at(x, y), ground) > least) count++;
    return count / (bottom - top);
  }
}
