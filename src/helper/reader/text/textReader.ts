import { createHash } from "node:crypto";
import { type Box, heightOf, type Surface, widthOf } from "../surface.ts";
import { spell } from "./capitals.ts";
import { fitText } from "./fitText.ts";
import { findGlyphs, isPairOfArrows, isSign, type Shapes } from "./glyphs.ts";
import { enlarge, type Ink, inkOf } from "./ink.ts";
import type { Phrase } from "./phrases.ts";

/** Reads one line of text; `confidence` is from 0 to 1. */
export type Recognize = (line: Ink) => { text: string; confidence: number };

export interface Text {
  text: string;
  confidence: number;
  /** False when it is only the best of readings that did not agree, or do not fit the shapes. */
  isSure: boolean;
  /** The middle of its digits, from the picture's top. */
  middle: number;
}

const SHAPES_HEIGHT = 40;
const THRESHOLDS = [80, 50, 115, 150];
/** Ways to show a line to the recogniser, whose mistakes differ from one to the next. */
const VIEWS = [
  { above: 0.25, below: 0.35, stretch: 1 },
  { above: 0.15, below: 0.3, stretch: 1.2 },
  { above: 0.4, below: 0.45, stretch: 1.1 },
  { above: 0.25, below: 0.3, stretch: 1.45 },
  { above: 0.3, below: 0.4, stretch: 0.9 },
  { above: 0.1, below: 0.2, stretch: 1.7 },
];
/** What the recogniser works at. */
const LINE_HEIGHT = 36;
const MIN_CONFIDENCE = 0.1;
/** Without a taller letter beside them, digits are taken for these: "a" for 4, "nm" for 11. */
const LOW_LETTERS = /^[acemnorsuvwz]+$/;
/** Letters that are read for digits. */
const TWINS: Record<string, string> = { O: "0", I: "1", L: "1", S: "5", T: "7", B: "8" };
const REMEMBERED = 2_000;

/** Reads phrases. A chart changes little from scan to scan, so it remembers what each look of a phrase said. */
export class TextReader {
  private readonly known = new Map<string, Text | undefined>();
  private readonly spelt = new Map<string, string[]>();

  constructor(private readonly recognize: Recognize) {}

  /** Sure once `votes` views have given one text; nothing for what is no text. One that makes no sense gets more. */
  read(surface: Surface, phrase: Phrase, votes: number, makesSense = (_: string) => true): Text | undefined {
    const ink = inkOf(surface, phrase);
    const text = remembered(this.known, `${votes} ${keyOf(ink)}`, () =>
      this.decipher(ink, votes, makesSense),
    );
    return text && { ...text, middle: phrase.top - 1 + text.middle };
  }

  /** The ways in which the capitals that begin a phrase are read; none when it begins otherwise. */
  spell(surface: Surface, phrase: Phrase): string[] {
    const ink = inkOf(surface, phrase);
    return remembered(this.spelt, keyOf(ink), () => spell(ink, this.recognize));
  }

