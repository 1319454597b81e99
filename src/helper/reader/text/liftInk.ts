import type { Line } from "../lines.ts";
import { type Box, type Colour, commonest, contrast, heightOf, type Surface, widthOf } from "../surface.ts";
import type { Ink } from "./ink.ts";
import { isSoft } from "./textSpots.ts";

/** A gradient's dither stays below this. */
const SAME = 5;
/** A grid, or the area below a curve, is no further than this from the ground. */
const PALE = 60;
/** Ink cannot be seen on a colour that is nearer than this to its own. */
const MIN_CONTRAST = 36;
const MAX_FILLS = 16;
const MAX_CURVES = 4;

/** A text's ink, and whatever else has its colour, without the chart behind it. */
export interface LiftedInk extends Ink {
  colour: Colour;
  /** Candles and panels of other colours in the text's rows, unless it is seen to lie in front of them. */
  bodies: Box[];
}

/** What a chart is painted with around a text. */
interface Palette {
  ground: Colour;
  /** Of candles, grids, areas and level lines. */
  fills: Colour[];
  curves: Colour[];
}

/**
 * Every pixel of `area` is ink laid over the chart, and what the chart has there is what it has next above or below
 * in the same column. `spot` is a part of the text; `lines` are those nearby.
 */
export function liftInk(surface: Surface, area: Box, spot: Box, lines: Line[]): LiftedInk {
  const palette = paletteAround(surface, area, spot, lines);
  const { ground } = palette;
  const ink = colourOfText(surface, spot, palette);
  const isStrong = (colour: Colour) => contrast(colour, ground) > PALE;
  const showsInk = (colour: Colour) => {
    const { share, miss } = mixOf(colour, ground, ink);
    return contrast(colour, ink) >= MIN_CONTRAST && (share < 0.76 || miss > 14);
  };
  const fills = palette.fills.filter(showsInk);
  const others = [...fills, ...palette.curves.filter(showsInk)].filter(isStrong);
  const isFill = remembered((colour) =>
    fills.some((fill) => contrast(colour, fill) <= (isStrong(fill) ? 1 : SAME)),
  );
  const shareOnGround = remembered((colour) => shareOfInk(colour, ink, [ground], others));

  const [width, height] = [widthOf(area), heightOf(area)];
  const values = new Uint8Array(width * height);
  const bodies: Box[] = [];
  let signsOfFront = 0;
  for (let x = 0; x < width; x++) {
    const at = (y: number) => surface.at(area.left + x, area.top + y);
    let [above, below, next, inBody] = [ground, ground, 0, 0];
    for (let y = 0; y < height; y++) {
      const colour = at(y);
      if (colour === above || isFill(colour)) {
        above = colour;
        if (area.top + y >= spot.top && area.top + y < spot.bottom && isStrong(colour)) inBody++;
        continue;
      }
      if (next <= y) {
        for (next = y + 1; next < height && !isFill(at(next)); ) next++;
        below = next < height ? at(next) : ground;
      }
      const isOnGround = contrast(above, ground) <= SAME && contrast(below, ground) <= SAME;
      const { share, behind, miss } = isOnGround
        ? shareOnGround(colour)
        : shareOfInk(colour, ink, [above, below, ground], others);
      values[y * width + x] = share * 255;
      if (
        share > 0.3 &&
        miss < 10 &&
        isStrong(behind) &&
        (above === below || mixOf(colour, ground, ink).miss > 20)
      )
        signsOfFront++;
    }
    // A blank ground behind the text cuts a candle in two.
    if (inBody === 0 && at(0) === at(height - 1) && isStrong(at(0)) && isFill(at(0))) signsOfFront++;
    if (inBody <= heightOf(spot) / 2) continue;
    if (bodies.at(-1)?.right === x) bodies.at(-1)!.right++;
    else bodies.push({ left: x, right: x + 1, top: 0, bottom: height });
  }
  return { width, height, values, colour: ink, bodies: signsOfFront >= 3 ? [] : bodies };
}

function remembered<T>(find: (colour: Colour) => T): (colour: Colour) => T {
  const known = new Map<Colour, T>();
  return (colour) => known.get(colour) ?? known.set(colour, find(colour)).get(colour)!;
}

