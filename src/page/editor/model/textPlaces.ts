import { CAPTION_MARGIN } from "#model/captions/look.ts";
import { roomInFrame, widthOf, wrapLines } from "#model/captions/wrapLines.ts";
import { clamp } from "#model/clamp.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { layoutTextAt, layoutTextLook } from "#model/layouts/layoutText.ts";
import type { TextElement } from "./document.ts";

/** Finds captions a place where no other text stands. */

/** In fractions of the frame. */
interface TextBox {
  /** Its centre. */
  x: number;
  y: number;
  width: number;
  height: number;
}

/** What captions are laid over. */
export interface CaptionFrame {
  /** Width over height. */
  ratio: number;
  /** The texts that a layout draws. */
  texts: TextBox[];
}

export const PLAIN_FRAME: CaptionFrame = { ratio: 16 / 9, texts: [] };

export const captionFrame = (
  ratio: number,
  layout: ClipLayout | undefined,
  clip: ClipRecord,
): CaptionFrame => ({
  ratio,
  texts: (layout?.elements ?? []).flatMap((element) => {
    // By the end of the recording every readout has something to say.
    const text = element.hidden ? undefined : layoutTextAt(element, clip, clip.durationSeconds);
    return text ? [boxAround(text, layoutTextLook(element), ratio)] : [];
  }),
});

function boxAround(
  text: string,
  { x, y, fontSize, align }: { x: number; y: number; fontSize: number; align: "left" | "center" | "right" },
  frameRatio: number,
): TextBox {
  const lines = text.split("\n");
  const width = ((Math.max(...lines.map(widthOf)) + 2 * CAPTION_MARGIN) * fontSize) / frameRatio;
  const toCentre = { left: width / 2, center: 0, right: -width / 2 }[align];
  return { x: x + toCentre, y, width, height: (lines.length * 1.2 + 2 * CAPTION_MARGIN) * fontSize };
}

type PlacedText = Pick<TextElement, "content" | "style" | "position">;

function captionBox({ content, style: { fontSize }, position }: PlacedText, frameRatio: number): TextBox {
  const text = wrapLines(content.trim(), roomInFrame(frameRatio, fontSize));
  const box = boxAround(text, { ...position, fontSize, align: "center" }, frameRatio);
  const inside = (at: number, size: number) => clamp(at, size / 2, Math.max(size / 2, 1 - size / 2));
  return { ...box, x: inside(box.x, box.width), y: inside(box.y, box.height) };
}

/** Where the caption stands, or above the texts that it would lie on, as long as there is room. */
export function freePosition(
  caption: PlacedText,
  others: readonly PlacedText[],
  { ratio, texts }: CaptionFrame,
): TextElement["position"] {
  const box = captionBox(caption, ratio);
  const taken = [...texts, ...others.map((other) => captionBox(other, ratio))];
  let { y } = box;
  for (const other of taken.sort((a, b) => b.y - a.y)) {
    const apart = (box.height + other.height) / 2;
    const isBeside = Math.abs(other.x - box.x) >= (box.width + other.width) / 2;
    if (!isBeside && Math.abs(other.y - y) < apart) y = other.y - apart;
  }
  return y === box.y || y < box.height / 2 ? caption.position : { ...caption.position, y };
}
