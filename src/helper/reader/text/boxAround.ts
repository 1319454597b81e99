import { type Box, contrast, heightOf, middleOf, type Surface } from "../surface.ts";

const EDGE_CONTRAST = 14;
/** A box's border, or its ground, keeps its colour but for what shines through it. */
const SHINE = 40;
/** In heights of the text. */
const [MAX_PADDING, MAX_RADIUS, MIN_WIDTH, MAX_WIDTH] = [1.3, 0.7, 2, 60];
/** How far a spot may reach beyond its text. */
const SLACK = 0.25;
const MAX_GAP = 3;

/** An upper or lower edge, seen from the text. */
interface Edge {
  y: number;
  left: number;
  right: number;
}

/** The inside of the border or of the filled box around a text, of which `spot` is a part. */
export function boxAround(surface: Surface, spot: Box, lineYs: number[] = []): Box | undefined {
  const size = heightOf(spot);
  const slack = Math.floor(size * SLACK);
  const x = (spot.left + spot.right) >> 1;
  const shining = lineYs.filter((lineY) => Math.abs(lineY - middleOf(spot)) < size * 0.35);
  const edges = (from: number, inwards: number): Edge[] =>
    Array.from({ length: Math.ceil(size * (MAX_PADDING + SLACK)) }, (_, step) => from - step * inwards)
      .filter((y) => shining.every((lineY) => Math.abs(y + 0.5 - lineY) > 2.5))
      .map((y) => edgeAt(surface, x, y, inwards, size));
  const below = edges(spot.bottom - slack, -1).filter((edge) => edge.right - edge.left >= size * MIN_WIDTH);
  const reach = Math.ceil(size * MAX_RADIUS);
  for (const above of edges(spot.top - 1 + slack, 1)) {
    const bottom = below.find(
      ({ left, right }) => Math.abs(left - above.left) <= MAX_GAP && Math.abs(right - above.right) <= MAX_GAP,
    );
    if (!bottom) continue;
    const left = sideNear(surface, Math.max(above.left, bottom.left), -1, above.y, bottom.y, reach);
    const right = sideNear(surface, Math.min(above.right, bottom.right), 1, above.y, bottom.y, reach);
    if (left === undefined || right === undefined) continue;
    const soft = (y: number, inwards: number) =>
      Number(contrast(surface.at(x, y), surface.at(x, y + inwards)) > EDGE_CONTRAST);
    return {
      left: left + 1,
      right,
      top: above.y + 1 + soft(above.y + 1, 1),
      bottom: bottom.y - soft(bottom.y - 1, -1),
    };
  }
  return undefined;
}

function edgeAt(surface: Surface, x: number, y: number, inwards: number, size: number): Edge {
  const [outer, inner] = [surface.at(x, y), surface.at(x, y + inwards)];
  const reachTo = (direction: number) => {
    let [last, count] = [0, 0];
    for (let far = 0; far < size * MAX_WIDTH && far - last <= MAX_GAP; far++) {
      const [here, beside] = [
        surface.at(x + far * direction, y),
        surface.at(x + far * direction, y + inwards),
      ];
      if (contrast(here, beside) <= EDGE_CONTRAST) continue;
      if (contrast(here, outer) <= SHINE || contrast(beside, inner) <= SHINE)
        [last, count] = [far, count + 1];
    }
    return count > last * 0.85 ? last : 0;
  };
  return { y, left: x - reachTo(-1), right: x + reachTo(1) };
}

function sideNear(
  surface: Surface,
  end: number,
  outwards: number,
  top: number,
  bottom: number,
  reach: number,
) {
  const inset = Math.round((bottom - top) * 0.15);
  for (let x = end - MAX_GAP * outwards; (x - end) * outwards <= reach; x += outwards) {
    let count = 0;
    for (let y = top + inset; y < bottom - inset; y++)
      if (contrast(surface.at(x, y), surface.at(x - 2 * outwards, y)) > EDGE_CONTRAST) count++;
    if (count >= (bottom - top - inset * 2) * 0.8) return x;
  }
  return undefined;
}
