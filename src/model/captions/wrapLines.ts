import { CAPTION_MARGIN } from "./look.ts";

/** How a caption that is wider than the frame is broken into lines. */

const GRAPHEMES = new Intl.Segmenter(undefined, { granularity: "grapheme" });

const lettersOf = (text: string): string[] => Array.from(GRAPHEMES.segment(text), ({ segment }) => segment);

/** Marks for the reading direction take no room. */
const width = (text: string) => lettersOf(text).filter((letter) => !/[\u2068\u2069]/.test(letter)).length;

/** The width of an average letter, in font sizes. */
const AVERAGE_LETTER = 0.6;

/** How many letters fit beside each other; the font's size is a fraction of the frame's height. */
export const lettersInFrame = (frameRatio: number, fontSize: number): number =>
  (frameRatio / fontSize - 2 * CAPTION_MARGIN) / AVERAGE_LETTER;

/** Breaks behind words, and inside a word that fits no line. */
export function wrapLines(text: string, room: number): string {
  const wrap = (line: string): string => {
    if (width(line) <= room) return line;
    const lines = [""];
    for (const word of line.match(/\s*\S+/g) ?? []) {
      if (width(lines.at(-1) + word) <= room) {
        lines[lines.length - 1] += word;
        continue;
      }
      if (lines.at(-1)) lines.push("");
      for (const letter of lettersOf(word.trimStart())) {
        if (lines.at(-1) && width(lines.at(-1) + letter) > room) lines.push("");
        lines[lines.length - 1] += letter;
      }
    }
    // A line that is set apart for its reading direction stays so in all its parts.
    return lines.join(line.startsWith("\u2068") ? "\u2069\n\u2068" : "\n");
  };
  return text
    .split(/\r\n?|\n/)
    .map(wrap)
    .join("\n");
}
