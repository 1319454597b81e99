import { heightOf, widthOf } from "../surface.ts";
import { align } from "./align.ts";
import { type Glyph, isSign, type Shapes } from "./glyphs.ts";

/** In heights of a digit. */
const NARROWEST_DIGIT = 0.33;
const SIGNS = /[.,-]/g;
/** Where a sign means something: between digits, or before a number. */
const STRAY_SIGNS = /(?<!\d)[.,]|\.(?! ?\d)|,(?! ?[\d+-])|-(?! ?(US)?[\d$€£¥])/g;
/** Between two parts of a label, where it is no sign. */
const DASH = / - ?(?=[+(-]|[a-z]{1,2}[^$])/gi;
/** A group of digits that is too short, or a plus that has fallen apart. */
const MISFIT = /\d[.,]\d{1,2}[.,]\d|\+ ?-|-\+/;

/**
 * Holds a recognised text against the shapes of its ink, as they fall at several thresholds. Answers it with the
 * signs and blanks that the shapes show, or nothing when it has other characters than there are shapes for.
 */
export function fitText(read: string, segmentations: Shapes[]): string | undefined {
  const text = read
    .replace(/[−–—~=«]/g, "-")
    .replace(/^['‘“"_]|['’”"_]$/g, "")
    .replace(/(?<=[+-] ?)(?:[%S]\$|\$S|S(?=\d))/, "$")
    .replace(/§|\$[%S$]|[%S]\$(?= |$)|(?<=[.,]\d\d ?)S$/g, "$")
    .replace(/®/g, "@")
    .replace(/(?<=\d)['’"°]+(?=\d{3})/g, "")
    .replace(STRAY_SIGNS, "")
    .replace(/^[A-Z]+T$/, (word) => (hasBangBeyond(word, segmentations) ? `${word.slice(0, -1)}1!` : word))
    .trim();
  const fitting = segmentations
    .flatMap((shapes) => fitTo(text, shapes)?.replace(DASH, " | ") ?? [])
    .filter((fitted) => fitted.search(STRAY_SIGNS) < 0 && !MISFIT.test(fitted));
  // A faint point, a comma's tail or a dollar's stem shows at one threshold only and must not be lost to another.
  const weight = (fitted: string) => signsOf(fitted).size * 10 + fitted.split(/,|\$(?=[\d.,]+$)/).length;
  const [best] = fitting.sort((a, b) => weight(b) - weight(a));
  return best !== undefined && keepsSigns(text, best) ? best : undefined;
}

/** A narrow "1!" is read as one "T". */
const hasBangBeyond = (word: string, segmentations: Shapes[]): boolean =>
  segmentations.every(({ glyphs }) => glyphs[word.length]?.kind === "bang");

/** Each sign by the number of characters before it. */
function signsOf(text: string): Map<number, string> {
  const solid = text.replace(/\s/g, "");
  return new Map([...solid.matchAll(SIGNS)].map((sign, before) => [sign.index - before, sign[0]]));
}

function keepsSigns(read: string, fitted: string): boolean {
  const shown = signsOf(fitted);
  // "1,000" and "1.000" are a thousand times apart; anywhere else the digits tell what the sign means.
  const mustAgree = /(?<![\d.,])[1-9]\d{0,2}[.,]\d{3}(?![\d.,])/.test(fitted);
  const signs = signsOf(read);
  if (mustAgree && [...shown].some(([place, sign]) => sign === "." && !signs.has(place))) return false;
  return [...signs].every(([place, sign]) => (mustAgree ? shown.get(place) === sign : shown.has(place)));
}

function fitTo(text: string, shapes: Shapes): string | undefined {
  const { glyphs, top, baseline } = shapes;
  const size = baseline - top;
  const parts = align(text, shapes);
  if (!parts) return undefined;

  const words = text.replace(SIGNS, "").split(/\s+/);
  const blanksAfter = new Set(words.map((_, index) => words.slice(0, index + 1).join("").length));
  let count = 0;
  let fitted = "";
  for (const [index, glyph] of glyphs.entries()) {
    const read = isSign(glyph) ? glyph.kind : corrected(parts[index]!, glyph);
    // A 6 or a 9 that hardly leans to one side may be a zero with a slash; "6.01" for "0.01" would be a grave mistake.
    const mayBeLeadingZero = !/[\d,]$/.test(fitted) && glyphs[index + 1]?.kind === ".";
    if (/^[69]$/.test(read) && glyph.asymmetry < (mayBeLeadingZero ? 0.3 : 0.2)) return undefined;
    if (/^[02-9]$/.test(read) && widthOf(glyph) < size * NARROWEST_DIGIT) return undefined;
    if (read === "7" && !glyph.hasRoof) return undefined;
    const gap = index > 0 ? (glyph.left - glyphs[index - 1]!.right) / size : 0;
    const isInNumber = /[\d.,]$/.test(fitted) && /^[\d.,]/.test(read);
    const isAtPoint = /[.,]$/.test(fitted) || /^[.,]/.test(read);
    const isInWord = /[a-z]$/i.test(fitted) && /^[a-z]/i.test(read);
    const least =
      isAtPoint || fitted.endsWith("-")
        ? 0.9
        : blanksAfter.has(count)
          ? isInNumber
            ? 0.3
            : 0
          : isInWord
            ? 1
            : 0.7;
    if (gap > least) fitted += " ";
    for (const [at, character] of [...read].entries()) {
      if (at > 0 && blanksAfter.has(count) && /[a-z]/i.test(character)) fitted += " ";
      if (!".,-".includes(character)) count += 1;
      fitted += character;
    }
  }
  return fitted.trim();
}

/** A plus is taken for a 4, a dollar for a 5, and a zero with a dot or a slash for any round digit. */
function corrected(read: string, glyph: Glyph): string {
  const { kind } = glyph;
  if (kind === "bar") return "|";
  if (kind === "plus" && /^[^t+]$/.test(read)) return "+";
  if (kind === "bang" && /^[tlI|1]$/.test(read)) return "!";
  if (kind === "tee" && read === "I") return "T";
  if (read === "%" && widthOf(glyph) < heightOf(glyph) * 0.74) return "$";
  if (kind === "tall" && /^[S58]$/.test(read)) return "$";
  return kind === "oval" && /^[689@]$/.test(read) && widthOf(glyph) < heightOf(glyph) * 0.85 ? "0" : read;
}
