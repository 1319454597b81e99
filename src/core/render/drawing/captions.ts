import { resolveExportFontFamily, SUBTITLES_ONLY } from "#model/captionFonts.ts";
import { clamp } from "#model/clamp.ts";
import type { ClipRecord, TextOverlay } from "#model/clip.ts";
import { parseCssColor, type RgbaColor, toFfmpegColor, WHITE } from "#model/colors.ts";
import { mapSourceRangeToOutputSpans, type OutputSpan } from "#model/editing/outputTime.ts";
import type { Size } from "#model/geometry.ts";
import {
  type ClipFacts,
  hasTimeVaryingVariable,
  resolveTextTemplate,
  textChangeInstants,
} from "#model/textVariables.ts";
import { framesShowing, type Piece, type SourceRange } from "../playing/pieces.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import {
  duringFrames,
  escapeDrawtextValue,
  escapeFilterArgument,
  filterNumber,
} from "../programs/filterText.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { inkFor } from "./paint.ts";
import type { SubtitleCue, SubtitleText } from "./subtitleDocument.ts";
import type { Drawing } from "./textPictures.ts";
import { drawTexts, type TextScene } from "./texts.ts";

/** The texts that users lay over a clip. */

const DEFAULT_FONT_SIZE = 0.05;
const DEFAULT_FONT_NAME = "Helvetica";
const POSITION_Y = { top: 0.12, center: 0.5, bottom: 0.86 } as const;

function sanitizeFontFamily(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const clean = value.replace(/[^A-Za-z0-9 _-]/g, "").trim();
  return clean.slice(0, 64) || undefined;
}

const clampFraction = (value: number | undefined, fallback: number) =>
  value !== undefined && Number.isFinite(value) ? clamp(value, 0, 1) : fallback;

interface OverlayLook {
  /** The font's size. */
  pixels: number;
  color: RgbaColor;
  background?: RgbaColor;
  family: string;
  bold: boolean;
  /** The text's centre as fractions of the canvas. */
  fx: number;
  fy: number;
}

function overlayLook(overlay: TextOverlay, canvasHeight: number): OverlayLook {
  const size = clampFraction(overlay.fontSize, DEFAULT_FONT_SIZE) || DEFAULT_FONT_SIZE;
  const placed = Number.isFinite(overlay.x) && Number.isFinite(overlay.y);
  return {
    pixels: Math.max(1, Math.round(size * canvasHeight)),
    color: parseCssColor(overlay.color) ?? WHITE,
    background: parseCssColor(overlay.backgroundColor),
    family: resolveExportFontFamily(
      sanitizeFontFamily(overlay.fontFamily) ?? DEFAULT_FONT_NAME,
      process.platform,
    ),
    bold: overlay.fontWeight === "bold",
    fx: placed ? clampFraction(overlay.x, 0.5) : 0.5,
    fy: placed ? clampFraction(overlay.y, 0.5) : (POSITION_Y[overlay.position] ?? POSITION_Y.bottom),
  };
}

/** Something to draw over the picture while a range of the recording plays. */
export interface Caption extends SourceRange {
  draw: Drawing;
}

function drawtextFilter(text: string, look: OverlayLook, shown: Piece): string {
  const { pixels, background, bold } = look;
  const ink = inkFor([look.color, background]);
  const color = ink.mix(look.color);
  const centred = (side: "w" | "h", fraction: number) =>
    escapeFilterArgument(`max(0,min(${side}-text_${side},${side}*${filterNumber(fraction)}-text_${side}/2))`);
  const options = [
    `text=${escapeDrawtextValue(text)}`,
    "expansion=none",
    `font=${escapeFilterArgument(look.family)}`,
    `fontcolor=${toFfmpegColor(color)}`,
    `fontsize=${pixels}`,
    `x=${centred("w", look.fx)}`,
    `y=${centred("h", look.fy)}`,
  ];
  if (background && background.a > 0)
    options.push(
      "box=1",
      `boxcolor=${toFfmpegColor(ink.mix(background))}`,
      `boxborderw=${Math.max(2, Math.round(pixels * 0.25))}`,
    );
  if (bold)
    options.push(`borderw=${Math.max(1, Math.round(pixels * 0.02))}`, `bordercolor=${toFfmpegColor(color)}`);
  return ink.around(`drawtext=${options.join(":")}:enable='${duringFrames(shown)}'`);
}

