import type { ClipRecord } from "#model/clip.ts";
import type { Size } from "#model/geometry.ts";
import type { LayoutElement } from "#model/layouts/layout.ts";
import {
  LAYOUT_FONT,
  LAYOUT_LINE_HEIGHT,
  layoutTextAt,
  layoutTextChangesAt,
  layoutTextLook,
} from "#model/layouts/layoutText.ts";
import type { PlayedStretch } from "../playing/pieces.ts";
import { readingsOver } from "./readings.ts";
import type { SubtitleCue, SubtitleText } from "./subtitleDocument.ts";

/** The texts of a layout: the trade's facts, the readouts that run with the clip, and free text. */

export interface LayoutTextContext {
  clip: ClipRecord;
  canvas: Size;
  segments: readonly PlayedStretch[];
  outputSeconds: number;
}

/** A text for the whole clip outlasts it, so that rounding never drops it from the last frame. */
const TAIL_SECONDS = 1;

/** The texts of these elements, without those that have nothing to say. */
export function buildLayoutTexts(
  elements: readonly LayoutElement[],
  { clip, segments, canvas, outputSeconds }: LayoutTextContext,
): { texts: SubtitleText[]; warnings: string[] } {
  const { width, height } = canvas;
  const texts: SubtitleText[] = [];
  const warnings: string[] = [];
  for (const element of elements) {
    const cues = elementCues(element, { clip, segments, outputSeconds });
    const lack = whatLacks(element, clip, cues);
    if (lack) warnings.push(lack);
    if (cues.length === 0) continue;
    const { fontSize, x, y, ...look } = layoutTextLook(element);
    texts.push({
      ...look,
      ...{ fontName: LAYOUT_FONT, fontSize: fontSize * height, lineHeight: LAYOUT_LINE_HEIGHT },
      ...{ x: x * width, y: y * height, cues },
    });
  }
  return { texts, warnings };
}

const WHOLE_RECORDING = { start: 0, end: Number.MAX_SAFE_INTEGER };

/** A running clock changes no more often than this in the video, however fast it plays. */
const CLOCK_STEP_SECONDS = 0.2;

function elementCues(
  element: LayoutElement,
  { clip, segments, outputSeconds }: Omit<LayoutTextContext, "canvas">,
): SubtitleCue[] {
  const cues = readingsOver(segments, WHOLE_RECORDING, {
    readAt: (at) => layoutTextAt(element, clip, at),
    changesAt: (at, speed) => layoutTextChangesAt(element, clip, at, CLOCK_STEP_SECONDS * speed),
  });
  const last = cues.at(-1);
  if (last && outputSeconds - last.endSeconds < 1e-6) last.endSeconds += TAIL_SECONDS;
  return cues;
}

/** The warning for a running readout whose data the clip lacks. */
function whatLacks({ kind }: LayoutElement, clip: ClipRecord, cues: readonly SubtitleCue[]) {
  if (kind === "unrealizedPnl" && !clip.pnlTimeline?.length)
    return Number.isFinite(clip.pnl)
      ? "No unrealized P&L samples were recorded for this trade, so the element holds the final P&L for the whole clip."
      : "No P&L was ever read for this trade, so the unrealized P&L element renders an em dash.";
  if (kind === "elapsed" && !clip.markers.some(({ type }) => type === "entry"))
    return "This clip has no entry marker, so the elapsed element renders an em dash instead of a made-up start time.";
  if (kind === "elapsed" && cues.length === 0)
    return "The entry marker falls outside the edited clip, so the elapsed element renders nothing.";
  return undefined;
}