  private decipher(whole: Ink, votes: number, makesSense: (text: string) => boolean): Text | undefined {
    const scale = SHAPES_HEIGHT / whole.height;
    const all = (ink: Ink) => ({ left: 0, top: 0, right: ink.width, bottom: ink.height });
    const large = enlarge(whole, all(whole), scale);
    const first = findGlyphs(large, THRESHOLDS[0]!);
    const cross = first.glyphs.at(-1)?.kind === "cross" && isApart(first) ? first.glyphs.pop() : undefined;
    if (!looksLikeText(first)) return undefined;
    const marks = [...first.glyphs.filter(({ kind }) => kind === "dot"), ...(cross ? [cross] : [])];
    const ink = without(whole, marks, scale);
    const shown = marks.length > 0 ? enlarge(ink, all(ink), scale) : large;
    const shapes = [first, ...THRESHOLDS.slice(1).map((threshold) => findGlyphs(shown, threshold))];
    const [top, baseline] = [first.top / scale, first.baseline / scale];
    const size = baseline - top;
    const middle = (top + baseline) / 2;

    const readings: Text[] = [];
    for (const { above, below, stretch } of VIEWS) {
      const view = {
        left: -size / 4,
        right: first.glyphs.at(-1)!.right / scale + 1 + size / 4,
        top: top - above * size,
        bottom: baseline + below * size,
      };
      const zoom = LINE_HEIGHT / heightOf(view);
      const read = this.recognize(enlarge(ink, view, zoom * stretch, zoom));
      const raw = read.text.trim();
      if (isPairOfArrows(large, first) && readings.length === 0 && !/^[+−—-]?(\d|[02-9]+)$/.test(raw))
        return undefined;
      const fitted = fitText(raw, shapes);
      const isWords = /^[a-z&/: ]{2,}$/i.test(raw) && !fitted;
      const text = fitted ?? raw;
      const isSure =
        (fitted !== undefined || isWords) && read.confidence >= MIN_CONFIDENCE && !LOW_LETTERS.test(text);
      readings.push({ text, confidence: read.confidence, isSure, middle });
      const agreeing = readings.filter((other) => other.isSure && looksOf(other.text) === looksOf(text));
      const sensible = surest(agreeing.filter((other) => makesSense(other.text)));
      const isUnopposed = agreeing.every(
        ({ text }) => !makesSense(text) || text.toUpperCase() === sensible?.text.toUpperCase(),
      );
      if (sensible && isUnopposed && agreeing.length >= votes) return sensible;
      const isPlain = read.confidence > 0.85 || !/\d/.test(text);
      if (!sensible && agreeing.length >= votes + (isPlain ? 0 : 2)) return surest(agreeing);
      const isHopeless = agreeing.length < 2 && !readings.some((other) => /\d/.test(other.text));
      if (isHopeless && readings.length >= (first.glyphs.length > 3 ? Math.max(2, votes) : 4)) break;
    }
    const sure = readings.filter(({ isSure }) => isSure);
    const agreed = sure.filter(({ text }) => sure.filter((other) => other.text === text).length >= votes);
    return surest(agreed) ?? { ...surest(readings)!, isSure: false };
  }
}

const keyOf = ({ width, values }: Ink): string =>
  `${width} ${createHash("sha1").update(values).digest("base64")}`;

function remembered<T>(memory: Map<string, T>, key: string, find: () => T): T {
  const value = memory.has(key) ? (memory.get(key) as T) : find();
  memory.delete(key);
  memory.set(key, value);
  if (memory.size > REMEMBERED) memory.delete(memory.keys().next().value!);
  return value;
}

const surest = (readings: Text[]): Text | undefined =>
  readings.toSorted((a, b) => b.confidence - a.confidence)[0];

const looksOf = (text: string): string =>
  text
    .toUpperCase()
    .replace(/(?<=[+-])[58]/, "$")
    .replace(/[A-Z]/g, (letter) => TWINS[letter] ?? letter);

function isApart({ glyphs, top, baseline }: Shapes): boolean {
  const [before, last] = glyphs.slice(-2);
  return !last || last.left - before!.right > (baseline - top) * 0.35;
}

/** Letters stand on one line; candles do not. */
function looksLikeText({ glyphs, top, baseline }: Shapes): boolean {
  const size = baseline - top;
  const letters = glyphs.filter(
    (glyph) => !isSign(glyph) && glyph.kind !== "plus" && heightOf(glyph) > size * 0.5,
  );
  const standing = letters.filter(
    ({ bottom, kind }) => kind === "tall" || Math.abs(bottom - baseline) <= size * 0.14,
  );
  const bars = letters.filter((glyph) => widthOf(glyph) < size * 0.3);
  return (
    letters.length > 0 &&
    standing.length >= letters.length * 0.5 &&
    (letters.length < 4 || bars.length < letters.length * 0.8)
  );
}

/** Without the columns of these marks, which were found at another scale. */
function without(ink: Ink, marks: Box[], scale: number): Ink {
  const isMarked = (x: number) =>
    marks.some(({ left, right }) => x > left / scale - 2 && x < right / scale + 1);
  return { ...ink, values: ink.values.map((value, at) => (isMarked(at % ink.width) ? 0 : value)) };
}
