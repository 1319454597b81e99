import type { CSSProperties } from "react";
import { needsOtherFonts } from "#model/captions/fonts.ts";
import { boxBehind, CAPTION_MARGIN, captionLook } from "#model/captions/look.ts";
import { changesOverTime } from "#model/captions/variables.ts";
import { lettersInFrame, wrapLines } from "#model/captions/wrapLines.ts";
import { toCssColor } from "#model/colors.ts";
import { exportFonts } from "../../logic/exportFonts.ts";
import type { TextElement } from "../model/document.ts";

/**
 * Browsers round the measures of letters to whole pixels, and those of letters above 256 pixels to a 64th of their size.
 * So this size is the most exact, which shows in large captions of several lines.
 */
const MEASURED_PX = 250;
/** ffmpeg counts a line break as a letter that the font lacks, and so as high as the box that stands for one. */
const MISSING_LETTER = "\u0378";
let ruler: OffscreenCanvasRenderingContext2D | undefined;

function measure(text: string, fontFamily: string): TextMetrics {
  ruler ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  ruler.font = `${MEASURED_PX}px ${fontFamily}`;
  ruler.fontKerning = "none";
  return ruler.measureText(text.replaceAll("\n", MISSING_LETTER));
}

interface DrawnCaption {
  /** With the line breaks that it needs to fit the frame. */
  text: string;
  box: CSSProperties;
  ink: CSSProperties;
  /** Moved, as far as it needs to be, so that the frame's edge does not cut it. */
  isHeldInside: boolean;
}

/** A caption as the export draws it into a frame of this shape. */
export function drawnCaption(
  reading: string,
  { content, style }: Pick<TextElement, "content" | "style">,
  frameRatio: number,
): DrawnCaption {
  const look = captionLook(style);
  const fontFamily = exportFonts(look.fontFamily);
  const text = wrapLines(reading, lettersInFrame(frameRatio, look.fontSize));
  const fill = look.background && toCssColor(look.background);
  const box = {
    color: toCssColor(look.color),
    borderImage: fill && boxBehind(fill, `${CAPTION_MARGIN}em`),
    fontFamily,
  };
  if (changesOverTime(content) || needsOtherFonts(text)) {
    const ink = { fontWeight: look.bold ? 700 : 400, fontKerning: "none", lineHeight: "normal" } as const;
    return { text, box, ink, isHeldInside: false };
  }

  // Its lines are as high as its ink, and bold is a stroke around the regular face.
  const line = measure(text, fontFamily);
  const { actualBoundingBoxAscent: above, actualBoundingBoxDescent: below } = line;
  const offCentre = (above - below - (line.fontBoundingBoxAscent - line.fontBoundingBoxDescent)) / 2;
  const ink = {
    display: "block",
    textAlign: "left",
    lineHeight: (above + below) / MEASURED_PX,
    translate: `0 ${offCentre / MEASURED_PX}em`,
    WebkitTextStrokeWidth: look.bold ? "0.04em" : undefined,
  } as const;
  return { text, box, ink, isHeldInside: true };
}
