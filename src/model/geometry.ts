import { z } from "zod";

/** Regions, boxes and crops are fractions 0 to 1 of their canvas or source. */
export const regionRectSchema = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
});
export type Rect = z.infer<typeof regionRectSchema>;

const fraction = z.number().min(0).max(1);
/** The same, held to these bounds. */
export const boundedRectSchema = z.object({
  x: fraction,
  y: fraction,
  width: z.number().positive().max(1),
  height: z.number().positive().max(1),
});

export const FULL_SOURCE: Readonly<Rect> = { x: 0, y: 0, width: 1, height: 1 };

export const rectsMatch = (a: Rect, b: Rect, tolerance: number): boolean =>
  (["x", "y", "width", "height"] as const).every((side) => Math.abs(a[side] - b[side]) <= tolerance);

export const sizeSchema = z.object({ width: z.number().positive(), height: z.number().positive() });
export type Size = z.infer<typeof sizeSchema>;

/** The rectangle `inner`, given as fractions of `outer`, as fractions of what `outer` lies in. */
export const rectWithin = (outer: Rect, inner: Rect): Rect => ({
  x: outer.x + inner.x * outer.width,
  y: outer.y + inner.y * outer.height,
  width: outer.width * inner.width,
  height: outer.height * inner.height,
});

/** The reverse of `rectWithin`: `rect` as fractions of `outer`. */
export const rectRelativeTo = (outer: Rect, rect: Rect): Rect => ({
  x: (rect.x - outer.x) / outer.width,
  y: (rect.y - outer.y) / outer.height,
  width: rect.width / outer.width,
  height: rect.height / outer.height,
});

/** The largest place of these proportions in the middle of `box`, a part of a canvas. The ratios are width over height. */
export function containedIn(box: Rect, ratio: number, canvasRatio: number): Rect {
  const excess = (ratio * box.height) / (canvasRatio * box.width);
  const [width, height] = [Math.min(1, excess), Math.min(1, 1 / excess)];
  return rectWithin(box, { x: (1 - width) / 2, y: (1 - height) / 2, width, height });
}

/** A frame in another size, at the same place between the canvas' edges. One that is too large for it is scaled down. */
export function resizedFrame(frame: Rect, wanted: Size): Rect {
  const excess = Math.max(1, wanted.width, wanted.height);
  const [width, height] = [wanted.width / excess, wanted.height / excess];
  const share = (start: number, length: number) => (length < 1 ? start / (1 - length) : 0.5);
  return {
    x: share(frame.x, frame.width) * (1 - width),
    y: share(frame.y, frame.height) * (1 - height),
    width,
    height,
  };
}

/** What two rectangles have in common. */
export function commonRect(a: Rect, b: Rect): Rect | undefined {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)];
  const width = Math.min(a.x + a.width, b.x + b.width) - x;
  const height = Math.min(a.y + a.height, b.y + b.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

const SAME_PLACE = 1e-6;

export function isWithin(part: Rect, whole: Rect): boolean {
  const common = commonRect(part, whole);
  return common !== undefined && rectsMatch(common, part, SAME_PLACE);
}

/** A part of a picture, and the part of a box that it is drawn into. */
export interface Sample {
  source: Rect;
  destination: Rect;
}

/** Width over height of a part of a picture. */
export const ratioOf = (picture: Size, crop: Rect): number =>
  (picture.width * crop.width) / (picture.height * crop.height);

/** How a picture comes into a box: whole, or cut to fill it, which keeps its middle or its right edge. */
export type Fit = "contain" | "cover" | "fill-right";

/** Brings the cropped picture into a box without distorting it. */
export function fitPicture(picture: Size, crop: Rect, boxRatio: number, fit: Fit): Sample {
  const ratio = ratioOf(picture, crop);
  if (fit === "contain") return { source: crop, destination: containedIn(FULL_SOURCE, ratio, boxRatio) };
  const middle = containedIn(FULL_SOURCE, boxRatio, ratio);
  const part = fit === "cover" ? middle : { ...middle, x: 1 - middle.width };
  return { source: rectWithin(crop, part), destination: FULL_SOURCE };
}

/** What a sample shows of `part` of its picture. */
export function sampleWithin({ source, destination }: Sample, part: Rect): Sample {
  const seen = commonRect(source, part) ?? { ...source, width: 0, height: 0 };
  return { source: seen, destination: rectWithin(destination, rectRelativeTo(source, seen)) };
}

/** Where the camera's picture sits; bounds are applied when it is drawn, not when it is read. */
export const webcamPlacementSchema = z.object({
  frame: regionRectSchema,
  source: regionRectSchema.optional(),
  cornerRadius: z.number().optional(),
  fit: z.enum(["cover", "contain"]).optional(),
  /** Width over height of the canvas that the frame was placed on. Absent: the edit's own. */
  canvasRatio: z.number().positive().optional(),
});
export type WebcamPlacement = z.infer<typeof webcamPlacementSchema>;

/** Of two whole numbers; 1 when both are 0. */
function greatestCommonDivisor(a: number, b: number): number {
  let [larger, smaller] = [Math.abs(a), Math.abs(b)];
  while (smaller > 0) [larger, smaller] = [smaller, larger % smaller];
  return larger || 1;
}

const LARGEST_RATIO_TERM = 64;

/** "16:9", or "1.78:1" where the reduced numbers would say nothing. */
export function formatRegionRatio(size: Size): string {
  const width = Math.round(size.width);
  const height = Math.round(size.height);
  if (!(width > 0 && height > 0)) return "—";
  const divisor = greatestCommonDivisor(width, height);
  const reduced = [width / divisor, height / divisor];
  return Math.max(...reduced) <= LARGEST_RATIO_TERM ? reduced.join(":") : `${(width / height).toFixed(2)}:1`;
}
