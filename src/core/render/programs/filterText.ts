import { clamp } from "#model/clamp.ts";
import type { Rect } from "#model/geometry.ts";
import { hasLineBreakOrNul } from "./mediaPaths.ts";

/** How values are written into ffmpeg's filter graphs. */

/** Plain decimal notation with at most six decimals. */
export const filterNumber = (value: number): string => String(Number(value.toFixed(6)) + 0);

/**
 * Escapes a value for its option and then for the graph that the option stands in: ffmpeg takes the text apart
 * twice. Blanks at the ends would be trimmed otherwise.
 */
function escapeFilterValue(value: string): string {
  const option = value.replace(/[\\':]|^\s|\s$/g, "\\$&");
  return option.replace(/[\\',;[\]]|\s$/g, "\\$&");
}

export function escapeFilterArgument(value: unknown): string {
  if (typeof value !== "string") throw new TypeError("Filter argument must be a string");
  if (hasLineBreakOrNul(value)) throw new TypeError("Filter argument contains an unsafe control character");
  return escapeFilterValue(value);
}

/** A condition that is true in these frames of the output. Its bounds lie between frames, where no rounding reaches. */
export function duringFrames(frames: { firstFrame: number; frames: number; frameRate: number }): string {
  const before = (frame: number) => filterNumber((frame - 0.5) / frames.frameRate);
  return `between(t,${before(frames.firstFrame)},${before(frames.firstFrame + frames.frames)})`;
}

/** Cuts a fractional rectangle out of whatever picture comes in. */
export function fractionalCrop(rect: Rect): string {
  const part = (value: number) => filterNumber(Number.isFinite(value) ? clamp(value, 0, 1) : 0);
  return `crop=w=iw*${part(rect.width)}:h=ih*${part(rect.height)}:x=iw*${part(rect.x)}:y=ih*${part(rect.y)}`;
}

const EPSILON = 1e-9;

/** A playback speed as factors that one "atempo" filter each can play. */
export function decomposeAtempo(speed: number): number[] {
  if (!(Number.isFinite(speed) && speed > 0)) throw new RangeError("Speed must be a positive, finite number");
  if (Math.abs(speed - 1) <= EPSILON) return [];
  const factors: number[] = [];
  let remainder = speed;
  for (; remainder > 2 + EPSILON; remainder /= 2) factors.push(2);
  for (; remainder < 0.5 - EPSILON; remainder *= 2) factors.push(0.5);
  return [...factors, Number(remainder.toFixed(9))];
}
