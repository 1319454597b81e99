import type { ClipRecord } from "#model/clip.ts";
import { mapOutputToSourceSeconds, segmentOutputSeconds } from "#model/editing/outputTime.ts";
import type { Size } from "#model/geometry.ts";
import type { LayoutElement, LayoutElementKind } from "#model/layouts/layout.ts";
import { LAYOUT_FONT, LAYOUT_LINE_HEIGHT, layoutTextAt, layoutTextLook } from "#model/layouts/layoutText.ts";
import { entrySeconds, mergedTradeStarts } from "#model/textVariables.ts";
import type { PlayedStretch } from "../playing/pieces.ts";
import type { SubtitleCue, SubtitleText } from "./subtitleDocument.ts";

/** The texts of a layout: the trade's facts, the readouts that run with the clip, and free text. */

const TEXT_KINDS = [
  "symbol",
  "side",
  "quantity",
  "finalPnl",
  "takeProfit",
  "stopLoss",
  "text",
  "unrealizedPnl",
  "elapsed",
] as const satisfies LayoutElementKind[];

export const isTextElement = ({ kind }: LayoutElement): boolean =>
  (TEXT_KINDS as readonly string[]).includes(kind);

export interface LayoutTextContext {
  clip: ClipRecord;
  canvas: Size;
  segments: readonly PlayedStretch[];
  outputSeconds: number;
  warnings: string[];
}

/** A text for the whole clip outlasts it, so that rounding never drops it from the last frame. */
const TAIL_SECONDS = 1;

/** The texts of these elements, without those that have nothing to say. */
export function buildLayoutTexts(
  elements: readonly LayoutElement[],
  context: LayoutTextContext,
): SubtitleText[] {
  const { canvas } = context;
  return elements.flatMap((element) => {
    const cues = elementCues(element, context);
    if (cues.length === 0) return [];
    const { fontSize, x, y, ...look } = layoutTextLook(element);
    const { width, height } = canvas;
    const type = { fontName: LAYOUT_FONT, fontSize: fontSize * height, lineHeight: LAYOUT_LINE_HEIGHT };
    return { ...look, ...type, x: x * width, y: y * height, cues };
  });
}

function elementCues(element: LayoutElement, context: LayoutTextContext): SubtitleCue[] {
  if (element.kind === "unrealizedPnl") return unrealizedPnlCues(element, context);
  if (element.kind === "elapsed") return elapsedCues(element, context);
  const text = layoutTextAt(element, context.clip, 0);
  if (text === undefined) return [];
  return context.clip.merge
    ? changingCues(element, context, mergedTradeStarts(context.clip))
    : [wholeClip(text, context)];
}

const wholeClip = (text: string, { outputSeconds }: LayoutTextContext): SubtitleCue => ({
  startSeconds: 0,
  endSeconds: outputSeconds + TAIL_SECONDS,
  text,
});

/** A text that can change at these seconds of the recording, each reading until the next. */
function changingCues(element: LayoutElement, context: LayoutTextContext, moments: number[]): SubtitleCue[] {
  const { clip, segments, outputSeconds } = context;
  const lastSecond = outputSeconds + TAIL_SECONDS;
  const readings: { startSeconds: number; text: string | undefined }[] = [];
  let elapsed = 0;
  for (const segment of segments) {
    // A stretch begins with the reading then in force, also when that was taken in footage that is cut.
    const inForce = moments.some((at) => at <= segment.start) ? [segment.start] : [];
    for (const at of [...inForce, ...moments.filter((at) => at > segment.start && at <= segment.end)]) {
      const startSeconds = elapsed + segmentOutputSeconds({ ...segment, end: at });
      const text = layoutTextAt(element, clip, at);
      if (readings.at(-1)?.startSeconds === startSeconds) readings.pop();
      if (startSeconds <= lastSecond && text !== readings.at(-1)?.text) readings.push({ startSeconds, text });
    }
    elapsed += segmentOutputSeconds(segment);
  }
  return readings.flatMap(({ startSeconds, text }, index) => {
    const endSeconds = readings[index + 1]?.startSeconds ?? lastSecond;
    return text === undefined ? [] : { startSeconds, endSeconds, text };
  });
}

/** The P&L as the chart showed it. */
function unrealizedPnlCues(element: LayoutElement, context: LayoutTextContext): SubtitleCue[] {
  const { clip, warnings } = context;
  const samples = (clip.pnlTimeline ?? [])
    .filter(({ atSeconds, pnl }) => Number.isFinite(atSeconds) && Number.isFinite(pnl))
    .map(({ atSeconds }) => atSeconds);
  const moments = [...samples, ...mergedTradeStarts(clip)].sort((a, b) => a - b);
  const cues = samples.length > 0 ? changingCues(element, context, moments) : [];
  if (cues.length > 0) return cues;
  warnings.push(
    Number.isFinite(clip.pnl)
      ? "No unrealized P&L samples were recorded for this trade, so the element holds the final P&L for the whole clip."
      : "No P&L was ever read for this trade, so the unrealized P&L element renders an em dash.",
  );
  return [wholeClip(layoutTextAt(element, { ...clip, pnlTimeline: [] }, 0)!, context)];
}

const ELAPSED_SAMPLE_SECONDS = 0.2;

/** The time since the entry, in whole seconds of the recording. */
function elapsedCues(element: LayoutElement, context: LayoutTextContext): SubtitleCue[] {
  const { clip, segments, outputSeconds, warnings } = context;
  if (entrySeconds(clip, 0) === undefined) {
    warnings.push(
      "This clip has no entry marker, so the elapsed element renders an em dash instead of a made-up start time.",
    );
    return [wholeClip(layoutTextAt(element, clip, 0)!, context)];
  }
  const cues: SubtitleCue[] = [];
  for (let sample = 0; sample <= Math.ceil(outputSeconds / ELAPSED_SAMPLE_SECONDS); sample++) {
    const startSeconds = Math.min(outputSeconds, sample * ELAPSED_SAMPLE_SECONDS);
    const sourceSeconds = mapOutputToSourceSeconds(segments, startSeconds);
    const text = sourceSeconds === undefined ? undefined : layoutTextAt(element, clip, sourceSeconds);
    if (text === undefined) continue;
    const endSeconds = Math.min(outputSeconds + TAIL_SECONDS, startSeconds + ELAPSED_SAMPLE_SECONDS);
    const previous = cues.at(-1);
    if (previous?.text === text) previous.endSeconds = endSeconds;
    else cues.push({ startSeconds, endSeconds, text });
  }
  const last = cues.at(-1);
  if (last) last.endSeconds = outputSeconds + TAIL_SECONDS;
  else
    warnings.push("The entry marker falls outside the edited clip, so the elapsed element renders nothing.");
  return cues;
}
