import { type Box, grow, heightOf, median, middleOf, widthOf } from "../surface.ts";
import type { Ink } from "./ink.ts";

/** Text recognition drops and confuses the small signs; their shapes tell them surely. */
export interface Glyph extends Box {
  kind: "letter" | "." | "," | "-" | "dot" | "plus" | "cross" | "oval" | "tall" | "bang" | "tee" | "bar";
  /** How much it differs from itself upside down, from 0 to 2. */
  asymmetry: number;
  /** A stroke along its top, which a 7 has and a 1 has not. */
  hasRoof: boolean;
}

export interface Shapes {
  glyphs: Glyph[];
  /** Where digits and capitals begin and end. */
  top: number;
  baseline: number;
  /** The threshold is so high that the tip of a thin stroke may stand alone, like a point. */
  isThinned: boolean;
}

/** The glyphs that the ink falls into where it is darker than `threshold`. */
export function findGlyphs(ink: Ink, threshold: number): Shapes {
  const blots = findBlots(ink, threshold);
  const tallest = Math.max(...blots.map(heightOf));
  const tall = blots.filter((blot) => heightOf(blot) > tallest * 0.62);
  const baseline = median(tall.map(({ bottom }) => -bottom)) * -1;
  const standing = tall.filter(({ bottom }) => Math.abs(bottom - baseline) <= tallest * 0.07);
  const top = standing.map((blot) => blot.top).sort((a, b) => a - b)[Math.floor(standing.length / 6)] ?? 0;
  const size = baseline - top;

  const merged: Box[] = [];
  const isLow = (box: Box) => box.top > baseline - size * 0.36;
  for (const blot of blots.sort((a, b) => a.left - b.left)) {
    // Neither what lies below the text nor an apostrophe between thousands says anything.
    const isApostrophe =
      blot.top < top + size * 0.1 &&
      blot.bottom < top + size * 0.45 &&
      widthOf(blot) < Math.min(size * 0.25, heightOf(blot) * 0.8);
    if (blot.top > baseline + size * 0.12 || isApostrophe) continue;
    const last = merged.at(-1);
    const shared = last ? Math.min(last.right, blot.right) - blot.left : 0;
    const needed = last && isLow(blot) && !isLow(last) ? 0.95 : 0.45;
    if (last && shared >= Math.min(widthOf(last), widthOf(blot)) * needed) grow(last, blot);
    else merged.push(blot);
  }
  const kindOf = (box: Box): Glyph["kind"] => {
    if (isLow(box) && widthOf(box) < size * 0.45) return box.bottom > baseline + size * 0.06 ? "," : ".";
    const isMidway = Math.abs(middleOf(box) - (top + size * 0.55)) < size * 0.25;
    const isAlone = merged.every(
      (other) => other === box || Math.max(other.left - box.right, box.left - other.right) > size * 0.4,
    );
    if (isMidway && heightOf(box) < size * 0.42 && widthOf(box) < heightOf(box) * 1.3 && isAlone)
      return "dot";
    if (isMidway && heightOf(box) < size * 0.32 && widthOf(box) > heightOf(box)) return "-";
    if (widthOf(box) < size * 0.24 && box.top < top + size * 0.1 && box.bottom > baseline + size * 0.13)
      return "bar";
    if (box.top < top - size * 0.06 && box.bottom > baseline + size * 0.06) return "tall";
    return figureOf(ink, box, threshold);
  };
  return {
    glyphs: merged.map((box) => ({
      ...box,
      kind: kindOf(box),
      asymmetry: asymmetryOf(ink, box),
      hasRoof: [0.22, 0.5, 0.8].every((x) => isInked(ink, box, threshold, x, 0.06)),
    })),
    top,
    baseline,
    isThinned: threshold > 100,
  };
}

export const isSign = ({ kind }: Glyph): boolean => kind === "." || kind === "," || kind === "-";

