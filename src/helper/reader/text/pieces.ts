import { type Box, contrast, grow, heightOf, type Surface } from "../picture/surface.ts";

/** Grid lines, and what shines through a label, stay below this. */
export const EDGE_CONTRAST = 38;
/** No letter has a stroke that is so many pixels long; lines and the borders of labels do. */
const RULE_LENGTH = 22;
export const MAX_HEIGHT = 48;

interface Piece extends Box {
  isRuled: boolean;
  joined?: Piece;
}

interface Run {
  left: number;
  right: number;
  piece: Piece;
}

/**
 * The connected edges that are small enough to be letters, words or signs, whatever their colours. An edge is a
 * pixel that differs from the one before or above it, so each box reaches one pixel beyond its ink, right and below.
 */
export function findPieces({ width, height, colours }: Surface, least = EDGE_CONTRAST): Box[] {
  const pieces: Piece[] = [];
  let above: Run[] = [];
  for (let y = 1; y < height; y++) {
    const runs: Run[] = [];
    const row = y * width;
    let next = 0;
    for (let x = 1; x < width; x++) {
      if (!isEdge(colours, row + x, width, least)) continue;
      const left = x;
      let even = 0;
      let isRuled = false;
      for (; x < width && isEdge(colours, row + x, width, least); x++) {
        even = contrast(colours[row + x]!, colours[row + x - 1]!) < 8 ? even + 1 : 0;
        isRuled ||= even >= RULE_LENGTH;
      }
      const run = { left, top: y, right: x, bottom: y + 1, isRuled };
      let piece: Piece = run;
      while (next < above.length && above[next]!.right < left) next++;
      for (let index = next; index < above.length && above[index]!.left <= x; index++) {
        const upper = rootOf(above[index]!.piece);
        // A comma or a "p" may reach down to its label's border, and is still no part of it.
        if (upper !== piece && (!isRuled || upper.isRuled)) piece = join(upper, piece);
      }
      if (piece === run) pieces.push(piece);
      runs.push({ left, right: x, piece });
    }
    above = runs;
  }
  return pieces.filter((piece) => !piece.joined && !piece.isRuled && heightOf(piece) <= MAX_HEIGHT);
}

function isEdge(colours: Int32Array, at: number, width: number, least: number): boolean {
  const colour = colours[at]!;
  const before = colours[at - 1]!;
  const upper = colours[at - width]!;
  if (colour === before && colour === upper) return false;
  if (contrast(colour, upper) > least) return true;
  if (contrast(colour, before) <= least) return false;
  // A candle is wider than a line of the grid or of an axis.
  if (colours[at - 3] !== colours[at + 2]) return true;
  // Such a line is longer than any letter, and goes on between the labels of an axis.
  const reach = (MAX_HEIGHT / 2) * width;
  const isAbove = at - reach < 1 || goesOn(colours, at, -reach);
  return !isAbove || (at + reach < colours.length && !goesOn(colours, at, reach));
}

const goesOn = (colours: Int32Array, at: number, way: number): boolean =>
  isAlike(colours, at, at + way) &&
  (isAlike(colours, at, at + way / 2) || isAlike(colours, at, at + (way * 2) / 3));

/** The same two colours stand side by side at both places. */
const isAlike = (colours: Int32Array, one: number, other: number): boolean =>
  colours[one] === colours[other] && colours[one - 1] === colours[other - 1];

function rootOf(piece: Piece): Piece {
  let root = piece;
  while (root.joined) root = root.joined;
  if (root !== piece) piece.joined = root;
  return root;
}

function join(a: Piece, b: Piece): Piece {
  const [older, newer] = a.top <= b.top ? [a, b] : [b, a];
  grow(older, newer);
  older.isRuled ||= newer.isRuled;
  newer.joined = older;
  return older;
}
