import type { CSSProperties } from "react";
import type { TextStyle } from "../model/document.ts";

const DISPLAY_FACE = '"SF Pro Display", "Segoe UI", Inter, system-ui, sans-serif';

/** The families offered, each with the installed faces that the export would draw it with. */
export const FONT_STACKS: Readonly<Record<string, string>> = {
  Inter: DISPLAY_FACE,
  "Helvetica Neue": '"Helvetica Neue", Helvetica, Arial, sans-serif',
  "SF Pro Display": DISPLAY_FACE,
  Georgia: 'Georgia, "Times New Roman", serif',
  "IBM Plex Mono": 'Menlo, Consolas, "DejaVu Sans Mono", monospace',
  Impact: 'Impact, "Arial Black", sans-serif',
};

const fontStack = (family: string): string => FONT_STACKS[family] ?? JSON.stringify(family);

const MEASURED_PX = 100;
let ruler: OffscreenCanvasRenderingContext2D | undefined;

/**
 * The export centres a line by its ink and pads that by a quarter of the font's size. It draws bold as a stroke
 * around the regular face, which takes no more room.
 */
export function captionLook(text: string, style: TextStyle): { box: CSSProperties; ink: CSSProperties } {
  const { color, backgroundColor, fontWeight } = style;
  const fontFamily = fontStack(style.fontFamily);
  const bold = fontWeight === "bold";
  const box = { color, backgroundColor, boxShadow: `0 0 0 0.25em ${backgroundColor}`, fontFamily };
  if (text.includes("\n")) return { box, ink: { fontWeight, lineHeight: "normal" } };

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
      WebkitTextStrokeWidth: bold ? "0.04em" : undefined,
    },
  };
}
