import { widthOf } from "../surface.ts";
import { isSign, type Shapes } from "./glyphs.ts";

/** In heights of a digit: a glyph that is wider may be several that touch. */
const WIDEST_DIGIT = 0.92;
const USUAL_WIDTH = 0.72;
/** A gap that is wider lies between two words. */
const WIDEST_GAP = 0.6;
const MAX_TOUCHING = 12;

/** The characters of a text that each glyph stands for, by the likeliest way to share them out. */
export function align(text: string, shapes: Shapes): string[] | undefined {
  const { glyphs, top, baseline } = shapes;
  const size = baseline - top;
  const words = text.split(/\s+/);
  const solid = words.join("");
  const blanks = new Set(words.map((_, index) => words.slice(0, index).join("").length));

  // By the number of characters that the glyphs so far have taken.
  let ways = new Map([[0, { cost: 0, parts: [] as string[] }]]);
  for (const [index, glyph] of glyphs.entries()) {
    const pattern = new RegExp(`^(?:${patternOf(shapes, index)})$`);
    const isApart = index > 0 && glyph.left - glyphs[index - 1]!.right > size * WIDEST_GAP;
    const next: typeof ways = new Map();
    for (const [from, way] of ways)
      for (let to = from; to <= Math.min(solid.length, from + MAX_TOUCHING); to++) {
        const part = solid.slice(from, to);
        // Within a word, letters may touch or fall apart: only digits and signs need a shape each.
        const isInWord =
          /^[a-z]{2}$/i.test(part || solid.slice(from - 1, from + 1)) &&
          !isSign(glyph) &&
          glyph.kind !== "dot";
        if (!pattern.test(part) && !isInWord) continue;
        const misfit = isSign(glyph)
          ? Number(!part)
          : Math.abs(widthOf(glyph) / size - part.length * USUAL_WIDTH);
        const cost =
          way.cost + misfit + (pattern.test(part) ? 0 : 1) + (isApart && !blanks.has(from) ? 2 : 0);
        if (cost < (next.get(to)?.cost ?? Infinity)) next.set(to, { cost, parts: [...way.parts, part] });
      }
    ways = next;
  }
  return ways.get(solid.length)?.parts;
}

/** What a glyph may have been read as. */
function patternOf({ glyphs, top, baseline, isThinned }: Shapes, index: number): string {
  const widths = glyphs.map((each) => widthOf(each) / (baseline - top));
  const [glyph, width] = [glyphs[index]!, widths[index]!];
  if (isSign(glyph)) {
    // A sign that was not read has a sure place only where no glyphs touch before it, and it is no digit's tip.
    const isTip =
      isThinned &&
      [index, index + 1].some(
        (at) => glyphs[at] && glyphs[at - 1] && glyphs[at].left < glyphs[at - 1]!.right,
      );
    return isTip || widths.slice(0, index).some((each) => each >= WIDEST_DIGIT) ? "[.,-]" : "[.,-]?";
  }
  if (glyph.kind === "dot") return "";
  if (glyph.kind === "bar") return "[|1Il!/[\\]]?";
  if (width < WIDEST_DIGIT) return "[^.,-]";
  const more = `{${Math.max(1, Math.ceil(width / 1.45) - 1)},${Math.floor(width / 0.4) - 1}}`;
  return `${width < 1.05 ? "[^.,-]|" : width < 1.7 ? "[^\\d.,-]|" : ""}[^.,](?:[.,]?[^.,-])${more}`;
}
