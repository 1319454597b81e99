import { type Colour, contrast, hueOf, Surface } from "../surface.ts";

/** A colour that fills so much of a strip is the chart's own: its ground, grid, candles or curves. */
const MIN_SHARE = 0.002;
const MAX_BACKGROUNDS = 10;
/** A letter cannot be told from a background that is nearer than this to its colour. */
const MIN_CONTRAST = 70;
/** What shines through a label is no ink. */
const FAINTEST = 0.15;

/** White where a strip of the picture has one colour, black elsewhere. */
export interface Layer {
  surface: Surface;
  /** Its place in the picture. */
  top: number;
}

/**
 * Bare text runs into the candles behind it, but not in the layer of its own colour. That is likely to be white or
 * black, its line's, one that text was `seen` in, or a candle's.
 */
export function layersOf(
  surface: Surface,
  line: { y: number; colour: Colour },
  reach: number,
  seen: Colour[],
): Layer[] {
  const [top, bottom] = [
    Math.max(0, Math.round(line.y - reach)),
    Math.min(surface.height, Math.round(line.y + reach)),
  ];
  const strip = surface.colours.subarray(top * surface.width, bottom * surface.width);
  const backgrounds = backgroundsOf(strip);
  const [ground = 0] = backgrounds;
  const plain = contrast(ground, 0) < contrast(ground, 0xffffff) ? 0xffffff : 0;
  const inks = [
    plain,
    line.colour,
    ...seen,
    ...backgrounds.filter((colour) => hueOf(colour) !== undefined).slice(0, 4),
  ];
  return inks
    .filter((ink, index) => [ground, ...inks.slice(0, index)].every((other) => contrast(ink, other) > 40))
    .map((ink) => {
      const behind = backgrounds.filter(
        (colour) => colour === ground || contrast(colour, ink) > MIN_CONTRAST,
      );
      const shares = new Map<Colour, number>();
      const greys = new Int32Array(strip.length);
      for (let at = 0; at < strip.length; at++) {
        const colour = strip[at]! & 0xffffff;
        if (colour === ground) continue;
        if (!shares.has(colour))
          shares.set(
            colour,
            Math.round((Math.max(0, shareOfInk(colour, ink, behind) - FAINTEST) / (1 - FAINTEST)) * 255),
          );
        greys[at] = shares.get(colour)! * 0x010101;
      }
      const pixels = new Uint8Array(greys.buffer);
      return { surface: new Surface({ width: surface.width, height: bottom - top, pixels }), top };
    });
}

/** The commonest first. */
function backgroundsOf(strip: Int32Array): Colour[] {
  const counts = new Map<Colour, number>();
  for (let at = 0; at < strip.length; at += 3) {
    const colour = strip[at]! & 0xffffff;
    counts.set(colour, (counts.get(colour) ?? 0) + 3);
  }
  const common = [...counts]
    .filter(([, count]) => count > strip.length * MIN_SHARE)
    .sort((a, b) => b[1] - a[1]);
  const backgrounds: Colour[] = [];
  for (const [colour] of common)
    if (backgrounds.every((other) => contrast(colour, other) > 8)) backgrounds.push(colour);
  return backgrounds.slice(0, MAX_BACKGROUNDS);
}

/** A pixel is ink laid over one of the backgrounds, or only the soft edge of a background on the ground. */
function shareOfInk(colour: Colour, ink: Colour, backgrounds: Colour[]): number {
  if (backgrounds.includes(colour)) return 0;
  const [ground, ...others] = backgrounds;
  const mixes = backgrounds.map((behind) => mixOf(colour, behind, ink));
  const inked = mixes.reduce((best, mix) => (mix.miss < best.miss - 4 ? mix : best));
  const isEdge = others.some((other) => mixOf(colour, ground!, other).miss < Math.min(8, inked.miss - 2));
  // Text that is smoothed for the screen's subpixels has fringes that are no mix at all.
  return isEdge ? 0 : inked.miss < 12 ? inked.share : mixes[0]!.share * Math.min(1, 60 / mixes[0]!.miss);
}

/** The mix of two colours that is nearest to a third. */
function mixOf(colour: Colour, from: Colour, to: Colour): { share: number; miss: number } {
  const apart = (other: Colour) =>
    [0, 8, 16].map((shift) => ((other >> shift) & 255) - ((from >> shift) & 255));
  const [step, way] = [apart(colour), apart(to)];
  const along = way.reduce((sum, part, channel) => sum + part * step[channel]!, 0) / Math.hypot(...way) ** 2;
  const share = Math.min(1, Math.max(0, along));
  return { share, miss: Math.hypot(...step.map((part, channel) => part - way[channel]! * share)) };
}
