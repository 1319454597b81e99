import { CAPTION_MARGIN } from "#model/captions/look.ts";
import { lettersOf, wrapLines } from "#model/captions/wrapLines.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { LARGEST_LETTER, type SubtitleText } from "./subtitleDocument.ts";
import type { TextScene } from "./texts.ts";

/**
 * Breaks a caption that is wider than the frame into lines, where the editor's stage does: by the font's share of the
 * frame's height, and not by the whole pixels that it gets in this export.
 */
export async function wrapInside(
  runtime: RenderRuntime,
  { painter, canvas }: TextScene,
  text: SubtitleText,
  fontShare: number,
): Promise<SubtitleText> {
  const { cues } = text;
  const room = canvas.width / canvas.height / fontShare - 2 * CAPTION_MARGIN;
  const mayBeWider = (line: string) => line.length * LARGEST_LETTER > room;
  if (!cues.some((cue) => cue.text.split("\n").some(mayBeWider))) return text;
  const widths = await letterWidths(runtime, painter, text);
  const widthOf = (letter: string) => widths.get(letter) ?? AVERAGE_LETTER;
  return { ...text, cues: cues.map((cue) => ({ ...cue, text: wrapLines(cue.text, widthOf, room) })) };
}

/** Times the font's size, where no browser can measure the letters. */
const AVERAGE_LETTER = 0.6;

const MEASURED_PX = 100;
const USUAL_LETTERS = Array.from({ length: 95 }, (_, index) => String.fromCharCode(32 + index));

/** Times the font's size. A face is measured for the first export that needs it, and again only for rarer letters. */
async function letterWidths(
  runtime: RenderRuntime,
  painter: TextScene["painter"],
  text: SubtitleText,
): Promise<ReadonlyMap<string, number>> {
  const face = `${text.fontName}, ${text.bold}`;
  const known = runtime.letterWidths.get(face) ?? new Map<string, number>();
  const needed = new Set(text.cues.flatMap((cue) => lettersOf(cue.text)));
  if ([...needed].every((letter) => known.has(letter))) return known;
  try {
    const letters = [...new Set([...USUAL_LETTERS, ...needed])];
    const widths = await painter.widthsOf(letters, { ...text, fontSize: MEASURED_PX });
    for (const [index, letter] of letters.entries()) known.set(letter, widths[index]! / MEASURED_PX);
    runtime.letterWidths.set(face, known);
  } catch (error) {
    console.warn("[render] a text's letters could not be measured by a browser", error);
  }
  return known;
}
