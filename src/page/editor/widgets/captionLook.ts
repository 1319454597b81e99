import type { CSSProperties } from "react";
import { SUBTITLES_ONLY } from "#model/captionFonts.ts";
import { hasTimeVaryingVariable } from "#model/textVariables.ts";
import { exportFonts } from "../../logic/exportFonts.ts";
import type { TextElement } from "../model/document.ts";

const MEASURED_PX = 100;
let ruler: OffscreenCanvasRenderingContext2D | undefined;

/**
 * The styles that make a caption look as the export draws it. A steady line is centred by its ink, and its bold is a
 * stroke around the regular face; any other text is set in lines. Both have a quarter of their size as a margin,
 * which only the second keeps from the frame's edge.
 */
export function captionLook(
  text: string,
  { content, style }: Pick<TextElement, "content" | "style">,
): { box: CSSProperties; ink: CSSProperties; edgeRoom: string } {
  const { color, backgroundColor, fontWeight } = style;
  const fontFamily = exportFonts(style.fontFamily);
  const box = { color, backgroundColor, boxShadow: `0 0 0 0.25em ${backgroundColor}`, fontFamily };
  if (hasTimeVaryingVariable(content) || SUBTITLES_ONLY.test(text)) {
    const edgeRoom = backgroundColor === "transparent" ? "0px" : "0.25em";
    return { box, ink: { fontWeight, fontKerning: "none", lineHeight: "normal" }, edgeRoom };
  }

  ruler ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  ruler.font = `${MEASURED_PX}px ${fontFamily}`;
  const measured = ruler.measureText(text);
  const { actualBoundingBoxAscent: above, actualBoundingBoxDescent: below } = measured;
  const offCentre = (above - below - (measured.fontBoundingBoxAscent - measured.fontBoundingBoxDescent)) / 2;
  return {
    box,
    ink: {
      lineHeight: (above + below) / MEASURED_PX,
      translate: `0 ${offCentre / MEASURED_PX}em`,
      WebkitTextStrokeWidth: fontWeight === "bold" ? "0.04em" : undefined,
    },
    edgeRoom: "0px",
  };
}
