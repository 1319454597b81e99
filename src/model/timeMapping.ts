import { type EditSegment, isFiniteSeconds } from "./editSegments.ts";

/** From source seconds, on the recording, to output seconds, in the edited video. */

export const MIN_CUSTOM_SPEED = 0.25;
export const MAX_CUSTOM_SPEED = 100;
export const EDIT_EPSILON = 1e-6;

export interface OutputOccurrence {
  outputSeconds: number;
  segmentIndex: number;
}

/** Seconds as they are stored: to the microsecond, never a negative zero. */
export function roundSeconds(value: number): number {
  return isFiniteSeconds(value) ? Math.round(value * 1e6) / 1e6 + 0 : 0;
}

/** The speed at which a segment really plays. */
export function clampSpeed(value: number): number {
  if (!isFiniteSeconds(value)) return 1;
  return Math.round(Math.min(MAX_CUSTOM_SPEED, Math.max(MIN_CUSTOM_SPEED, value)) * 1000) / 1000;
}

/** Every place where a source instant plays: none inside a cut, two where two segments touch. */
export function mapSourceToOutput(
  segments: readonly Pick<EditSegment, "start" | "end" | "speed">[],
  sourceSeconds: number,
): OutputOccurrence[] {
  if (!isFiniteSeconds(sourceSeconds)) return [];
  const occurrences: OutputOccurrence[] = [];
  let elapsed = 0;
  for (const [segmentIndex, { start, end, speed }] of segments.entries()) {
    const rate = clampSpeed(speed);
    const span = Math.max(0, end - start);
    if (sourceSeconds >= start - EDIT_EPSILON && sourceSeconds <= end + EDIT_EPSILON) {
      const within = Math.min(span, Math.max(0, sourceSeconds - start));
      occurrences.push({ outputSeconds: roundSeconds(elapsed + within / rate), segmentIndex });
    }
    elapsed += span / rate;
  }
  return occurrences;
}
