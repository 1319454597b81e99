import type { Line } from "../picture/lines.ts";
import { type Box, type Colour, contrast, heightOf, type Surface, widthOf } from "../picture/surface.ts";

/** Ink cannot be seen on a colour that is nearer than this to its own. */
const MIN_CONTRAST = 36;
/** Less is a grid, or the area below a curve. */
const STROKE_CONTRAST = 60;
const MAX_FILLS = 16;
/** The share of a text's strokes that another colour must explain to count as one of the text's. */
const MIN_SHARE = 0.3;
const MAX_CANDIDATES = 40;

/**
 * Separates a text from the chart behind it. The colours above and below the text are taken to go on behind it, and
 * what they do not explain is ink. `spot` is a part of the text, and `lines` are those nearby.
 */
export function liftInk(surface: Surface, area: Box, spot: Box, lines: Line[], box?: Box) {
  const ground = surface.around(spot);
  const fills = fillsAround(surface, area, spot, lines, box);
  const reach = Math.round(heightOf(spot) * 0.35);
  const beside = box
    ? [box.top, box.top + 1, box.bottom - 2, box.bottom - 1]
    : [area.top, area.bottom - 1, spot.top - reach, spot.bottom + reach];
  const behindAt = (x: number) => {
    const colours = beside.map((y) => surface.at(x, y)).filter((colour) => box || fills.includes(colour));
    return [...new Set([ground, ...colours])];
  };
  const colours = coloursOf(strokesIn(surface, spot, lines, behindAt));
  const showsInk = (colour: Colour) => colours.every((ink) => contrast(ink, colour) >= MIN_CONTRAST);
  const chart = fills.filter(showsInk);

  const [width, height] = [widthOf(area), heightOf(area)];
  const values = new Uint8Array(width * height);
  for (let x = 0; x < width; x++) {
    const behind = behindAt(area.left + x).filter(showsInk);
    for (let y = 0; y < height; y++) {
      const colour = surface.at(area.left + x, area.top + y);
      const { share, miss } = nearestMix(colour, behind, colours);
      const isOfChart = () => nearestMix(colour, behind, chart).miss < Math.min(8, miss - 2);
      // Text that is smoothed for the screen's subpixels has fringes that are no mix at all.
      if (share > 0 && !isOfChart()) values[y * width + x] = share * Math.min(1, (60 / miss) ** 2) * 255;
    }
  }
  return { width, height, values, colours };
}

/** What the chart is painted with above and below the text. */
function fillsAround(surface: Surface, area: Box, spot: Box, lines: Line[], box?: Box): Colour[] {
  const size = heightOf(spot);
  const rows: number[] = [];
  for (let step = Math.ceil(size * 0.4); step < size * 4; step += Math.ceil(step / 8))
    rows.push(spot.top - step, spot.bottom + step);
  const isFree = (y: number) =>
    (!box || (y >= box.top && y < box.bottom)) && lines.every((line) => Math.abs(y + 0.5 - line.y) > 2);
  const colours = rows.filter(isFree).flatMap((y) => surface.row(y, area.left, area.right));
  return byCount(colours, MAX_FILLS, size);
}

/** The strongest pixel in each column of the spot, and what it may be painted on. */
function strokesIn(surface: Surface, spot: Box, lines: Line[], behindAt: (x: number) => Colour[]) {
  const strokes: { colour: Colour; behind: Colour[] }[] = [];
  for (let x = spot.left; x < spot.right; x++) {
    const behind = behindAt(x);
    let [most, strongest] = [STROKE_CONTRAST, 0];
    for (let y = spot.top; y < spot.bottom; y++) {
      if (lines.some((line) => Math.abs(y + 0.5 - line.y) < 1.5)) continue;
      const colour = surface.at(x, y);
      const strength = Math.min(...behind.map((each) => contrast(each, colour)));
      if (strength > most) [most, strongest] = [strength, colour];
    }
    if (most > STROKE_CONTRAST) strokes.push({ colour: strongest, behind });
  }
  return strokes;
}

/** The few colours of which all others are soft edges. */
function coloursOf(strokes: ReturnType<typeof strokesIn>): Colour[] {
  const all = strokes.map(({ colour }) => colour);
  const inks = byCount(all, MAX_CANDIDATES);
  const found: Colour[] = [];
  for (let rest = strokes; rest.length > strokes.length * MIN_SHARE; ) {
    const leftBy = (ink: Colour) =>
      rest.filter(({ colour, behind }) => nearestMix(colour, behind, [ink]).miss > 10);
    const [best] = inks
      .map((ink) => ({ ink, left: leftBy(ink) }))
      .sort((a, b) => a.left.length - b.left.length);
    if (rest.length - best!.left.length <= strokes.length * MIN_SHARE) break;
    found.push(best!.ink);
    rest = best!.left;
  }
  return found;
}

/** The most frequent ones first, of those that are there so often. */
function byCount(colours: Colour[], most: number, least = 1): Colour[] {
  const counts = new Map<Colour, number>();
  for (const colour of colours) counts.set(colour, (counts.get(colour) ?? 0) + 1);
  const sorted = [...counts].sort((a, b) => b[1] - a[1]).slice(0, most);
  return sorted.flatMap(([colour, count]) => (count >= least ? colour : []));
}

function nearestMix(colour: Colour, behinds: Colour[], fronts: Colour[]) {
  let best = { share: 0, miss: Infinity };
  for (const front of fronts)
    for (const behind of behinds) {
      const mix = mixOf(colour, behind, front);
      if (mix.miss < best.miss - 4) best = mix;
    }
  return best;
}

/** The mix of two colours that is nearest to a third: the share of the one in front, from 0 to 1, and how far it misses. */
function mixOf(colour: Colour, behind: Colour, front: Colour) {
  let [along, way, step] = [0, 0, 0];
  for (let shift = 0; shift <= 16; shift += 8) {
    const start = (behind >> shift) & 255;
    const toFront = ((front >> shift) & 255) - start;
    const toColour = ((colour >> shift) & 255) - start;
    along += toFront * toColour;
    way += toFront * toFront;
    step += toColour * toColour;
  }
  const share = Math.min(1, Math.max(0, along / (way || 1)));
  return { share, miss: Math.sqrt(Math.max(0, step - 2 * share * along + share * share * way)) };
}
