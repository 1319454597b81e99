import type { EditSegment } from "./editSegments.ts";

/** When the recording's moments play in the edited video, as an export cuts it. */

type PlayedSegment = Pick<EditSegment, "start" | "end" | "speed">;

const EPSILON = 1e-9;

const rateOf = ({ speed }: PlayedSegment) => Math.max(speed, EPSILON);

export const segmentOutputSeconds = (segment: PlayedSegment): number =>
  (segment.end - segment.start) / rateOf(segment);

export const planOutputSeconds = (segments: readonly PlayedSegment[]): number =>
  segments.reduce((sum, segment) => sum + segmentOutputSeconds(segment), 0);

/** The output second of a source second; none when it lies in a cut. */
export function mapSourceToOutputSeconds(
  segments: readonly PlayedSegment[],
  sourceSeconds: number,
): number | undefined {
  let cursor = 0;
  for (const segment of segments) {
    if (sourceSeconds < segment.start - EPSILON) return undefined;
    if (sourceSeconds <= segment.end + EPSILON)
      return cursor + (sourceSeconds - segment.start) / rateOf(segment);
    cursor += segmentOutputSeconds(segment);
  }
  return undefined;
}

/** The source second that plays at an output second; none past the end. */
export function mapOutputToSourceSeconds(
  segments: readonly PlayedSegment[],
  outputSeconds: number,
): number | undefined {
  let cursor = 0;
  for (const segment of segments) {
    const length = segmentOutputSeconds(segment);
    if (outputSeconds <= cursor + length + EPSILON)
      return segment.start + (outputSeconds - cursor) * rateOf(segment);
    cursor += length;
  }
  return undefined;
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
