import type { ClipRecord } from "#model/clip.ts";
import type { EditSegment } from "#model/editSegments.ts";
import type { Rect, Size } from "#model/geometry.ts";
import type { LayoutElement, LayoutElementKind } from "#model/layout.ts";
import { mapOutputToSourceSeconds, mapSourceToOutputSeconds } from "#model/outputTime.ts";
import { EM_DASH, formatAmount, formatElapsed, formatQuantity } from "#model/textVariables.ts";
import { parseCssColor, WHITE } from "./colors.ts";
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
  segments: readonly EditSegment[];
  outputSeconds: number;
  warnings: string[];
}

const FONT_NAME = "Helvetica";
const DEFAULT_FONT_SIZE = 0.05;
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
    const { fontSize = 0, align = "center" } = element;
    const size = Number.isFinite(fontSize) && fontSize > 0 ? fontSize : DEFAULT_FONT_SIZE;
    return [
      {
        fontName: FONT_NAME,
        fontSize: size * canvas.height,
        color: parseCssColor(element.color) ?? WHITE,
        background: parseCssColor(element.background),
        bold: element.bold === true,
        align,
        ...anchor(element.rect, align, canvas),
        cues,
      },
    ];
  });
}

function anchor(rect: Rect, align: "left" | "center" | "right", canvas: Size) {
  const side = { left: 0, center: 0.5, right: 1 }[align];
  const within = (value: number) => Math.min(1, Math.max(0, value));
  return {
    x: within(rect.x + rect.width * side) * canvas.width,
    y: within(rect.y + rect.height / 2) * canvas.height,
  };
}

export function elementCues(element: LayoutElement, context: LayoutTextContext): SubtitleCue[] {
  if (element.kind === "unrealizedPnl") return unrealizedPnlCues(element, context);
  if (element.kind === "elapsed") return elapsedCues(element, context);
  const text = staticText(element, context.clip);
  return text === undefined ? [] : [wholeClip(text, context)];
}

const wholeClip = (text: string, { outputSeconds }: LayoutTextContext): SubtitleCue => ({
  startSeconds: 0,
  endSeconds: outputSeconds + TAIL_SECONDS,
  text,
});

const withLabel = ({ label }: LayoutElement, value: string): string =>
  label?.trim() ? `${label} ${value}` : value;

function staticText(element: LayoutElement, clip: ClipRecord): string | undefined {
  if (element.kind === "text" && !element.text?.trim() && !element.label?.trim()) return undefined;
  const value = factOf(element, clip);
  return value === undefined ? undefined : withLabel(element, value);
}

function factOf({ kind, text }: LayoutElement, clip: ClipRecord): string | undefined {
  switch (kind) {
    case "symbol":
      return clip.symbol?.trim() ? clip.symbol : EM_DASH;
    case "side":
      return clip.side?.toUpperCase() ?? EM_DASH;
    case "quantity":
      return formatQuantity(clip.quantity);
    case "finalPnl":
      return formatAmount(clip.pnl, clip.pnlUnit, { signed: true });
    case "takeProfit":
      return formatAmount(clip.takeProfit?.value, clip.takeProfit?.unit);
    case "stopLoss":
      return formatAmount(clip.stopLoss?.value, clip.stopLoss?.unit);
    case "text":
      return text ?? "";
    default:
      return undefined;
  }
}

/** The P&L as the chart showed it, each reading until the next. */
function unrealizedPnlCues(element: LayoutElement, context: LayoutTextContext): SubtitleCue[] {
  const { clip, segments, outputSeconds, warnings } = context;
  const lastSecond = outputSeconds + TAIL_SECONDS;
  const amount = (value: number | undefined, unit = clip.pnlUnit) =>
    withLabel(element, formatAmount(value, unit, { signed: true }));
  const readings = (clip.pnlTimeline ?? [])
    .filter(({ atSeconds, pnl }) => Number.isFinite(atSeconds) && Number.isFinite(pnl))
    .flatMap(({ atSeconds, pnl, unit }) => {
      const startSeconds = mapSourceToOutputSeconds(segments, atSeconds);
      return startSeconds === undefined || startSeconds > lastSecond
        ? []
        : [{ startSeconds: Math.max(0, startSeconds), text: amount(pnl, unit) }];
    })
    .sort((a, b) => a.startSeconds - b.startSeconds);
  if (readings.length > 0)
    return readings.map((reading, index) => ({
      ...reading,
      endSeconds: readings[index + 1]?.startSeconds ?? lastSecond,
    }));
  warnings.push(
    Number.isFinite(clip.pnl)
      ? "No unrealized P&L samples were recorded for this trade, so the element holds the final P&L for the whole clip."
      : "No P&L was ever read for this trade, so the unrealized P&L element renders an em dash.",
  );
  return [wholeClip(amount(clip.pnl), context)];
}

const ELAPSED_SAMPLE_SECONDS = 0.2;
const EPSILON = 1e-9;

/** The time since the entry, in whole seconds of the recording. */
function elapsedCues(element: LayoutElement, context: LayoutTextContext): SubtitleCue[] {
  const { clip, segments, outputSeconds, warnings } = context;
  const entry = clip.markers?.find(({ type }) => type === "entry")?.offsetSeconds;
  if (entry === undefined || !Number.isFinite(entry)) {
    warnings.push(
      "This clip has no entry marker, so the elapsed element renders an em dash instead of a made-up start time.",
    );
    return [wholeClip(withLabel(element, EM_DASH), context)];
  }
  const cues: SubtitleCue[] = [];
  for (let sample = 0; sample <= Math.ceil(outputSeconds / ELAPSED_SAMPLE_SECONDS); sample++) {
    const startSeconds = Math.min(outputSeconds, sample * ELAPSED_SAMPLE_SECONDS);
    const sourceSeconds = mapOutputToSourceSeconds(segments, startSeconds);
    if (sourceSeconds === undefined || sourceSeconds - entry < -EPSILON) continue;
    const text = withLabel(element, formatElapsed(sourceSeconds - entry + EPSILON));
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
