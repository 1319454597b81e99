import { clamp } from "../clamp.ts";
import type { TextOverlay } from "../clip.ts";
import type { EditSegment } from "./editSegments.ts";
import { clampSpeed, EDIT_EPSILON, roundSeconds } from "./outputTime.ts";

/** Brings what an edit holds within its recording, which is `duration` seconds long. */

export type ElementRange = Pick<TextOverlay, "startSeconds" | "endSeconds">;

export const MIN_SEGMENT_SECONDS = 0.1;
export const MIN_ELEMENT_SECONDS = 0.2;

export const clampToSource = (value: number, duration: number): number =>
  Number.isFinite(value) ? roundSeconds(clamp(value, 0, duration)) : 0;

/** The nearest legal range; none when the recording is too short to hold an element. */
export function clampElementRange(range: ElementRange, duration: number): ElementRange | undefined {
  if (duration < MIN_ELEMENT_SECONDS - EDIT_EPSILON) return undefined;
  const start = clampToSource(range.startSeconds, duration - MIN_ELEMENT_SECONDS);
  const end = Math.max(clampToSource(range.endSeconds, duration), start + MIN_ELEMENT_SECONDS);
  return { startSeconds: Math.max(0, start), endSeconds: clampToSource(end, duration) };
}

const isLongEnough = ({ start, end }: EditSegment) => end - start >= MIN_SEGMENT_SECONDS - EDIT_EPSILON;

/** Brings each segment within its limits; order and overlaps stay as the user had them. */
export const normalizeUserSegments = (segments: readonly EditSegment[], duration: number): EditSegment[] =>
  segments
    .map(({ start, end, speed, kind }) => ({
      start: clampToSource(start, duration),
      end: clampToSource(end, duration),
      speed: clampSpeed(speed),
      kind,
    }))
    .filter(isLongEnough);

/** For a plan that is not the user's own: also sorted, and without overlaps. */
export function normalizeSegments(segments: readonly EditSegment[], duration: number): EditSegment[] {
  const sorted = normalizeUserSegments(segments, duration).sort((a, b) => a.start - b.start || a.end - b.end);
  const kept: EditSegment[] = [];
  for (const segment of sorted) {
    const trimmed = { ...segment, start: Math.max(segment.start, kept.at(-1)?.end ?? 0) };
    if (isLongEnough(trimmed)) kept.push(trimmed);
  }
  return kept;
}
