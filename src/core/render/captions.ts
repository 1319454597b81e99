/*
 * Turns the texts laid over a clip into drawtext filters for ffmpeg. buildCaptions maps each
 * text's source range through the edit's segments to spans of output time, settles its look, and
 * splits a text with changing variables into one caption for each different reading.
 * captionFilters then cuts the captions' windows down to one piece of the export and writes a
 * filter for each caption that still shows there. Overlay times are source seconds, caption
 * windows are output seconds.
 */
import type { TextOverlay } from "#model/clip.ts";
import type { EditSegment } from "#model/editSegments.ts";
import { mapSourceRangeToOutputSpans, type OutputSpan, type OutputWindow } from "#model/outputTime.ts";
import {
  type ClipFacts,
  hasTimeVaryingVariable,
  resolveTextTemplate,
  textChangeInstants,
} from "#model/textVariables.ts";
import { parseCssColor, type RgbaColor, toFfmpegColor, WHITE } from "./colors.ts";
import { type ExportPiece, windowsInPiece } from "./exportPieces.ts";
import { enableExpression, escapeDrawtextValue, escapeFilterArgument, filterNumber } from "./filterText.ts";

/** The texts that users lay over a clip. */

const DEFAULT_FONT_SIZE = 0.05;
const DEFAULT_FONT_NAME = "Helvetica";
/**
 * The text's centre as a fraction of the canvas height, for overlays without usable coordinates.
 */
const POSITION_Y = { top: 0.12, center: 0.5, bottom: 0.86 } as const;

/** Fonts of the editor that are not installed everywhere, and what stands in for them. */
const FONT_ALIASES: Readonly<Record<string, { darwin: string; win32: string; linux: string }>> = {
  Inter: { darwin: "SF Pro Display", win32: "Segoe UI", linux: "Inter" },
  "IBM Plex Mono": { darwin: "Menlo", win32: "Consolas", linux: "DejaVu Sans Mono" },
};

export function resolveExportFontFamily(family: string, platform: string = process.platform): string {
  // Object.hasOwn keeps a family called "constructor" from finding what every object inherits.
  const alias = Object.hasOwn(FONT_ALIASES, family) ? FONT_ALIASES[family] : undefined;
  if (!alias) return family;
  return platform === "win32" || platform === "linux" ? alias[platform] : alias.darwin;
}

export function sanitizeFontFamily(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  // Drops whatever is not a plain name: "Arial, sans-serif" becomes "Arial sans-serif". If nothing
  // is left the result is undefined, and overlayLook takes the default font.
  const clean = value.replace(/[^A-Za-z0-9 _-]/g, "").trim();
  return clean.slice(0, 64) || undefined;
}

/**
 * The fallback is for missing or non-finite values only; 1.7 becomes 1 and -0.2 becomes 0.
 */
const clampFraction = (value: number | undefined, fallback: number) =>
  value !== undefined && Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : fallback;

