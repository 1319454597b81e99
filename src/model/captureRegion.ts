import type { z } from "zod";
import { type Rect, regionRectSchema, type Size, sizeSchema } from "./geometry.ts";

/** In points. What is wider is no panel but, say, another chart, which grows and shrinks with the window. */
const LARGEST_PANEL = 400;
/** Windows and displays are told in whole points. */
const ROUNDING_POINTS = 2;

/** The part of a window or screen that clips show. */
export const captureRegionSchema = regionRectSchema.extend({
  /** The source's size in points when the trader framed the region. Absent: the region takes the same part of a source of any size. */
  framedIn: sizeSchema.optional(),
});
export type CaptureRegion = z.infer<typeof captureRegionSchema>;

/** `scale` pixels of a picture make a point of the screen. Without it, the size is in points. */
interface ScaledSize extends Size {
  scale?: number;
}

/**
 * The region in a picture of any size. Platforms do not shrink their panels with the window, and one may show the account's
 * balance: so each edge that the region leaves out keeps at least its size in points.
 */
export function regionIn({ framedIn, ...region }: CaptureRegion, picture: ScaledSize): Rect {
  if (!framedIn) return region;
  const now = pointsOf(picture);
  const across = sideIn(region.x, region.width, framedIn.width, now.width);
  const down = sideIn(region.y, region.height, framedIn.height, now.height);
  return { x: across.start, y: down.start, width: across.length, height: down.length };
}

function sideIn(start: number, length: number, framedIn: number, now: number) {
  const lacking = (edge: number) => Math.max(0, Math.min(edge * framedIn, LARGEST_PANEL) / now - edge);
  const [before, after] = [lacking(start), lacking(1 - start - length)];
  // A frame in the middle of a large window would vanish in a small one.
  const part = Math.min(1, length / 2 / (before + after));
  return { start: start + part * before, length: length - part * (before + after) };
}

/** Whether the picture is too small for the region with the platform's panels beside it, so that `shown` may hold one. */
export function mayShowPanel(
  region: CaptureRegion,
  picture: ScaledSize,
  shown = regionIn(region, picture),
): boolean {
  if (!region.framedIn) return false;
  const wanted = edgesOf(region, region.framedIn);
  return edgesOf(shown, pointsOf(picture)).some(
    (edge, side) => Math.max(0, edge) < Math.min(wanted[side]!, LARGEST_PANEL) - ROUNDING_POINTS,
  );
}

export const pointsOf = ({ width, height, scale = 1 }: ScaledSize): Size => ({
  width: width / scale,
  height: height / scale,
});

const edgesOf = ({ x, y, width, height }: Rect, size: Size): number[] => [
  x * size.width,
  (1 - x - width) * size.width,
  y * size.height,
  (1 - y - height) * size.height,
];
