import { createHash } from "node:crypto";
import type { Surface } from "../picture/surface.ts";
import { SIDES } from "../vocabulary.ts";
import { middleOfText } from "./glyphs.ts";
import { type Ink, inkOf } from "./ink.ts";
import type { Phrase } from "./phrases.ts";
import type { Recognize } from "./recognize.ts";

export interface Text {
  text: string;
  confidence: number;
  /** False when it may as well say something else. */
  isSure: boolean;
  /** The middle of its digits, from the picture's top. */
  middle: number;
}

const MIN_CONFIDENCE = 0.75;
/** Buttons, borders, a side's arrow and pieces of a line at either end, and an apostrophe between thousands. */
const TRIMMINGS = new RegExp(
  `^[×|· ]+|^\\? (?=(?:${SIDES}) )|[-×|· ]*×\\W*$|[-|· ]+$|(?<=\\d)'(?=\\d)`,
  "gi",
);
/** A number that begins with its point has lost its front, and money that ends with it the rest. */
const DAMAGED = /\?|^[.,:]\d|[$€£]\d+[.,]$/;
/** "5,717", "5.717" or "5 717": one pixel in the sign decides whether the number is a thousand times larger. */
const HANGS_ON_ITS_SIGN = /(?<![\d.,])[1-9]\d?[., ]\d{3}(?![.,]?\d)/;
const REMEMBERED = 2_000;

/** Reads phrases. A chart changes little from scan to scan, so it remembers what each look of a phrase said. */
export class TextReader {
  private readonly known = new Map<string, Text | undefined>();

  constructor(private readonly recognize: Recognize) {}

  /** Answers nothing when the phrase is no text. */
  read(surface: Surface, phrase: Phrase): Text | undefined {
    const ink = inkOf(surface, phrase);
    const key = `${ink.width} ${createHash("sha1").update(ink.values).digest("base64")}`;
    const text = this.known.has(key) ? this.known.get(key) : this.decipher(ink);
    this.known.delete(key);
    this.known.set(key, text);
    if (this.known.size > REMEMBERED) this.known.delete(this.known.keys().next().value!);
    return text && { ...text, middle: phrase.top - 1 + text.middle };
  }

  private decipher(ink: Ink): Text | undefined {
    const { text, confidence } = this.recognize(ink);
    if (!/[^-?×|· ]/.test(text)) return undefined;
    const words = text
      .replace(TRIMMINGS, "")
      .replace(/(?<=[a-z])I/g, "l")
      .replace(/(?<=[a-z] )[Iil](?= |$)/gi, "1")
      .replace(/(?<=[a-z]{2})\$(?![-+\d])/g, "s");
    const isLikely = confidence >= (HANGS_ON_ITS_SIGN.test(words) ? 0.95 : MIN_CONFIDENCE);
    return { text: words, confidence, isSure: isLikely && !DAMAGED.test(words), middle: middleOfText(ink) };
  }
}
