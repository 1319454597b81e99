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
  const text = characters.map((place) => ALPHABET[place]).join("");
  return text.replace(/ +/g, " ").trim();
}

/** "pfs" is "pts", and "5 pf" is "5 pt". */
const spelt = (text: string): string =>
  text.replace(/(?<=\d ?)pf\b/g, "pt").replace(/[a-z][a-z0]{2,}/gi, (read) => {
    const words = SURE_WORDS.filter(({ length }) => length === read.length);
    const missesIn = (word: string) =>
      [...word].filter((each, at) => each !== read[at]!.toLowerCase()).length;
    const word = words.find((each) => missesIn(each) === 1);
    if (!word || words.includes(read.toLowerCase())) return read;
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
  const kinds = [...new Set(stages)];
  const kindOf = stages.map((twins) => kinds.indexOf(twins));
  const places = kinds.map((twins) => [...twins].map((character) => ALPHABET.indexOf(character)));
  const isTwice = stages.map((twins, stage) => twins === stages[stage - 2] && twins !== LETTERS);
  const reached = new Float64Array(stages.length);
  const here = new Float64Array(kinds.length);
  reached[0] = 1;
  for (const chances of steps) {
    for (let kind = 0; kind < kinds.length; kind++) {
      here[kind] = 0;
      for (const place of places[kind]!) here[kind]! += chances[place]!;
    }
    let [before, twoBefore] = [0, 0];
    for (let stage = 0; stage < stages.length; stage++) {
      const staying = reached[stage]!;
      reached[stage] = (staying + before + (isTwice[stage] ? 0 : twoBefore)) * here[kindOf[stage]!]!;
      twoBefore = before;
      before = staying;
    }
  }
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
