import { z } from "zod";
import { type Rect, regionRectSchema, type Size } from "./geometry.ts";

/** Regions come from fractions of a pixel grid, so their far edge may pass 1 by a rounding error. */
const FAR_EDGE = 1.001;
/** In points. Whatever else a region leaves out there, such as other charts, grows and shrinks with the window. */
const LARGEST_PANEL = 400;

const points = z.number().positive();

/** The part of a window or screen that clips show. */
export const captureRegionSchema = regionRectSchema
  .extend({
    /** The source's size in points when the trader framed the region. Absent: framed in an earlier version. */
    framedIn: z.object({ width: points, height: points }).optional(),
  })
  .refine(
    ({ x, y, width, height }) =>
      Math.min(x, y) >= 0 && Math.min(width, height) > 0 && Math.max(x + width, y + height) <= FAR_EDGE,
  );
export type CaptureRegion = z.infer<typeof captureRegionSchema>;

/**
 * The region in a picture of any size, of which `scale` pixels make a point. Platforms do not shrink their panels with the
 * window, and one may show the account's balance: so each edge that the region leaves out keeps its size in points.
 */
export function regionIn(
  { framedIn, ...region }: CaptureRegion,
  { width, height, scale = 1 }: Size & { scale?: number },
): Rect {
  if (!framedIn) return region;
  const across = sideIn(region.x, region.width, framedIn.width, width / scale);
  const down = sideIn(region.y, region.height, framedIn.height, height / scale);
  return { x: across.start, y: down.start, width: across.length, height: down.length };
}

function sideIn(start: number, length: number, framedIn: number, now: number) {
  const lacking = (edge: number) => Math.max(0, Math.min(edge * framedIn, LARGEST_PANEL) / now - edge);
  const [before, after] = [lacking(start), lacking(1 - start - length)];
  // A frame in the middle of a large window would vanish in a small one.
  const part = Math.min(1, length / 2 / (before + after));
  return { start: start + part * before, length: length - part * (before + after) };
}