/** Every text of the edit with the moments it shows; tells in the warnings what cannot be drawn. */
export async function buildCaptions(
  runtime: RenderRuntime,
  scene: TextScene & { clip: ClipRecord },
): Promise<Caption[]> {
  const { clip, edit, canvas, warnings } = scene;
  const captions: Caption[] = [];
  for (const overlay of clip.userEdit?.overlays ?? []) {
    if (typeof overlay?.text !== "string" || !overlay.text.trim()) continue;
    const { startSeconds: start, endSeconds: end } = overlay;
    const spans = mapSourceRangeToOutputSpans(edit.stretches, start, end);
    if (spans.length === 0) {
      const excerpt = overlay.text.trim().slice(0, 40);
      warnings.push(`The text "${excerpt}" sits in footage this edit removed, so it is not drawn.`);
      continue;
    }
    const look = overlayLook(overlay, canvas.height);
    const cues = readingsOver(overlay, clip, spans);
    const { text } = cues[0]!;
    if (cues.length === 1 && !SUBTITLES_ONLY.test(text)) {
      const draw: Drawing = (graph, below, shown) =>
        graph.chain([below], [drawtextFilter(text, look, shown)]);
      captions.push({ start, end, draw });
    } else {
      const draw = await drawTexts(runtime, scene, [asSubtitle(cues, look, canvas)]);
      captions.push({ start, end, draw });
    }
  }
  return captions;
}

const asSubtitle = (cues: SubtitleCue[], look: OverlayLook, canvas: Size): SubtitleText => ({
  fontName: look.family,
  fontSize: look.pixels,
  color: look.color,
  background: look.background?.a ? look.background : undefined,
  bold: look.bold,
  align: "center",
  x: look.fx * canvas.width,
  y: look.fy * canvas.height,
  heldInside: true,
  cues,
});

const CAPTION_ELAPSED_STEP_SECONDS = 1;

/** What a caption reads from moment to moment; one that never changes tells of the trade that it begins in. */
function readingsOver(
  { text: template, startSeconds: start }: TextOverlay,
  clip: ClipFacts,
  spans: readonly OutputSpan[],
): SubtitleCue[] {
  const cues: SubtitleCue[] = [];
  const changes = hasTimeVaryingVariable(template);
  for (const span of spans) {
    const { startSeconds, sourceStartSeconds, sourceEndSeconds, speed } = span;
    const instants = textChangeInstants(
      template,
      clip,
      sourceStartSeconds,
      sourceEndSeconds,
      CAPTION_ELAPSED_STEP_SECONDS,
    );
    const outputAt = (seconds: number) => startSeconds + (seconds - sourceStartSeconds) / speed;
    for (const [index, instant] of instants.entries()) {
      const text = resolveTextTemplate(template, clip, changes ? instant : start);
      const endSeconds = outputAt(instants[index + 1] ?? sourceEndSeconds);
      const previous = cues.at(-1);
      if (previous?.text === text) previous.endSeconds = endSeconds;
      else cues.push({ startSeconds: outputAt(instant), endSeconds, text });
    }
  }
  return cues;
}

export const drawCaptions = (
  graph: FilterGraph,
  picture: string,
  captions: readonly Caption[],
  piece: Piece,
): string =>
  captions.reduce((below, caption) => {
    const shown = framesShowing(piece, caption);
    return shown ? caption.draw(graph, below, shown) : below;
  }, picture);
