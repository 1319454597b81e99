import type { CSSProperties } from "react";
import { boxBehind, CAPTION_MARGIN, captionLook, isSetInLines } from "#model/captions/look.ts";
import { wrapLines } from "#model/captions/wrapLines.ts";
import { toCssColor } from "#model/colors.ts";
import { exportFonts } from "../../logic/exportFonts.ts";
import type { TextElement } from "../model/document.ts";

const MEASURED_PX = 100;
let ruler: OffscreenCanvasRenderingContext2D | undefined;

function measure(text: string, weight: number, fontFamily: string): TextMetrics {
  ruler ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  ruler.font = `${weight} ${MEASURED_PX}px ${fontFamily}`;
  ruler.fontKerning = "none";
  return ruler.measureText(text);
}

interface DrawnCaption {
  /** With the line breaks that it needs to fit the frame. */
  text: string;
  box: CSSProperties;
  ink: CSSProperties;
  edgeRoom: string;
}

/** A caption as the export draws it into a frame of this shape. */
export function drawnCaption(
  reading: string,
  { content, style }: Pick<TextElement, "content" | "style">,
  frameRatio: number,
): DrawnCaption {
  const look = captionLook(style);
  const fontFamily = exportFonts(look.fontFamily);
  const fontWeight = look.bold ? 700 : 400;
  const room = (frameRatio / look.fontSize - 2 * CAPTION_MARGIN) * MEASURED_PX;
  const text = wrapLines(reading, (letter) => measure(letter, fontWeight, fontFamily).width, room);
  const fill = look.background && toCssColor(look.background);
  const drawn = {
    text,
    box: {
      color: toCssColor(look.color),
      borderImage: fill && boxBehind(fill, `${CAPTION_MARGIN}em`),
      fontFamily,
    },
    edgeRoom: fill ? `${CAPTION_MARGIN}em` : "0px",
  };
  if (isSetInLines(content, text))
    return { ...drawn, ink: { fontWeight, fontKerning: "none", lineHeight: "normal" } };

  const line = measure(text, 400, fontFamily);
  const { actualBoundingBoxAscent: above, actualBoundingBoxDescent: below } = line;
  const offCentre = (above - below - (line.fontBoundingBoxAscent - line.fontBoundingBoxDescent)) / 2;
  return {
    ...drawn,
    ink: {
      lineHeight: (above + below) / MEASURED_PX,
      translate: `0 ${offCentre / MEASURED_PX}em`,
      WebkitTextStrokeWidth: look.bold ? "0.04em" : undefined,
    },
  };
}
