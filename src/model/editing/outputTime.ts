import { clamp } from "../clamp.ts";
import { type EditSegment, isFiniteSeconds } from "./editSegments.ts";

/** The one map between source seconds, on the recording, and output seconds, in the edited video. */

type PlayedSegment = Pick<EditSegment, "start" | "end" | "speed">;

const EPSILON = 1e-9;

export const MIN_CUSTOM_SPEED = 0.25;
export const MAX_CUSTOM_SPEED = 100;
export const EDIT_EPSILON = 1e-6;
/** At a higher speed a voice is only noise, so the video is silent there. */
export const FASTEST_HEARD_SPEED = 2;

export interface OutputOccurrence {
  outputSeconds: number;
  segmentIndex: number;
}

/** Seconds as they are stored: to the microsecond, never a negative zero. */
export function roundSeconds(value: number): number {
  return isFiniteSeconds(value) ? Number(value.toFixed(6)) + 0 : 0;
}

/** The nearest speed that the editor can give a segment. */
export function clampSpeed(value: number): number {
  if (!isFiniteSeconds(value)) return 1;
  return Number(clamp(value, MIN_CUSTOM_SPEED, MAX_CUSTOM_SPEED).toFixed(3));
}

const rateOf = ({ speed }: PlayedSegment) => (isFiniteSeconds(speed) && speed > 0 ? speed : 1);

export const segmentOutputSeconds = (segment: PlayedSegment): number =>
  (segment.end - segment.start) / rateOf(segment);

export const planOutputSeconds = (segments: readonly PlayedSegment[]): number =>
  segments.reduce((sum, segment) => sum + segmentOutputSeconds(segment), 0);

/** Every place where a source instant plays: none inside a cut, two where two segments touch. */
export function mapSourceToOutput(
  segments: readonly PlayedSegment[],
  sourceSeconds: number,
): OutputOccurrence[] {
  if (!isFiniteSeconds(sourceSeconds)) return [];
  const occurrences: OutputOccurrence[] = [];
  let elapsed = 0;
  for (const [segmentIndex, segment] of segments.entries()) {
    const { start, end } = segment;
    if (sourceSeconds >= start - EDIT_EPSILON && sourceSeconds <= end + EDIT_EPSILON) {
      const within = clamp(sourceSeconds, start, end) - start;
      occurrences.push({ outputSeconds: roundSeconds(elapsed + within / rateOf(segment)), segmentIndex });
    }
    elapsed += segmentOutputSeconds(segment);
  }
  return occurrences;
}

/** The first second of an element that the edit plays; its start when it plays none. */
export function firstSecondPlayed(
  segments: readonly PlayedSegment[],
  { startSeconds, endSeconds }: { startSeconds: number; endSeconds: number },
): number {
  const first = segments.find(({ start, end }) => end > startSeconds && start < endSeconds);
  return Math.max(first?.start ?? startSeconds, startSeconds);
}

/** What plays at an output second. A boundary belongs to the later segment; past the end it is the end of the last one. */
export function mapOutputToSource(
  segments: readonly PlayedSegment[],
  outputSeconds: number,
): { sourceSeconds: number; segmentIndex: number } | undefined {
  if (!isFiniteSeconds(outputSeconds)) return undefined;
  let remaining = Math.max(0, outputSeconds);
  for (const [segmentIndex, segment] of segments.entries()) {
    const length = segmentOutputSeconds(segment);
    if (remaining <= length - EDIT_EPSILON) {
      const within = remaining > EDIT_EPSILON ? remaining : 0;
      return { sourceSeconds: roundSeconds(segment.start + within * rateOf(segment)), segmentIndex };
    }
    remaining -= length;
  }
  const last = segments.at(-1);
  return last && { sourceSeconds: last.end, segmentIndex: segments.length - 1 };
}

export interface OutputWindow {
  /** Output seconds. */
  startSeconds: number;
  endSeconds: number;
}

/** The part of a source range that one segment keeps. */
export interface OutputSpan extends OutputWindow {
  sourceStartSeconds: number;
  sourceEndSeconds: number;
  speed: number;
}

export function mapSourceRangeToOutputSpans(
  segments: readonly PlayedSegment[],
  startSeconds: number,
  endSeconds: number,
): OutputSpan[] {
  if (!Number.isFinite(startSeconds) || !Number.isFinite(endSeconds)) return [];
  const spans: OutputSpan[] = [];
  let cursor = 0;
  for (const segment of segments) {
    const speed = rateOf(segment);
    const sourceStartSeconds = Math.max(startSeconds, segment.start);
    const sourceEndSeconds = Math.min(endSeconds, segment.end);
    if (sourceEndSeconds - sourceStartSeconds > EPSILON)
      spans.push({
        startSeconds: cursor + (sourceStartSeconds - segment.start) / speed,
        endSeconds: cursor + (sourceEndSeconds - segment.start) / speed,
        sourceStartSeconds,
        sourceEndSeconds,
        speed,
      });
    cursor += segmentOutputSeconds(segment);
  }
  return spans;
}
