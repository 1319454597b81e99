import {
  type Box,
  type Colour,
  contrast,
  grow,
  heightOf,
  meet,
  middleOf,
  type Surface,
  widthOf,
} from "../picture/surface.ts";
import { EDGE_CONTRAST, findPieces, MAX_HEIGHT } from "./pieces.ts";

export const MIN_LETTER_HEIGHT = 7;
/** In heights of the text: the blank of a face with fixed widths is the widest. */
export const MAX_GAP = 1.4;
const WALL_CONTRAST = 26;
/** Even a strong grid stays below this, and a crosshair does not. */
const GRID_CONTRAST = 60;
/** The edges of large letters are soft, and those of pale ones faint. */
const FAINTEST_EDGE = 14;
/** In heights of the text. */
const [MAX_PART, MAX_LETTER_GAP, SIGN_REACH] = [8, 0.35, 5];

/** A screen full of text has fewer pieces: with more it shows a photo or a film. */
const MAX_PIECES = 15_000;

/** What may be a line of text on one ground. */
export interface Phrase extends Box {
  ground: Colour;
}

/** Whether two texts stand on one ground. Each tag has its own. */
export const shareGround = (a: Pick<Phrase, "ground">, b: Pick<Phrase, "ground">): boolean =>
  contrast(a.ground, b.ground) < 24;

/** Left to right. Candles and icons are among them: only reading tells. */
export function findPhrases(surface: Surface, least?: number): Phrase[] {
  const pieces = findPieces(surface, least).sort((a, b) => a.left - b.left);
  if (pieces.length > MAX_PIECES) return [];
  // Each with the signs that may stand before it.
  const phrases = new Map<Phrase, Box[]>();
  let open: Phrase[] = [];
  let signs: Box[] = [];
  for (const letter of pieces) {
    if (heightOf(letter) < MIN_LETTER_HEIGHT && widthOf(letter) >= 3) signs.push(letter);
    if (heightOf(letter) < MIN_LETTER_HEIGHT || isDivider(letter)) continue;
    open = open.filter((phrase) => letter.left - phrase.right <= heightOf(phrase) * MAX_GAP * 1.5);
    // The inside of a large "0" is a piece of its own, and must not draw the next letter to itself.
    const [phrase] = open
      .filter((each) => continues(surface, each, letter))
      .sort((a, b) => widthOf(b) - widthOf(a));
    if (phrase) grow(phrase, letter);
    else {
      const { left, top, right, bottom } = letter;
      open.push({ left, top, right, bottom, ground: surface.around(letter) });
      signs = signs.filter((sign) => sign.left > left - MAX_HEIGHT * SIGN_REACH);
      phrases.set(open.at(-1)!, signs);
    }
  }
  for (const [phrase, before] of phrases) takeSign(surface, phrase, before);
  return [...phrases.keys()];
}

/** Faint letters fall apart, so that only a part of a text is found, or several. This finds each text once, and whole. */
export function findFaintTexts(surface: Surface): Phrase[] {
  const texts: Phrase[] = [];
  for (const part of findPhrases(surface, FAINTEST_EDGE).sort((a, b) => widthOf(b) - widthOf(a))) {
    if (texts.some((text) => meet(text, part) && shareGround(text, part))) continue;
    const { top, bottom, ground } = part;
    // Up to a border, which runs on above and below the text.
    const endFrom = (x: number, step: number) => {
      const isBorder = () => surface.covered(x, top - 2, bottom + 2, ground, FAINTEST_EDGE) === 1;
      for (let far = 0; far < (bottom - top) * MAX_PART && !isBorder(); far++) x += step;
      return x;
    };
    const strip = { ...part, left: endFrom(part.left, -1) + 1, right: endFrom(part.right, 1) };
    const words = wordsOf(surface, strip, MAX_LETTER_GAP, FAINTEST_EDGE);
    // The mark of an axis may be joined to its label.
    const isText = (word: Phrase) => meet(word, part) && heightOf(word) >= MIN_LETTER_HEIGHT;
    texts.push(words.find(isText) ?? part);
  }
  return texts.sort((a, b) => a.left - b.left);
}

