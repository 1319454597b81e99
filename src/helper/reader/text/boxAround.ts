import { type Box, type Colour, contrast, heightOf, type Surface } from "../picture/surface.ts";

const EDGE_CONTRAST = 14;
const FRAME_CONTRAST = 30;
/** How much the colour of a box's border, or of its ground, may change through what shines through it. */
const SHINE = 64;
/** The longest interruption of an edge, in pixels. */
const MAX_GAP = 3;
/** In heights of the text. */
const [MAX_PADDING, MAX_RADIUS, MIN_WIDTH, MAX_WIDTH] = [1.3, 0.7, 2, 60];
/** How far a spot may reach beyond its text, in its own heights. */
const SLACK = 0.25;

/** The inside of the border, or of the filled box, around a text of which `spot` is a part. */
export function boxAround(surface: Surface, spot: Box): Box | undefined {
  const size = heightOf(spot);
  const x = (spot.left + spot.right) >> 1;
  const slack = Math.floor(size * SLACK);
  const rowsFrom = (first: number, outwards: number) =>
    Array.from({ length: Math.ceil(size * MAX_PADDING) + slack }, (_, step) => first + step * outwards);
  const above = rowsFrom(spot.top - 1 + slack, -1);
  const below = rowsFrom(spot.bottom - slack, 1);
  for (const row of above) {
    const [left, right] = endsOfEdge(surface, x, row, size * MAX_WIDTH);
    if (right - left < size * MIN_WIDTH) continue;
    const bottom = below.find((each) => isLowerEdge(surface, left, right, each));
    const box = bottom && sidesOf(surface, { left, right, top: row, bottom }, size);
    // A part of the text may have an edge of its own, and a text may go on beyond its first box.
    const isWhole = box && spot.left > box.left - size && spot.right < box.right + size;
    if (isWhole) return box;
  }
  return undefined;
}

/** The colours of a box where it begins above its text, on a chart with this ground. */
export function frameAbove(surface: Surface, text: Box, ground: Colour): Colour[] {
  const { left, right, top } = text;
  const rows = Array.from({ length: heightOf(text) }, (_, step) => top - 2 - step);
  return [left, (left + right) >> 1, right - 1].flatMap(
    (x) =>
      rows.map((y) => surface.at(x, y)).find((colour) => contrast(colour, ground) > FRAME_CONTRAST) ?? [],
  );
}

/** How far the upper edge at this row goes on to both sides. */
function endsOfEdge(surface: Surface, x: number, y: number, reach: number): [number, number] {
  const [outer, inner] = [surface.at(x, y), surface.at(x, y + 1)];
  const lastTo = (direction: number) => {
    let last = 0;
    for (let far = 0; far < reach && far - last <= MAX_GAP; far++) {
      const [here, beside] = [surface.at(x + far * direction, y), surface.at(x + far * direction, y + 1)];
      if (contrast(here, beside) <= EDGE_CONTRAST) continue;
      if (contrast(here, outer) <= SHINE || contrast(beside, inner) <= SHINE) last = far;
    }
    return last;
  };
  return [x - lastTo(-1), x + lastTo(1)];
}

function isLowerEdge(surface: Surface, left: number, right: number, y: number): boolean {
  let count = 0;
  for (let x = left; x <= right; x++)
    if (contrast(surface.at(x, y), surface.at(x, y - 1)) > EDGE_CONTRAST) count++;
  return count > (right - left) * 0.75;
}

/** The inside of a box whose upper and lower edge are known, if it has sides. */
function sidesOf(surface: Surface, { left, right, top, bottom }: Box, size: number): Box | undefined {
  const inset = Math.round((bottom - top) * 0.15);
  const sideNear = (end: number, outwards: number) =>
    Array.from(
      { length: MAX_GAP + Math.ceil(size * MAX_RADIUS) },
      (_, step) => end + (step - MAX_GAP) * outwards,
    ).find((x) => {
      let count = 0;
      for (let y = top + inset; y < bottom - inset; y++)
        // A side that falls between two columns is soft.
        if (contrast(surface.at(x, y), surface.at(x - 2 * outwards, y)) > EDGE_CONTRAST) count++;
      return count >= (bottom - top - inset * 2) * 0.8;
    });
  const [first, last] = [sideNear(left, -1), sideNear(right, 1)];
  if (first === undefined || last === undefined) return undefined;
  return { left: first + 1, right: last, top: top + 1, bottom };
}
