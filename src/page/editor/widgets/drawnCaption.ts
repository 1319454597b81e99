import type { CSSProperties } from "react";
import { boxBehind, CAPTION_MARGIN, captionLook, isSteadyLine } from "#model/captions/look.ts";
import { roomInFrame, wrapLines } from "#model/captions/wrapLines.ts";
import { toCssColor } from "#model/colors.ts";
import { exportFonts } from "../../logic/exportFonts.ts";
import type { TextElement } from "../model/document.ts";

/**
 * Browsers round the measures of letters to whole pixels, and those of letters above 256 pixels to a 64th of their size.
 * So this size is the most exact.
 */
const MEASURED_PX = 250;
let ruler: OffscreenCanvasRenderingContext2D | undefined;

function measure(text: string, fontFamily: string): TextMetrics {
  ruler ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  ruler.font = `${MEASURED_PX}px ${fontFamily}`;
  ruler.fontKerning = "none";
  return ruler.measureText(text);
}

interface DrawnCaption {
  /** With the line breaks that it needs to fit the frame. */
  text: string;
  box: CSSProperties;
  ink: CSSProperties;
}

/** A caption as the export draws it into a frame of this shape. */
export function drawnCaption(
  reading: string,
  { content, style }: Pick<TextElement, "content" | "style">,
  frameRatio: number,
): DrawnCaption {
  const { fontSize, color, background, fontFamily: family, bold, ...undrawn } = captionLook(style);
  undrawn satisfies Record<string, never>;
  const fontFamily = exportFonts(family);
  const text = wrapLines(reading, roomInFrame(frameRatio, fontSize));
  const fill = background && toCssColor(background);
  const box = {
    color: toCssColor(color),
    borderImage: fill && boxBehind(fill, `${CAPTION_MARGIN}em`),
    fontFamily,
  };
  if (!isSteadyLine(content, text)) {
    const ink = { fontWeight: bold ? 700 : 400, fontKerning: "none", lineHeight: "normal" } as const;
    return { text, box, ink };
  }

  const line = measure(text, fontFamily);
  const { actualBoundingBoxAscent: above, actualBoundingBoxDescent: below } = line;
  const offCentre = (above - below - (line.fontBoundingBoxAscent - line.fontBoundingBoxDescent)) / 2;
  const ink = {
    display: "block",
    lineHeight: (above + below) / MEASURED_PX,
    translate: `0 ${offCentre / MEASURED_PX}em`,
    WebkitTextStrokeWidth: bold ? "0.04em" : undefined,
  };
  return { text, box, ink };
}
