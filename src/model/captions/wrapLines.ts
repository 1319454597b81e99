/** How a caption that is wider than the frame is broken into lines. Stage and export bring the same letter widths. */

const GRAPHEMES = new Intl.Segmenter(undefined, { granularity: "grapheme" });

export const lettersOf = (text: string): string[] =>
  Array.from(GRAPHEMES.segment(text), ({ segment }) => segment);

/** Breaks behind words, and inside a word that fits no line. */
export function wrapLines(text: string, widthOf: (letter: string) => number, room: number): string {
  const width = (part: string) => lettersOf(part).reduce((sum, letter) => sum + widthOf(letter), 0);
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
