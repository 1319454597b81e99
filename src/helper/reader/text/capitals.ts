import { type Box, heightOf, median, widthOf } from "../surface.ts";
import { findGlyphs, type Glyph } from "./glyphs.ts";
import { enlarge, type Ink } from "./ink.ts";

const SHAPES_HEIGHT = 48;
const LINE_HEIGHT = 36;
const THRESHOLDS = [80, 115, 50, 150];
/** In heights of a capital. */
const BLANK = 0.41;
const NARROW_BLANK = 0.25;
const VIEWS = [
  { rim: 0.3, stretch: 1.1 },
  { rim: 0.5, stretch: 1.3 },
  { rim: 0.2, stretch: 0.95 },
  { rim: 0.35, stretch: 1.5 },
  { rim: 0.6, stretch: 1 },
];

/** The shapes of a word in capitals and digits. */
interface Name {
  /** Each with the gap before it. */
  glyphs: (Glyph & { gap: number })[];
  top: number;
  size: number;
  /** It ends in a "!", which is not among its glyphs: the recogniser would make a "T" of "1!". */
  hasBang: boolean;
}

/**
 * What each view makes of the capitals that begin the ink. A name has no grammar that would show a misreading, so a
 * reading counts only when it has a character for each shape.
 */
export function spell(small: Ink, recognize: (line: Ink) => { text: string }): string[] {
  const whole = { left: 0, top: 0, right: small.width, bottom: small.height };
  const ink = enlarge(small, whole, SHAPES_HEIGHT / small.height);
  const all = THRESHOLDS.flatMap((threshold) => nameIn(ink, findGlyphs(ink, threshold).glyphs) ?? []);
  if (all.length < 2) return [];
  // Thin letters fall apart and bold ones touch, but what clearly stands apart at one threshold is a letter.
  const ended = all.some(({ hasBang }) => hasBang) ? all.filter(({ hasBang }) => hasBang) : all;
  const least = Math.max(...ended.map(({ glyphs }) => glyphs.filter(({ gap }) => gap > 0.09).length));
  const names = ended.filter(({ glyphs }) => glyphs.length > least);
  const { glyphs, top, size } = names[0]!;
  const [left, right] = [glyphs[0]!.left - 2, glyphs.at(-1)!.right + 2];
  const values = ink.values.map((value, at) =>
    at % ink.width >= left && at % ink.width < right ? value : 0,
  );
  const spellings: string[] = [];
  for (const { rim, stretch } of VIEWS) {
    const view = {
      left: left - size / 2,
      right: right + size / 2,
      top: top - rim * size,
      bottom: top + size + rim * size,
    };
    const zoom = LINE_HEIGHT / heightOf(view);
    const { text } = recognize(enlarge({ ...ink, values }, view, zoom * stretch, zoom));
    // A price may change with every scan, and is not worth a second look.
    if (/\d[.,]\d\d|\d{5}/.test(text)) return [];
    spellings.push(...names.flatMap((name) => fitted(text, name) ?? []).slice(0, 1));
  }
  return spellings;
}

/** The glyphs up to the first blank or comma, without an exchange before a colon; nothing with a small letter. */
function nameIn(ink: Ink, shapes: Glyph[]): Name | undefined {
  const first = shapes.slice(0, 3).filter((glyph) => heightOf(glyph) > heightOf(shapes[0]!) * 0.7);
  if (first.length === 0) return undefined;
  // A "Q" or a "J" may reach below the others.
  const baseline = Math.min(...first.map(({ bottom }) => bottom));
  const top = first[0]!.top;
  const size = baseline - top;
  const isFull = (glyph: Glyph) => glyph.top < top + size * 0.14 && glyph.bottom > baseline - size * 0.14;
  const hangs = (glyph: Glyph) => glyph.bottom > baseline + size * 0.1;
  const isParted = (glyph: Glyph) =>
    widthOf(glyph) < size * 0.36 && heightOf(glyph) > size * 0.5 && !hangs(glyph) && hasBreak(ink, glyph);
  const comma = shapes.findIndex(({ kind }) => kind === ",");
  const all = comma < 0 ? shapes : shapes.slice(0, comma);
  const isSmall = (glyph: Glyph) => heightOf(glyph) < size * 0.4;
  const low = all.slice(0, -2).findIndex((glyph) => !isFull(glyph) && !isSmall(glyph));
  const colon = low > 1 && isParted(all[low]!) ? low : -1;

  const glyphs: Name["glyphs"] = [];
  for (const glyph of all.slice(colon + 1)) {
    const gap = (glyph.left - (glyphs.at(-1)?.right ?? glyph.left)) / size;
    if (glyphs.length > 1 && isFull(glyph) && isParted(glyph)) return { glyphs, top, size, hasBang: true };
    // The tail of a "Q" may not hang together with it.
    if (isSmall(glyph) && gap < -0.3) {
      glyphs.at(-1)!.bottom = glyph.bottom;
      continue;
    }
    const isBracket = hangs(glyph) && widthOf(glyph) < size * 0.45;
    if (gap > (isSmall(glyph) || isBracket ? NARROW_BLANK : BLANK) && !(glyph.kind === "." && gap < BLANK))
      break;
    if (!isFull(glyph) && !isSmall(glyph)) return undefined;
    glyphs.push({ ...glyph, gap });
  }
  glyphs.length = glyphs.findLastIndex(isFull) + 1;
  return glyphs.length > 1 ? { glyphs, top, size, hasBang: false } : undefined;
}

