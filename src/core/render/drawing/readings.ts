import { mapSourceRangeToOutputSpans } from "#model/editing/outputTime.ts";
import type { PlayedStretch, SourceRange } from "../playing/pieces.ts";
import type { SubtitleCue } from "./subtitleDocument.ts";

/** A text that may read differently as the recording goes on. All times are source seconds. */
export interface ChangingText {
  /** Nothing while the text has nothing to say. */
  readAt(at: number): string | undefined;
  /** When it may read differently next. */
  changesAt(at: number, speed: number): number;
}

const SAME_MOMENT = 1e-6;

/** When each reading of a text stands in the edited video. */
export function readingsOver(
  stretches: readonly PlayedStretch[],
  range: SourceRange,
  { readAt, changesAt }: ChangingText,
): SubtitleCue[] {
  const readings: { startSeconds: number; endSeconds: number; text: string | undefined }[] = [];
  for (const span of mapSourceRangeToOutputSpans(stretches, range.start, range.end)) {
    const { sourceStartSeconds: start, sourceEndSeconds: end } = span;
    const outputAt = (at: number) => span.startSeconds + (at - start) / span.speed;
    let next: number;
    for (let at = start; at < end; at = next) {
      next = Math.min(end, changesAt(at, span.speed));
      const reading = { startSeconds: outputAt(at), endSeconds: outputAt(next), text: readAt(at) };
      const previous = readings.at(-1);
      const goesOn = previous && reading.startSeconds - previous.endSeconds < SAME_MOMENT;
      if (goesOn && previous.text === reading.text) previous.endSeconds = reading.endSeconds;
      else readings.push(reading);
    }
  }
  return readings.flatMap(({ text, ...window }) => (text === undefined ? [] : { ...window, text }));
}