/** Two arrows, up and down, which reverse a position and are read as "11": each is the other one upside down. */
export function isPairOfArrows(ink: Ink, { glyphs }: Shapes): boolean {
  if (glyphs.length > 2) return false;
  const both = { ...glyphs[0]! };
  grow(both, glyphs.at(-1)!);
  const half = { ...both, right: (both.left + both.right) >> 1 };
  const isSquare = widthOf(both) > heightOf(both) * 0.7;
  return isSquare && asymmetryOf(ink, both) < Math.min(0.6, asymmetryOf(ink, half) * 0.7);
}

/** At a place given in shares of the box. */
const isInked = ({ width, values }: Ink, box: Box, threshold: number, x: number, y: number): boolean =>
  values[Math.floor(box.top + heightOf(box) * y) * width + Math.floor(box.left + widthOf(box) * x)]! >
  threshold;

/** A cross is the button that closes a position or cancels an order. */
function figureOf(ink: Ink, box: Box, threshold: number): Glyph["kind"] {
  const inked = (x: number, y: number) => isInked(ink, box, threshold, x, y);
  const inCorners = (inset: number) =>
    [inset, 1 - inset].flatMap((x) => [inked(x, inset), inked(x, 1 - inset)]);
  const sides = [inked(0.5, 0.08), inked(0.5, 0.92), inked(0.08, 0.5), inked(0.92, 0.5)];
  if (Math.abs(widthOf(box) / heightOf(box) - 1) < 0.25 && inked(0.5, 0.5)) {
    if (inCorners(0.22).every(Boolean) && !sides.some(Boolean)) return "cross";
    if (sides.every(Boolean) && ![...inCorners(0.1), ...inCorners(0.2)].some(Boolean)) return "plus";
  }
  if (widthOf(box) < heightOf(box) * 0.3 && inked(0.5, 0.3) && [0.7, 0.75, 0.8].some((y) => !inked(0.5, y)))
    return "bang";
  if (inked(0.1, 0.04) && inked(0.9, 0.04) && inked(0.5, 0.7) && !inked(0.1, 0.96) && !inked(0.9, 0.96))
    return "tee";
  const flanks = [0.3, 0.35, 0.4, 0.45, 0.5, 0.55, 0.6, 0.65, 0.7].every(
    (y) => inked(0.07, y) && inked(0.93, y),
  );
  return flanks && inked(0.02, 0.48) && inked(0.98, 0.48) && asymmetryOf(ink, box) < 0.14 ? "oval" : "letter";
}

function asymmetryOf({ width, values }: Ink, { left, top, right, bottom }: Box): number {
  let difference = 0;
  let total = 0;
  for (let y = top; y < bottom; y++)
    for (let x = left; x < right; x++) {
      total += values[y * width + x]!;
      difference += Math.abs(
        values[y * width + x]! - values[(top + bottom - 1 - y) * width + left + right - 1 - x]!,
      );
    }
  return difference / total;
}

export function findBlots({ width, values }: Ink, threshold: number, leastArea = 4): Box[] {
  const left = values.map((value) => (value > threshold ? 1 : 0));
  const blots: Box[] = [];
  for (let start = left.indexOf(1); start >= 0; start = left.indexOf(1, start)) {
    const blot = { left: width, top: Math.floor(start / width), right: 0, bottom: 0 };
    const waiting = [start];
    left[start] = 0;
    let area = 0;
    for (let at = waiting.pop(); at !== undefined; at = waiting.pop(), area++) {
      blot.left = Math.min(blot.left, at % width);
      blot.right = Math.max(blot.right, (at % width) + 1);
      blot.bottom = Math.max(blot.bottom, Math.floor(at / width) + 1);
      for (const neighbour of [at - 1, at + 1, at - width, at + width])
        if (left[neighbour]) {
          left[neighbour] = 0;
          waiting.push(neighbour);
        }
    }
    if (area >= leastArea) blots.push(blot);
  }
  return blots;
}
