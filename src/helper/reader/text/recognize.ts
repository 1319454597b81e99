import { SURE_WORDS } from "../vocabulary.ts";
import type { Ink } from "./ink.ts";
import { ALPHABET, chancesAlong, lineOf } from "./network.ts";

/** Reads one line of text, with "×" for a button's picture and "?" for what is none; `confidence` is from 0 to 1. */
export type Recognize = (line: Ink) => { text: string; confidence: number };

/** A line that was not read for certain is read again, wider and narrower. */
const STRETCHES = [1, 1.15, 0.9];
const BEYOND_DOUBT = 0.97;
const PLAIN = 0.8;
/** Characters that change nothing in a text's meaning. */
const IDLE = "_ |·':";
const TWINS = ["Iil", "Xx×", "0Oo", "Ttf"];
/** All letters, and the digits and signs that look like one. */
const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz015$";

export const recognize: Recognize = (ink) => {
  const looks: Float32Array[][] = [];
  let best = { text: "", confidence: 0 };
  for (const stretch of STRETCHES) {
    looks.push(chancesAlong(lineOf(ink, stretch)));
    const seen = looks.map(likeliest);
    best = surest(seen, looks);
    // A word with one wrong letter is put right only where it is hard to read: a plain "PINS" is no "PIPS".
    if (best.confidence < PLAIN) best = surest(seen.map(spelt), looks);
    if (best.confidence > BEYOND_DOUBT || !/[\da-z]/i.test(best.text)) break;
  }
  return best;
};

const surest = (texts: string[], looks: Float32Array[][]) =>
  [...new Set(texts)]
    .map((text) => ({
      text,
      confidence: looks.reduce((sum, steps) => sum + chanceOf(text, steps), 0) / looks.length,
    }))
    .sort((a, b) => b.confidence - a.confidence)[0]!;

/** A character lasts for one step or several. Where it stands twice, there is a step without any character between. */
function likeliest(steps: Float32Array[]): string {
  const places = steps.map((chances) => chances.indexOf(Math.max(...chances)));
  const characters = places.filter((place, at) => place > 0 && place !== places[at - 1]);
  return characters
    .map((place) => ALPHABET[place])
    .join("")
    .replace(/ +/g, " ")
    .trim();
}

/** "pfs" is "pts", and "5 pf" is "5 pt". */
const spelt = (text: string): string =>
  text.replace(/(?<=\d ?)pf\b/g, "pt").replace(/[a-z][a-z0]{2,}/gi, (read) => {
    const missesIn = (word: string) =>
      word.length === read.length
        ? [...word].filter((letter, at) => letter !== read[at]!.toLowerCase()).length
        : Infinity;
    const word = SURE_WORDS.find((each) => missesIn(each) === 1);
    if (!word || SURE_WORDS.some((each) => missesIn(each) === 0)) return read;
    const shown = /^[A-Z]{2}/.test(read) ? word.toUpperCase() : word;
    return /^[A-Z]/.test(read) ? shown[0]!.toUpperCase() + shown.slice(1) : shown;
  });

/** How likely the line says this text, or one of the same meaning: the sum over all ways to spread it over the steps. */
function chanceOf(text: string, steps: Float32Array[]): number {
  const told = text.replace(/[a-z]+/gi, (word) =>
    SURE_WORDS.includes(word.toLowerCase()) ? "*".repeat(word.length) : word,
  );
  const wanted = [...text].flatMap((character, at) =>
    IDLE.includes(character) ? [] : told[at] === "*" ? LETTERS : twinsAt(text, at),
  );
  const stages = [IDLE, ...wanted.flatMap((twins) => [twins, IDLE])];
  const places = stages.map((twins) => [...twins].map((character) => ALPHABET.indexOf(character)));
  let reached: number[] = stages.map((_, stage) => (stage === 0 ? 1 : 0));
  for (const chances of steps)
    reached = reached.map((staying, stage, before) => {
      const isTwice = stages[stage] === stages[stage - 2] && stages[stage] !== LETTERS;
      const skipping = isTwice ? 0 : (before[stage - 2] ?? 0);
      const here = places[stage]!.reduce((sum, place) => sum + chances[place]!, 0);
      return (staying + (before[stage - 1] ?? 0) + skipping) * here;
    });
  return Math.min(1, reached.at(-1)! + (reached.at(-2) ?? 0));
}

function twinsAt(text: string, at: number): string {
  const character = text[at]!;
  // "2 - +40" and "2 · +40" mean the same: a "-" before a sign only parts two numbers.
  if (character === "-" && /^- [+-]/.test(text.slice(at))) return "-·";
  // "1,000" and "1.000" are a thousand times apart; anywhere else the digits tell what the sign means.
  const tells =
    /(?<![\d.,])[1-9]\d{0,2}$/.test(text.slice(0, at)) && /^\d{3}(?![.,]?\d)/.test(text.slice(at + 1));
  if (".,".includes(character)) return tells ? character : ".,";
  // "Stop1", "Stopl" and "Stop|" look the same.
  if ("1Iil|".includes(character) && /[a-z]$/.test(text.slice(0, at))) return "1Iil|";
  if ("1Iil".includes(character) && /[a-z] $/i.test(text.slice(0, at))) return "1Iil";
  if ("s$".includes(character) && /[a-z]{2}$/.test(text.slice(0, at)) && !/^[-+\d]/.test(text.slice(at + 1)))
    return "sS$";
  const cases = [...new Set(character.toUpperCase() + character.toLowerCase())].join("");
  return TWINS.find((twins) => twins.includes(character)) ?? cases;
}
