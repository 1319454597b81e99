import type { Line } from "../picture/lines.ts";
import { type Box, type Colour, contrast, heightOf, type Surface, widthOf } from "../picture/surface.ts";
import type { Ink } from "./ink.ts";
import { isSoft, isStroke } from "./textSpots.ts";

/** A gradient's dither stays below this. */
const SAME = 5;
/** A grid, or the area below a curve, is no further than this from the ground. */
const PALE = 60;
/** Ink cannot be seen on a colour that is nearer than this to its own. */
const MIN_CONTRAST = 36;
const MAX_FILLS = 16;
const MAX_CURVES = 4;
/** A text goes on in another colour where that spares so many misses for each pixel of its height. */
const CHANGE_COST = 12;
/** For each column of a smoothed text. */
const MIN_SOFT = 0.25;

/** A text's ink, and whatever else has its colour, without the chart behind it. */
export interface LiftedInk extends Ink {
  /** That of each column. */
  colours: Colour[];
  /** Wide stretches of one colour, however pale, that the text may run under. */
  panels: Box[];
  /** Candles of other colours in the text's rows, unless it is seen to lie in front of them. */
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
export function liftInk(surface: Surface, area: Box, spot: Box, lines: Line[], box?: Box): LiftedInk {
  const palette = paletteAround(surface, area, spot, lines, box);
  const { ground } = palette;
  const inks = inkOfColumns(surface, area, spot, palette, lines);
  const isStrong = (colour: Colour) => contrast(colour, ground) > PALE;
  const chartBehind = remembered((ink) => {
    const showsInk = (colour: Colour) => contrast(colour, ink) >= MIN_CONTRAST;
    const fills = palette.fills.filter(showsInk);
    const others = [...fills, ...palette.curves.filter(showsInk)].filter(isStrong);
    return {
      others,
      isFill: remembered((colour) =>
        fills.some((fill) => contrast(colour, fill) <= (isStrong(fill) ? 1 : SAME)),
      ),
      shareOnGround: remembered((colour) => shareOfInk(colour, ink, [ground], others)),
    };
  });

  const [width, height] = [widthOf(area), heightOf(area)];
  const values = new Uint8Array(width * height);
  const bodies: Box[] = [];
  const panels: Box[] = [];
  const widen = (boxes: Box[], x: number) =>
    boxes.at(-1)?.right === x
      ? boxes.at(-1)!.right++
      : boxes.push({ left: x, right: x + 1, top: 0, bottom: height });
  let signsOfFront = 0;
  for (const [x, ink] of inks.entries()) {
    const { others, isFill, shareOnGround } = chartBehind(ink);
    const at = (y: number) => surface.at(area.left + x, area.top + y);
    let [above, below, next, inBody, even] = [ground, ground, 0, 0, 0];
    for (let y = 0; y < height; y++) {
      const colour = at(y);
      if (colour === at(0)) even++;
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
    if (inBody > heightOf(spot) / 2) widen(bodies, x);
    if (even === height && contrast(at(0), ground) > 2) widen(panels, x);
  }
  return {
    width,
    height,
    values,
    colours: inks,
    panels: panels.filter((panel) => widthOf(panel) > heightOf(spot) * 2),
    bodies: signsOfFront >= 3 ? [] : bodies.filter((body) => widthOf(body) >= heightOf(spot) * 0.3),
  };
}

function remembered<T>(find: (colour: Colour) => T): (colour: Colour) => T {
  const known = new Map<Colour, T>();
  return (colour) => known.get(colour) ?? known.set(colour, find(colour)).get(colour)!;
}

/** From the rows above and below the text. */
function paletteAround(surface: Surface, area: Box, spot: Box, lines: Line[], box?: Box): Palette {
  const size = heightOf(spot);
  const counts = new Map<Colour, number>();
  let soft: Colour[] = [];
  const rows: number[] = [];
  if (box) rows.push(box.top, box.top + 1, box.bottom - 2, box.bottom - 1);
  else
    for (let step = Math.ceil(size * 0.4); step < size * 4; step += Math.ceil(step / 8))
      rows.push(spot.top - step, spot.bottom + step);
  for (const y of rows) {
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
  const ground = surface.around(spot);

  // The middle of a curve is its strongest colour, and explains its edges.
  const curves: Colour[] = [];
  soft = soft
    .filter((colour) => contrast(colour, ground) > PALE && !fills.includes(colour))
    .sort((a, b) => contrast(b, ground) - contrast(a, ground));
  for (let tries = 0; tries < MAX_CURVES * 3 && curves.length < MAX_CURVES && soft.length >= size; tries++) {
    const colour = soft[0]!;
    const rest = soft.filter((other) => mixOf(other, ground, colour).miss > 10);
    if (soft.length - rest.length >= size) curves.push(colour);
    soft = rest;
  }
  return { ground, fills: [...lines.map(({ colour }) => colour), ground, ...fills], curves };
}

/** The colours that explain the letters' pixels in and near the spot best, with the fewest changes on the way. */
function inkOfColumns(surface: Surface, area: Box, spot: Box, palette: Palette, lines: Line[]): Colour[] {
  const { ground, fills, curves } = palette;
  const size = heightOf(spot);
  const reach = Math.ceil(size * 0.35);
  const beside = [
    Math.max(area.top, spot.top - reach),
    Math.min(area.bottom - 1, spot.bottom + reach),
  ].filter((y) => lines.every((line) => Math.abs(y + 0.5 - line.y) > 2));
  const pixelsOfLetters = (isOfLetter: typeof isSoft) => {
    const pixels: { x: number; colour: Colour; behinds: Colour[]; mayBeChart: boolean }[] = [];
    for (
      let x = Math.max(area.left, spot.left - size * 5);
      x < Math.min(area.right, spot.right + size * 5);
      x++
    )
      for (let y = spot.top + (x % 2); y < spot.bottom; y += 2) {
        if (!isOfLetter(surface, x, y) || lines.some((line) => Math.abs(y + 0.5 - line.y) < 1.5)) continue;
        const colour = surface.at(x, y);
        const behinds = [...new Set([ground, ...beside.map((row) => surface.at(x, row))])];
        const mayBeChart =
          fills.includes(colour) ||
          curves.some((curve) => behinds.some((behind) => mixOf(colour, behind, curve).miss < 8));
        pixels.push({ x, colour, behinds, mayBeChart });
      }
    return pixels;
  };
  let letters = pixelsOfLetters(isSoft);
  // Letters that are not smoothed.
  if (letters.length < widthOf(spot) * MIN_SOFT) letters = pixelsOfLetters(isStroke);

  // A text's colour is one that the chart has anyway, or the strongest of a few of its letters.
  const extremes = [0xffffff, 0];
  const known = [...extremes, ...fills, ...curves];
  const candidates = new Set(known);
  const plain = letters.filter(
    ({ behinds, mayBeChart }) => !mayBeChart && behinds.every((behind) => contrast(behind, ground) < PALE),
  );
  for (let from = 0; from < plain.length; from += size * 3) {
    const some = plain.slice(from, from + size * 3).map(({ colour }) => colour);
    candidates.add(some.sort((a, b) => mixOf(b, ground, ground).miss - mixOf(a, ground, ground).miss)[0]!);
  }
  type Stretch = { ink: Colour; from: number; before?: Stretch };
  const ways = [...candidates]
    .filter((ink) => contrast(ink, ground) > PALE)
    .map((ink, rank) => ({
      cost: 0,
      toll: known.includes(ink) ? rank / 100 : 2,
      last: { ink, from: 0 } as Stretch,
    }));
  const cheapest = () => ({ ...ways.reduce((best, way) => (way.cost < best.cost ? way : best)) });
  let lastLetter = area.left;
  for (const { x, colour, behinds, mayBeChart } of letters) {
    const best = cheapest();
    const change = !mayBeChart && x - lastLetter > size * 0.3 ? best.cost + size * CHANGE_COST : Infinity;
    for (const way of ways) {
      const { ink } = way.last;
      if (way.cost > change)
        [way.cost, way.last] = [
          change,
          { ink, from: ((x + lastLetter) >> 1) - area.left, before: best.last },
        ];
      way.cost += behinds.reduce(
        (least, behind) => Math.min(least, way.toll + mixOf(colour, behind, ink).miss),
        mayBeChart ? 1 : 40,
      );
    }
    if (!mayBeChart) lastLetter = x;
  }
  const inks: Colour[] = Array(widthOf(area));
  for (
    let stretch: Stretch | undefined = cheapest().last, to = inks.length;
    stretch;
    stretch = stretch.before
  ) {
    const { ink, from } = stretch;
    const end = to;
    // A grey was taken for a faint white or black.
    const greys = plain
      .filter(({ x }) => extremes.includes(ink) && x >= area.left + from && x < area.left + end)
      .map(({ colour }) => ({ colour, ...mixOf(colour, ground, ink) }))
      .filter(({ miss }) => miss < 8)
      .sort((a, b) => b.share - a.share);
    inks.fill(greys[0]?.colour ?? ink, from, end);
    to = stretch.from;
  }
  return inks;
}

/** A pixel is ink on what is likely to be behind it, ink on one of the chart's other colours, or only their soft edge. */
function shareOfInk(colour: Colour, ink: Colour, likely: Colour[], others: Colour[]): Mix {
  const on = (behind: Colour) => mixOf(colour, behind, ink);
  const near = likely.map(on).reduce((best, mix) => (mix.miss < best.miss - 4 ? mix : best));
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