export interface OverlayLook {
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

export function overlayLook(overlay: TextOverlay, canvasHeight: number): OverlayLook {
  // A size that clamps to 0 would be invisible, so it gets the default too: 0.05 of a canvas 1080
  // high is 54 pixels.
  const size = clampFraction(overlay.fontSize, DEFAULT_FONT_SIZE) || DEFAULT_FONT_SIZE;
  // Both coordinates or neither: with only x given, the text is centred across and takes its
  // height from the named position.
  const placed = Number.isFinite(overlay.x) && Number.isFinite(overlay.y);
  return {
    pixels: Math.max(1, Math.round(size * canvasHeight)),
    color: parseCssColor(overlay.color) ?? WHITE,
    background: parseCssColor(overlay.backgroundColor),
    family: resolveExportFontFamily(sanitizeFontFamily(overlay.fontFamily) ?? DEFAULT_FONT_NAME),
    bold: overlay.fontWeight === "bold",
    fx: placed ? clampFraction(overlay.x, 0.5) : 0.5,
    fy: placed ? clampFraction(overlay.y, 0.5) : (POSITION_Y[overlay.position] ?? POSITION_Y.bottom),
  };
}

/** One text that stays as it reads during its windows. */
export interface Caption {
  text: string;
  look: OverlayLook;
  windows: OutputWindow[];
}

export function buildDrawtextFilter({ text, look, windows }: Caption): string {
  const { pixels, color, background, bold } = look;
  // An expression for ffmpeg, as the text's measured size is known only there. It turns the centre
  // into the left or top edge and keeps the text on the canvas: 300 wide at 0.9 of 1000 would
  // start at 750 and is held at 700. A text larger than the canvas starts at 0.
  const centred = (side: "w" | "h", fraction: number) =>
    escapeFilterArgument(`max(0,min(${side}-text_${side},${side}*${filterNumber(fraction)}-text_${side}/2))`);
  // Colons separate the options, so free values are escaped first. Without expansion=none,
  // drawtext would read percent sequences in a user's text as its own.
  const options = [
    `text=${escapeDrawtextValue(text)}`,
    "expansion=none",
    `font=${escapeFilterArgument(look.family)}`,
    `fontcolor=${toFfmpegColor(color)}`,
    `fontsize=${pixels}`,
    `x=${centred("w", look.fx)}`,
    `y=${centred("h", look.fy)}`,
  ];
  // The box's margin is a quarter of the font size, so 14 pixels for a font of 54.
  if (background && background.a > 0)
    options.push(
      "box=1",
      `boxcolor=${toFfmpegColor(background)}`,
      `boxborderw=${Math.max(2, Math.round(pixels * 0.25))}`,
    );
  // Bold is drawn as an outline in the text's own colour, 2 pixels for a font of 100, rather than
  // by asking for a bold font.
  if (bold)
    options.push(`borderw=${Math.max(1, Math.round(pixels * 0.02))}`, `bordercolor=${toFfmpegColor(color)}`);
  options.push(`enable=${escapeFilterArgument(enableExpression(windows))}`);
  return `drawtext=${options.join(":")}`;
}

export interface CaptionContext {
  segments: readonly EditSegment[];
  canvasHeight: number;
  clip: ClipFacts;
}

/** Every text of the export with the moments it shows; tells in the warnings what cannot be drawn. */
export function buildCaptions(
  overlays: readonly TextOverlay[] | undefined,
  { segments, canvasHeight, clip }: CaptionContext,
  warnings: string[],
): Caption[] {
  return (overlays ?? []).flatMap((overlay) => {
    // A blank text is left out without a warning, since nothing visible is lost.
    if (typeof overlay?.text !== "string" || !overlay.text.trim()) return [];
    const spans = mapSourceRangeToOutputSpans(segments, overlay.startSeconds, overlay.endSeconds);
    if (spans.length === 0) {
      const excerpt = overlay.text.trim().slice(0, 40);
      warnings.push(`The text "${excerpt}" sits in footage this edit removed, so it is not drawn.`);
      return [];
    }
    const look = overlayLook(overlay, canvasHeight);
    if (hasTimeVaryingVariable(overlay.text))
      return readings(overlay.text, clip, spans).map((reading) => ({ ...reading, look }));
    // Nothing in this text changes with time, so one reading at its start serves all spans.
    return [{ text: resolveTextTemplate(overlay.text, clip, overlay.startSeconds), look, windows: spans }];
  });
}

const CAPTION_ELAPSED_STEP_SECONDS = 1;

/** The different texts that a changing caption shows, each with its windows. */
function readings(
  template: string,
  clip: ClipFacts,
  spans: readonly OutputSpan[],
): { text: string; windows: OutputWindow[] }[] {
  // Keyed by the text, so that a reading which comes back in a later span adds a window to its
  // caption instead of a second filter.
  const windowsOf = new Map<string, OutputWindow[]>();
  for (const span of spans) {
    const { startSeconds, sourceStartSeconds, sourceEndSeconds, speed } = span;
    const instants = textChangeInstants(
      template,
      clip,
      sourceStartSeconds,
      sourceEndSeconds,
      CAPTION_ELAPSED_STEP_SECONDS,
    );
    // From source to output seconds: in a span at speed 2 that starts at output 10 and source 4,
    // source 8 lands on 10 + 4 / 2 = 12.
    const outputAt = (seconds: number) => startSeconds + (seconds - sourceStartSeconds) / speed;
    for (const [index, instant] of instants.entries()) {
      const text = resolveTextTemplate(template, clip, instant);
      // A reading lasts until the next instant, and the last one until its span ends.
      const window = {
        startSeconds: outputAt(instant),
        endSeconds: outputAt(instants[index + 1] ?? sourceEndSeconds),
      };
      const windows = windowsOf.get(text) ?? [];
      const last = windows.at(-1);
      // The same text on both sides of an instant, or of a cut, becomes one longer window; the
      // tolerance absorbs rounding from the division by speed.
      if (last && Math.abs(last.endSeconds - window.startSeconds) < 1e-6) last.endSeconds = window.endSeconds;
      else windowsOf.set(text, [...windows, window]);
    }
  }
  return [...windowsOf].map(([text, windows]) => ({ text, windows }));
}

/**
 * Works on copies, so the same captions can be used for one piece after another. A caption with no
 * window in the piece is dropped before a filter is built from an empty list.
 */
export const captionFilters = (captions: readonly Caption[], piece: ExportPiece): string[] =>
  captions
    .map((caption) => ({ ...caption, windows: windowsInPiece(caption.windows, piece) }))
    .filter(({ windows }) => windows.length > 0)
    .map(buildDrawtextFilter);
