import { COLOURED_EMOJI } from "./fonts.ts";
import { CAPTION_MARGIN } from "./look.ts";

/** How a caption that is wider than the frame is broken into lines. */

const GRAPHEMES = new Intl.Segmenter(undefined, { granularity: "grapheme" });

const lettersOf = (text: string): string[] => Array.from(GRAPHEMES.segment(text), ({ segment }) => segment);

/** How wide letters are in a broad face, in font sizes. Stage and export break by this, whatever face each has. */
const LETTER_WIDTHS: [letters: RegExp, width: number][] = [
  // Marks for the reading direction.
  [/^[\u2068\u2069]/, 0],
  [COLOURED_EMOJI, 1.25],
  // Chinese, Japanese and Korean.
  [/^[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\uff00-\uff60\u{20000}-\u{3ffff}]/u, 1],
  [/^[mwMW@%]/, 1.05],
  [/^[\p{Lu}&+<=>~#]/u, 0.82],
  [/^[\sijltfr.,:;'"!|()[\]/-]/, 0.45],
  [/^/, 0.68],
];

/** In font sizes. */
export const widthOf = (text: string): number =>
  lettersOf(text).reduce(
    (sum, letter) => sum + LETTER_WIDTHS.find(([letters]) => letters.test(letter))![1],
    0,
  );

/** How wide a line may be, in font sizes; the font's size is a fraction of the frame's height. */
export const roomInFrame = (frameRatio: number, fontSize: number): number =>
  frameRatio / fontSize - 2 * CAPTION_MARGIN;

/** Breaks behind words, and inside a word that fits no line. */
export function wrapLines(text: string, room: number): string {
  const wrap = (line: string): string => {
    if (widthOf(line) <= room) return line;
    const lines = [""];
    for (const word of line.match(/\s*\S+/g) ?? []) {
      if (widthOf(lines.at(-1) + word) <= room) {
        lines[lines.length - 1] += word;
        continue;
      }
      if (lines.at(-1)) lines.push("");
      for (const letter of lettersOf(word.trimStart())) {
        if (lines.at(-1) && widthOf(lines.at(-1) + letter) > room) lines.push("");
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
