import { type Box, contrast, grow, heightOf, middleOf, type Surface, widthOf } from "../surface.ts";
import type { Phrase } from "./phrases.ts";

const INK_CONTRAST = 50;
/** In heights of the text: a few blanks of a face with fixed widths. */
const MAX_BLANK = 4.6;

/**
 * The whole of a text that has no box, from a part of it: up to a long blank, its own line or a candle. Nothing when
 * a stroke before it may be a minus as well as a piece of the line.
 */
export function wholeText(surface: Surface, seed: Phrase, lineY: number): Phrase | undefined {
  const size = heightOf(seed);
  const middle = (seed.left + seed.right) >> 1;
  const text = { ...seed, left: middle, right: middle };
  const [tail] = growThrough(surface, seed, text, 1, lineY);
  const strokes = growThrough(surface, seed, text, -1, lineY);
  // The tip of a "4", or the arm of a plus.
  if (tail && tail.left < text.right && widthOf(tail) < size * 0.6) text.right = tail.right;
  if (strokes[0] && strokes[0].right > text.left) text.left = strokes.shift()!.left;

  const [sign, second, third] = strokes;
  if (!sign || widthOf(sign) > size * 1.1 || text.left - sign.right > size * 1.2) return text;
  const signed = { ...text, left: sign.left };
  if (Math.abs(middleOf(sign) - 0.5 - lineY) > 1 + size * 0.2 || text.left - sign.right < size * 0.15)
    return signed;
  if (!second) return undefined;
  const [gap, usualGap] = [sign.left - second.right, third ? second.left - third.right : 0];
  if (gap > usualGap + 1) return signed;
  return third && gap < size * 0.7 && widthOf(sign) <= widthOf(second) + 1 ? text : undefined;
}

/** Grows `text` to one side, and answers the flat strokes that lie beyond its last letter, the nearest first. */
function growThrough(surface: Surface, seed: Phrase, text: Box, direction: number, lineY: number): Box[] {
  const size = heightOf(seed);
  let strokes: Box[] = [];
  let last = (seed.left + seed.right) >> 1;
  for (let x = last; x >= 0 && x < surface.width && Math.abs(x - last) < size * MAX_BLANK; x += direction) {
    const ink = inkInColumn(surface, seed, x, lineY);
    if (!ink) continue;
    if (seed.top - ink.top > size * 0.36 || ink.bottom - seed.bottom > size * 0.42) break;
    if (heightOf(ink) > 2 + size * 0.2 || Math.abs(middleOf(ink) - middleOf(seed)) > size * 0.22) {
      grow(text, ink);
      [last, strokes] = [x, []];
      continue;
    }
    const stroke = strokes.at(-1);
    if (stroke && ink.left < stroke.right && ink.right > stroke.left) grow(stroke, ink);
    else strokes.push(ink);
    if (strokes.length > 3 || widthOf(strokes.at(-1)!) > size * 1.4) break;
  }
  return strokes;
}

/** The ink in the text's rows with what hangs together with it, short of a line that runs above or below. */
function inkInColumn(surface: Surface, seed: Phrase, x: number, lineY: number): Box | undefined {
  const isInk = (y: number) => contrast(surface.at(x, y), seed.ground) > INK_CONTRAST;
  const goesOn = (y: number) =>
    isInk(y) && Math.abs(y - middleOf(seed)) < heightOf(seed) * 1.2 && Math.abs(y + 0.5 - lineY) > 1;
  let [top, last] = [seed.top, seed.bottom - 2];
  while (top <= last && !isInk(top)) top++;
  if (top > last) return undefined;
  while (!isInk(last)) last--;
  while (goesOn(top - 1)) top--;
  while (goesOn(last + 1)) last++;
  return { left: x, top, right: x + 2, bottom: last + 2 };
}
