import { type Box, contrast, meet, type Surface } from "../picture/surface.ts";

const SOFT_CONTRAST = 14;
/** Soft pixels in one row of a square as large as the text: letters have about four, a dotted line has more. */
const [LEAST_SOFT, MOST_SOFT] = [1, 4];
const MIN_SCORE = 3;
const MAX_SPOTS = 5;

/**
 * Where text may stand within a strip, the likeliest first. Candles are upright boxes of one colour and have no soft
 * pixels; curves have them, but do not keep to a text's rows.
 */
export function findTextSpots(surface: Surface, strip: Box, size: number): Box[] {
  const [squares, rows] = [Math.ceil((strip.right - strip.left) / size), strip.bottom - strip.top];
  // For each square, the soft pixels above each row.
  const sums = Array.from({ length: squares }, () => new Uint16Array(rows + 1));
  for (let row = 0; row < rows; row++)
    for (let square = 0; square < squares; square++) {
      const left = strip.left + square * size;
      const right = Math.min(left + size, strip.right);
      let count = 0;
      for (let x = left; x < right && count < MOST_SOFT; x++)
        if (isSoft(surface, x, strip.top + row)) count++;
      sums[square]![row + 1] = sums[square]![row]! + count;
    }

  const margin = Math.round(size * 0.5);
  const found: (Box & { score: number })[] = [];
  for (let top = margin, bottom = top + size - 1; bottom + margin <= rows; top++, bottom++) {
    let run: (typeof found)[number] | undefined;
    let score = 0;
    for (let square = 0; square < squares; square++) {
      const sum = sums[square]!;
      const inside = sum[bottom]! - sum[top]!;
      const outside = sum[bottom + margin]! - sum[top - margin]! - inside;
      const left = strip.left + square * size;
      score = Math.max(0, score + inside / (bottom - top) - outside / (margin * 2) - LEAST_SOFT);
      if (score === 0) run = undefined;
      else if (!run) {
        run = { left, right: left + size, top: strip.top + top, bottom: strip.top + bottom, score };
        found.push(run);
      } else if (score > run.score) Object.assign(run, { right: left + size, score });
    }
  }
  const spots: Box[] = [];
  for (const spot of found.filter(({ score }) => score >= MIN_SCORE).sort((a, b) => b.score - a.score))
    if (!spots.some((other) => meet(spot, other))) spots.push(spot);
  return spots.slice(0, MAX_SPOTS);
}

/** It differs from three of its four neighbours, as at the edge of a smoothed stroke. */
function isSoft({ colours, width }: Surface, x: number, y: number): boolean {
  const at = y * width + x;
  const colour = colours[at]!;
  if (colour === colours[at - 1] && colour === colours[at + 1]) return false;
  const differs = (other: number) => Number(contrast(colour, colours[other]!) > SOFT_CONTRAST);
  return differs(at - 1) + differs(at + 1) + differs(at - width) + differs(at + width) >= 3;
}
