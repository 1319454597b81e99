import type { CSSProperties } from "react";
import { boxBehind, CAPTION_MARGIN, captionLook } from "#model/captions/look.ts";
import { roomInFrame, wrapLines } from "#model/captions/wrapLines.ts";
import { toCssColor } from "#model/colors.ts";
import { exportFonts } from "../../logic/exportFonts.ts";
import type { TextStyle } from "../model/document.ts";

interface DrawnCaption {
  /** With the line breaks that it needs to fit the frame. */
  text: string;
  look: CSSProperties;
}

/** A caption as the export draws it into a frame of this shape. */
export function drawnCaption(reading: string, style: TextStyle, frameRatio: number): DrawnCaption {
  const { fontSize, color, background, fontFamily, bold, ...undrawn } = captionLook(style);
  undrawn satisfies Record<string, never>;
  const fill = background && toCssColor(background);
  return {
    text: wrapLines(reading, roomInFrame(frameRatio, fontSize)),
    look: {
      color: toCssColor(color),
      borderImage: fill && boxBehind(fill, `${CAPTION_MARGIN}em`),
      fontFamily: exportFonts(fontFamily),
      fontWeight: bold ? 700 : 400,
    },
  };
}
