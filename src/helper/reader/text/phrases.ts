import { type Box, type Colour, grow, heightOf, middleOf, type Surface, widthOf } from "../surface.ts";
import { EDGE_CONTRAST, findPieces } from "./pieces.ts";

const MIN_LETTER_HEIGHT = 7;
/** In heights of the text: the blank of a face with fixed widths is the widest. */
const MAX_GAP = 1.4;
const WALL_CONTRAST = 26;

/** What may be a line of text on one ground. */
export interface Phrase extends Box {
  ground: Colour;
}

/** Left to right. Candles and icons are among them: only reading tells. */
export function findPhrases(surface: Surface): Phrase[] {
  const pieces = findPieces(surface).sort((a, b) => a.left - b.left);
  const phrases: Phrase[] = [];
  let open: Phrase[] = [];
  for (const letter of pieces) {
    if (heightOf(letter) < MIN_LETTER_HEIGHT || isDivider(letter)) continue;
    open = open.filter((phrase) => letter.left - phrase.right <= heightOf(phrase) * MAX_GAP * 1.5);
    const phrase = open.findLast((candidate) => continues(surface, candidate, letter));
    if (phrase) grow(phrase, letter);
    else {
      const { left, top, right, bottom } = letter;
      phrases.push({ left, top, right, bottom, ground: surface.around(letter) });
      open.push(phrases.at(-1)!);
    }
  }
  const signs = pieces.filter((piece) => heightOf(piece) < MIN_LETTER_HEIGHT && widthOf(piece) >= 3);
  const signsByRow = new Map<number, Box[]>();
  for (const sign of signs) {
    const row = Math.round(middleOf(sign));
    signsByRow.get(row)?.push(sign) ?? signsByRow.set(row, [sign]);
  }
  for (const phrase of phrases) takeSign(surface, phrase, signsByRow);
  return phrases;
}

/** Something touches the text from the side, such as the crosshair: a digit or the sign may be lost under it. */
export function isObscured(surface: Surface, phrase: Phrase): boolean {
  const reach = Math.ceil(heightOf(phrase) * 0.3);
  return [
    [phrase.left - 2, -1],
    [phrase.right, 1],
  ].some(([from, direction]) => {
    for (let step = 0; step < reach; step++) {
      const x = from! + step * direction!;
      const covered = surface.covered(x, phrase.top, phrase.bottom - 1, phrase.ground, EDGE_CONTRAST * 1.5);
      if (covered > 0) return covered < 1;
    }
    return false;
  });
}

const isDivider = (piece: Box): boolean => heightOf(piece) >= 14 && widthOf(piece) * 7 <= heightOf(piece);

function continues(surface: Surface, phrase: Phrase, letter: Box): boolean {
  const [low, high] = [heightOf(phrase), heightOf(letter)].sort((a, b) => a - b) as [number, number];
  const shared = Math.min(phrase.bottom, letter.bottom) - Math.max(phrase.top, letter.top);
  const isComma = heightOf(letter) < heightOf(phrase) * 0.7 && letter.top > middleOf(phrase) && shared > 0;
  if (isComma) return letter.left - phrase.right < high * 0.6 && widthOf(letter) < high * 0.5 && letter.bottom < phrase.bottom + high * 0.4;
  if (shared < low * 0.65) return false;
  if (letter.right <= phrase.right && heightOf(letter) <= heightOf(phrase)) return true;
  if (high > low * 1.9 || letter.left - phrase.right > high * MAX_GAP) return false;
  return !hasWall(surface, phrase, phrase.right, letter.left - 1);
}

/** A border, or another ground. */
function hasWall(surface: Surface, phrase: Phrase, from: number, to: number): boolean {
  for (let x = from; x < to; x++)
    if (surface.covered(x, phrase.top - 2, phrase.bottom + 1, phrase.ground, WALL_CONTRAST) > 0.55) return true;
  return false;
}

/** A minus is too flat to be a letter. One of many in a row is a dashed line, unless it clings to the text. */
function takeSign(surface: Surface, phrase: Phrase, signsByRow: Map<number, Box[]>): void {
  const height = heightOf(phrase);
  const level: Box[] = [];
  for (let row = Math.round(phrase.top + height * 0.25); row <= phrase.bottom - height * 0.2; row++)
    level.push(...(signsByRow.get(row) ?? []).filter(({ left }) => left < phrase.left && left > phrase.left - height * 5));
  const before = (box: Box) =>
    level
      .filter(({ left, right }) => left < box.left && box.left - right <= height * 1.1)
      .sort((a, b) => b.right - a.right)
      .find((sign) => !hasWall(surface, phrase, sign.left - 1, box.left - 1));
  const sign = before(phrase);
  if (sign && (phrase.left - sign.right <= height * 0.25 || !before(sign))) phrase.left = sign.left;
}