/** Whether something touches the text from the side, above `baseline`, and may hide a digit or the sign. */
export const isTouched = (
  surface: Surface,
  { left, right, top, bottom, ground }: Phrase,
  baseline = bottom - 1,
): boolean =>
  [-1, 1].some((direction) => {
    const from = direction < 0 ? left - 2 : right;
    const covered = (x: number, least: number) => surface.covered(x, top, baseline, ground, least);
    const touching = Array.from({ length: (bottom - top) * 0.22 }, (_, step) => from + step * direction).find(
      (x) => covered(x, EDGE_CONTRAST * 1.5) > 0,
    );
    return touching !== undefined && covered(touching, WALL_CONTRAST) < 0.8;
  });

/** Left to right, each with its own rows. `minBlank` is the least blank between two, in heights of the text. */
export function wordsOf(surface: Surface, phrase: Phrase, minBlank: number, least = GRID_CONTRAST): Phrase[] {
  const { left, right, top, bottom, ground } = phrase;
  const words: Phrase[] = [];
  for (let x = left; x < right; x++)
    for (let y = top; y < bottom; y++) {
      if (contrast(surface.at(x, y), ground) <= least) continue;
      const word = words.at(-1);
      const pixel = { left: x, right: x + 2, top: y, bottom: y + 2 };
      if (word && x + 1 - word.right < heightOf(phrase) * minBlank) grow(word, pixel);
      else words.push({ ...pixel, ground });
    }
  return words;
}

/** How much of a row of pixels along a phrase is not its ground. */
export function shareOfRow(surface: Surface, phrase: Phrase, y: number, least: number): number {
  const row = surface.row(y, phrase.left, phrase.right);
  return row.filter((colour) => contrast(colour, phrase.ground) > least).length / row.length;
}

const isDivider = (piece: Box): boolean => heightOf(piece) >= 14 && widthOf(piece) * 7 <= heightOf(piece);

function continues(surface: Surface, phrase: Phrase, letter: Box): boolean {
  const low = Math.min(heightOf(phrase), heightOf(letter));
  const high = Math.max(heightOf(phrase), heightOf(letter));
  const shared = Math.min(phrase.bottom, letter.bottom) - Math.max(phrase.top, letter.top);
  if (phrase.right - letter.left > low) return false;
  const offset = Math.min(Math.abs(letter.top - phrase.top), Math.abs(letter.bottom - phrase.bottom));
  if (shared < low * 0.65 || offset > low * 0.35 + 1) return false;
  if (Math.max(phrase.bottom, letter.bottom) - Math.min(phrase.top, letter.top) > MAX_HEIGHT) return false;
  if (high > low * 1.9 || letter.left - phrase.right > high * MAX_GAP) return false;
  return !hasWall(surface, phrase, phrase.right, letter.left - 1);
}

/** Whether a border, or another ground, lies between two columns. The stroke of a faint letter is not as high. */
function hasWall(surface: Surface, phrase: Phrase, from: number, to: number): boolean {
  for (let x = from; x < to; x++)
    if (surface.covered(x, phrase.top - 2, phrase.bottom + 1, phrase.ground, WALL_CONTRAST) > 0.65)
      return true;
  return false;
}

/** A minus is too flat to be a letter. One of many in a row is a dashed line, unless it clings to the text. */
function takeSign(surface: Surface, phrase: Phrase, signs: Box[]): void {
  const height = heightOf(phrase);
  const [top, bottom] = [Math.round(phrase.top + height * 0.25), phrase.bottom - height * 0.2];
  const level = signs.filter((sign) => {
    const row = Math.round(middleOf(sign));
    return row >= top && row <= bottom && sign.left > phrase.left - height * SIGN_REACH;
  });
  const before = (box: Box) =>
    level
      .filter(({ left, right }) => left < box.left && box.left - right <= height * 1.1)
      .sort((a, b) => b.right - a.right)
      .find((sign) => !hasWall(surface, phrase, sign.left - 1, box.left - 1));
  const sign = before(phrase);
  if (sign && (phrase.left - sign.right <= height * 0.25 || !before(sign))) phrase.left = sign.left;
}

/** Whole money with a point behind it: "$9" of "$9.36". */
export function lacksCents(surface: Surface, { right, top, bottom, ground }: Phrase, text: string): boolean {
  const size = bottom - top;
  const middle = Math.round(top + size * 0.6);
  const isPoint = (x: number) =>
    surface.covered(x, top, middle, ground, 60) === 0 && surface.covered(x, middle, bottom, ground, 60) > 0;
  return (
    /[$€£] ?[+-]?\d+$/.test(text) && Array.from({ length: size }, (_, step) => right + step - 1).some(isPoint)
  );
}
