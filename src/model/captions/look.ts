import { clamp } from "../clamp.ts";
import type { CaptionStyle, TextOverlay } from "../clip.ts";
import { parseCssColor, type RgbaColor, WHITE } from "../colors.ts";

/** How a caption looks and where it stands, on the stage as in the export. */

const DEFAULT_FONT_SIZE = 0.05;
const DEFAULT_FONT_FAMILY = "Helvetica";

/** How far down captions stand that have no point of their own, as in early edits. */
const BAND_Y = { top: 0.12, center: 0.5, bottom: 0.86 } as const;

/** How far a caption's box reaches beyond its text, in font sizes. */
export const CAPTION_MARGIN = 0.25;

/** A box that reaches beyond its text, for a style sheet's "border-image": as one piece, it shows no seams. */
export const boxBehind = (color: string, margin: string): string =>
  `linear-gradient(${color}, ${color}) 0 fill / 0 / ${margin}`;

/** Whoever draws it takes out every part by name, so that the compiler tells of one that is not drawn. */
export interface CaptionLook {
  /** Fraction of the frame's height. */
  fontSize: number;
  color: RgbaColor;
  /** Fills a box behind the text. */
  background?: RgbaColor;
  fontFamily: string;
  bold: boolean;
}

export function captionLook({
  color,
  backgroundColor,
  fontFamily,
  fontWeight,
  fontSize,
  ...forgotten
}: Partial<CaptionStyle>): CaptionLook {
  forgotten satisfies Record<string, never>;
  const background = parseCssColor(backgroundColor);
  const family = fontFamily
    ?.replace(/[^A-Za-z0-9 _-]/g, "")
    .trim()
    .slice(0, 64);
  return {
    fontSize: fraction(fontSize, DEFAULT_FONT_SIZE) || DEFAULT_FONT_SIZE,
    color: parseCssColor(color) ?? WHITE,
    background: background?.a ? background : undefined,
    fontFamily: family || DEFAULT_FONT_FAMILY,
    bold: fontWeight === "bold",
  };
}

/** The text's centre as fractions of the frame. */
export const captionPoint = ({ x, y, position }: TextOverlay): { x: number; y: number } =>
  Number.isFinite(x) && Number.isFinite(y)
    ? { x: fraction(x, 0.5), y: fraction(y, 0.5) }
    : { x: 0.5, y: BAND_Y[position] };

const fraction = (value: number | undefined, fallback: number) =>
  value !== undefined && Number.isFinite(value) ? clamp(value, 0, 1) : fallback;
