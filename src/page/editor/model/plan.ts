import type { EditSegment } from "#model/editing/editSegments.ts";
import {
  EDIT_EPSILON,
  MAX_CUSTOM_SPEED,
  MIN_CUSTOM_SPEED,
  mapOutputToSource,
  mapSourceRangeToOutputSpans,
  type OutputWindow,
  planOutputSeconds,
  roundSeconds,
} from "#model/editing/outputTime.ts";
import type { EditorState, ElementRange } from "./document.ts";

/** What can be said of a plan: how long it is, where a range shows in it, whether it is legal. */

const PLAN_EPSILON = 1e-9;
/** How long a new caption is on screen: time to read it. */
const NEW_ELEMENT_SECONDS = 3;

type Plan = readonly EditSegment[];

export const outputDurationSeconds = (segments: Plan): number => roundSeconds(planOutputSeconds(segments));

/** A second that plays twice counts once. */
export function coveredSourceSeconds(segments: Plan): number {
  let [covered, reached] = [0, 0];
  for (const { start, end } of segments.toSorted((a, b) => a.start - b.start)) {
    covered += Math.max(0, end - Math.max(start, reached));
    reached = Math.max(reached, end);
  }
  return roundSeconds(covered);
}

export const removedSeconds = (state: Pick<EditorState, "segments" | "sourceDurationSeconds">): number =>
  Math.max(0, roundSeconds(state.sourceDurationSeconds - coveredSourceSeconds(state.segments)));

const overlapsPrevious = (segments: Plan, index: number) =>
  segments[index]!.start < (segments[index - 1]?.end ?? 0) - PLAN_EPSILON;

export const isAscendingPlan = (segments: Plan): boolean =>
  !segments.some((_, index) => overlapsPrevious(segments, index));

/** When a range of the recording is on screen. The pieces on both sides of a cut are one window. */
export function rangeOutputWindows(segments: Plan, range: ElementRange): OutputWindow[] {
  const windows: OutputWindow[] = [];
  for (const span of mapSourceRangeToOutputSpans(segments, range.startSeconds, range.endSeconds)) {
    if (span.sourceEndSeconds - span.sourceStartSeconds <= EDIT_EPSILON) continue;
    const last = windows.at(-1);
    if (last && span.startSeconds - last.endSeconds <= EDIT_EPSILON) last.endSeconds = span.endSeconds;
    else windows.push({ startSeconds: span.startSeconds, endSeconds: span.endSeconds });
  }
  return windows;
}

/** Three seconds of the finished video from this output second on, or its last three. */
export function newElementRange(segments: Plan, from: number): ElementRange | undefined {
  const length = outputDurationSeconds(segments);
  const startsAt = Math.max(0, Math.min(from, length - NEW_ELEMENT_SECONDS));
  const start = mapOutputToSource(segments, startsAt);
  const end = mapOutputToSource(segments, Math.min(startsAt + NEW_ELEMENT_SECONDS, length));
  if (!start || !end) return undefined;
  // A range that ends with a segment must not reach over the cut to where the next one starts.
  const endsBefore = end.sourceSeconds === segments[end.segmentIndex]!.start;
  return {
    startSeconds: start.sourceSeconds,
    endSeconds: endsBefore ? segments[end.segmentIndex - 1]!.end : end.sourceSeconds,
  };
}

/** Why the plan cannot be saved, if so. */
export function validatePlan(segments: Plan, duration: number): string | undefined {
  if (segments.length === 0)
    return "A clip needs at least one segment. Undo the last delete to bring one back.";
  if (!(duration > 0)) return "The recording has no measured duration, so no plan can be cut from it.";
  for (const [index, { start, end, speed }] of segments.entries()) {
    const name = `Segment ${index + 1}`;
    if (![start, end, speed].every(Number.isFinite)) return `${name} has a value that is not a number.`;
    if (start < 0 || end <= start) return `${name} has invalid bounds.`;
    if (speed < MIN_CUSTOM_SPEED || speed > MAX_CUSTOM_SPEED)
      return `${name} speed must be between 0.25x and 100x.`;
    if (overlapsPrevious(segments, index)) return `${name} overlaps the one before it.`;
    if (end > duration + PLAN_EPSILON) return `${name} runs past the end of the recording.`;
  }
  return undefined;
}

/** Why a typed speed cannot be taken, if so. */
export function describeCustomSpeed(speed: number): string | undefined {
  if (!Number.isFinite(speed)) return "Enter a number.";
  if (speed <= 0) return "Speed has to be greater than zero.";
  if (speed < MIN_CUSTOM_SPEED) return "The slowest is 0.25x.";
  return speed > MAX_CUSTOM_SPEED ? "The fastest is 100x." : undefined;
}