/** Like a "!" or a colon. */
function hasBreak({ width, values }: Ink, box: Box): boolean {
  const rows = Array.from({ length: heightOf(box) }, (_, row) =>
    Math.max(...values.subarray((box.top + row) * width + box.left, (box.top + row) * width + box.right)),
  );
  const part = (from: number, to: number) => rows.slice(rows.length * from, rows.length * to);
  return Math.min(...part(0.5, 0.87)) < Math.min(Math.max(...part(0, 0.5)), Math.max(...part(0.8, 1))) * 0.7;
}

function fitted(read: string, name: Name): string | undefined {
  const { glyphs, size, hasBang } = name;
  const text = read
    .trim()
    .replace(/[l|!\][i]/g, "I")
    .replace(/[^\w/,]|,$/g, "")
    // A letter that looks the same in both cases is often read in both.
    .replace(/([COSUVWXZ])\1/gi, (pair, letter) => (pair[0] === pair[1] ? pair : letter))
    .replace(/[ckmopsuvwxyz]/g, (letter) => letter.toUpperCase());
  const pattern = glyphs.map((glyph) => `(${patternOf(glyph, size)})`).join("");
  const parts = new RegExp(`^${pattern}$`).exec(text)?.slice(1);
  if (!parts) return undefined;
  const spelt = parts.map((part, at) => corrected(part, glyphs[at]!, name)).join("");
  if (hasBang) return `${spelt.replace(/[IT]$/, "1")}!`;
  // The blank before a time frame may be as narrow as a gap between the letters of another face.
  const usual = median(glyphs.slice(1, -1).map(({ gap }) => gap));
  const isApart = glyphs.at(-1)!.gap > Math.max(NARROW_BLANK, usual * 1.6);
  return isApart ? spelt.replace(/\d$/, "") : spelt;
}

const isStem = (glyph: Glyph, size: number): boolean => widthOf(glyph) < size * 0.32 && glyph.asymmetry < 0.4;

/** What a glyph may have been read as. */
function patternOf(glyph: Glyph, size: number): string {
  const width = widthOf(glyph) / size;
  if (heightOf(glyph) < size * 0.4) return glyph.kind === "." ? ",?" : "";
  if (isStem(glyph, size)) return "[I1T]{0,2}";
  if (width < 0.3) return "[I1TJ/]";
  const [fewest, most] = [Math.round(width / 1.05), Math.floor(width / 0.5)];
  const several = width > 1.08 ? `|[A-Z\\d/]{${Math.max(2, fewest)},${most}}` : "";
  return (width < 1.15 ? "[A-Z\\d/]" : width < 1.5 ? "[MW]" : "(?!)") + several;
}

/** Twins are told apart by their shapes. */
function corrected(read: string, glyph: Glyph, { top, size, glyphs }: Name): string {
  const { kind, asymmetry } = glyph;
  if (heightOf(glyph) < size * 0.4) return read || (kind === "." ? "." : "-");
  if (isStem(glyph, size)) return "I";
  if (/^[I1T]$/.test(read) && asymmetry < 0.3) return "I";
  if (read === "S" && asymmetry > 0.45 && glyph === glyphs.at(-1)) return "5";
  if (/^[O0]$/.test(read) && glyph.bottom > top + size * 1.14) return "Q";
  return /^[689]$/.test(read) && kind === "oval" ? "0" : read;
}
