import { createHash } from "node:crypto";
import { heightOf, type Surface, widthOf } from "../surface.ts";
import { fitText } from "./fitText.ts";
import { findGlyphs, isSign, type Shapes } from "./glyphs.ts";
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
const REMEMBERED = 2_000;

/** Reads phrases. A chart changes little from scan to scan, so it remembers what each look of a phrase said. */
export class TextReader {
  private readonly known = new Map<string, Text | undefined>();

  constructor(private readonly recognize: Recognize) {}

  /** Sure once `votes` views have given one text; nothing for what is no text. */
  read(surface: Surface, phrase: Phrase, votes: number): Text | undefined {
    const ink = inkOf(surface, phrase);
    const key = `${votes} ${ink.width} ${createHash("sha1").update(ink.values).digest("base64")}`;
    const text = this.known.has(key) ? this.known.get(key) : this.decipher(ink, votes);
    this.known.delete(key);
    this.known.set(key, text);
    if (this.known.size > REMEMBERED) this.known.delete(this.known.keys().next().value!);
    return text && { ...text, middle: phrase.top - 1 + text.middle };
  }

  private decipher(whole: Ink, votes: number): Text | undefined {
    const scale = SHAPES_HEIGHT / whole.height;
    const all = (ink: Ink) => ({ left: 0, top: 0, right: ink.width, bottom: ink.height });
    const large = enlarge(whole, all(whole), scale);
    const first = findGlyphs(large, THRESHOLDS[0]!);
    const cross = first.glyphs.at(-1)?.kind === "cross" && isApart(first) ? first.glyphs.pop() : undefined;
    if (!looksLikeText(first)) return undefined;
    const ink = cross ? cutAt(whole, Math.floor(cross.left / scale) - 1) : whole;
    const shown = cross ? enlarge(ink, all(ink), scale) : large;
    const shapes = [first, ...THRESHOLDS.slice(1).map((threshold) => findGlyphs(shown, threshold))];
    const [top, baseline] = [first.top / scale, first.baseline / scale];
    const size = baseline - top;
    const middle = (top + baseline) / 2;

    const readings: Text[] = [];
    for (const { above, below, stretch } of VIEWS) {
      const view = {
        left: -size / 4,
        right: ink.width + size / 4,
        top: top - above * size,
        bottom: baseline + below * size,
      };
      const zoom = LINE_HEIGHT / heightOf(view);
      const read = this.recognize(enlarge(ink, view, zoom * stretch, zoom));
      const raw = read.text.trim();
      const fitted = fitText(raw, shapes);
      const isWords = /^[a-z&/: ]{2,}$/i.test(raw) && !fitted;
      const text = fitted ?? raw;
      const isSure =
        (fitted !== undefined || isWords) && read.confidence >= MIN_CONFIDENCE && !LOW_LETTERS.test(text);
      readings.push({ text, confidence: read.confidence, isSure, middle });
      const agreeing = readings.filter(
        (other) => other.isSure && other.text.toUpperCase() === text.toUpperCase(),
      );
      if (agreeing.length >= votes) return agreeing.sort((a, b) => b.confidence - a.confidence)[0];
      const isHopeless = agreeing.length < 2 && !readings.some((other) => /\d/.test(other.text));
      if (isHopeless && readings.length >= (first.glyphs.length > 3 ? Math.max(2, votes) : 4)) break;
    }
    return { ...readings.sort((a, b) => b.confidence - a.confidence)[0]!, isSure: false };
  }
}

function isApart({ glyphs, top, baseline }: Shapes): boolean {
  const [before, last] = glyphs.slice(-2);
  return !last || last.left - before!.right > (baseline - top) * 0.35;
}

/** Letters stand on one line; candles do not. */
function looksLikeText({ glyphs, top, baseline }: Shapes): boolean {
  const size = baseline - top;
  const letters = glyphs.filter((glyph) => !isSign(glyph) && heightOf(glyph) > size * 0.5);
  const standing = letters.filter(({ bottom }) => Math.abs(bottom - baseline) <= size * 0.14);
  const bars = letters.filter((glyph) => widthOf(glyph) < size * 0.3);
  return (
    letters.length > 0 &&
    standing.length >= letters.length * 0.55 &&
    (letters.length < 4 || bars.length < letters.length * 0.8)
  );
}

function cutAt({ width, height, values }: Ink, right: number): Ink {
  return { width: right, height, values: values.filter((_, at) => at % width < right) };
}