/** From the rows above and below the text. */
function paletteAround(surface: Surface, area: Box, spot: Box, lines: Line[]): Palette {
  const size = heightOf(spot);
  const counts = new Map<Colour, number>();
  let soft: Colour[] = [];
  for (let step = Math.ceil(size * 0.4); step < size * 4; step += Math.ceil(step / 8))
    for (const y of [spot.top - step, spot.bottom + step]) {
      if (y < 1 || y >= surface.height - 1 || lines.some((line) => Math.abs(y + 0.5 - line.y) <= 2)) continue;
      for (let x = area.left, run = 1; x < area.right; x++, run++) {
        const colour = surface.at(x, y);
        if (x + 1 < area.right && colour === surface.at(x + 1, y)) continue;
        if (isSoft(surface, x, y)) soft.push(colour);
        else counts.set(colour, (counts.get(colour) ?? 0) + run);
        run = 0;
      }
    }
  const fills: Colour[] = [];
  for (const [colour] of [...counts].filter(([, count]) => count >= size).sort((a, b) => b[1] - a[1]))
    if (fills.length < MAX_FILLS && fills.every((fill) => contrast(colour, fill) > SAME)) fills.push(colour);
  const rim = surface.around(spot);
  const ground = contrast(rim, fills[0] ?? rim) <= PALE ? rim : fills[0]!;

  // The middle of a curve is its strongest colour, and explains its edges.
  const curves: Colour[] = [];
  soft = soft
    .filter((colour) => contrast(colour, ground) > PALE)
    .sort((a, b) => contrast(b, ground) - contrast(a, ground));
  for (let tries = 0; tries < MAX_CURVES * 3 && curves.length < MAX_CURVES && soft.length >= size; tries++) {
    const colour = soft[0]!;
    const rest = soft.filter((other) => mixOf(other, ground, colour).miss > 10);
    if (soft.length - rest.length >= size) curves.push(colour);
    soft = rest;
  }
  return { ground, fills: [...lines.map(({ colour }) => colour), ground, ...fills], curves };
}

/** The colour that explains the text's soft pixels best: one that the chart has anyway, or the strongest of them. */
function colourOfText(surface: Surface, spot: Box, { ground, fills, curves }: Palette): Colour {
  const soft: { colour: Colour; behinds: Colour[]; isCurve: boolean }[] = [];
  const reach = Math.ceil(heightOf(spot) * 0.35);
  for (let x = spot.left; x < spot.right; x++)
    for (let y = spot.top + (x % 2); y < spot.bottom; y += 2) {
      if (!isSoft(surface, x, y)) continue;
      const colour = surface.at(x, y);
      const behinds = [
        ...new Set([ground, surface.at(x, spot.top - reach), surface.at(x, spot.bottom + reach)]),
      ];
      const isCurve = curves.some((curve) => behinds.some((behind) => mixOf(colour, behind, curve).miss < 6));
      soft.push({ colour, behinds, isCurve });
    }
  const plain = soft
    .filter(({ behinds, isCurve }) => !isCurve && behinds.every((behind) => contrast(behind, ground) < PALE))
    .map(({ colour }) => colour)
    .sort((a, b) => contrast(b, ground) - contrast(a, ground));
  const known = [0xffffff, 0, ...fills, ...curves];
  const costs = [...new Set([...known, commonest(plain.slice(0, plain.length >> 3)) ?? ground])]
    .filter((ink) => contrast(ink, ground) > PALE)
    .map((ink) => {
      let cost = known.includes(ink) ? 0 : 2;
      for (const { colour, behinds, isCurve } of soft)
        cost +=
          behinds.reduce(
            (least, behind) => Math.min(least, mixOf(colour, behind, ink).miss),
            isCurve ? 6 : 40,
          ) / soft.length;
      return { ink, cost };
    });
  return costs.reduce((best, each) => (each.cost < best.cost - 0.3 ? each : best)).ink;
}

/** A pixel is ink on what is likely to be behind it, ink on one of the chart's other colours, or only their soft edge. */
function shareOfInk(colour: Colour, ink: Colour, likely: Colour[], others: Colour[]): Mix {
  const on = (behind: Colour) => mixOf(colour, behind, ink);
  const near = likely.map(on).reduce((best, mix) => (mix.miss < best.miss - 4 ? mix : best));
  if (near.miss < 4) return near;
  const { share, miss, behind } = others
    .map(on)
    .reduce((best, mix) => (mix.miss < Math.min(10, best.miss - 4) ? mix : best), near);
  const isEdge = others.some((other) =>
    likely.some((each) => mixOf(colour, each, other).miss < Math.min(8, miss - 2)),
  );
  // Text that is smoothed for the screen's subpixels has fringes that are no mix at all.
  return { behind, miss, share: isEdge ? 0 : share * Math.min(1, 90 / miss) };
}

interface Mix {
  behind: Colour;
  /** Of the colour in front, from 0 to 1. */
  share: number;
  miss: number;
}

/** The mix of two colours that is nearest to a third. */
function mixOf(colour: Colour, behind: Colour, front: Colour): Mix {
  let along = 0;
  let way = 0;
  let step = 0;
  for (let shift = 0; shift <= 16; shift += 8) {
    const start = (behind >> shift) & 255;
    const toFront = ((front >> shift) & 255) - start;
    const toColour = ((colour >> shift) & 255) - start;
    along += toFront * toColour;
    way += toFront * toFront;
    step += toColour * toColour;
  }
  const share = Math.min(1, Math.max(0, along / (way || 1)));
  return { behind, share, miss: Math.sqrt(Math.max(0, step - 2 * share * along + share * share * way)) };
}
