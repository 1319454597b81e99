import { CAPTURE_REGION_PRESETS, type CaptureRegionPreset, type RegionHandle } from "#contract/panels.ts";
import { LEAST_REGION_SIDE } from "#contract/requests.ts";
import { type Rect, rectsMatch, type Size } from "#model/geometry.ts";

/**
 * The region picker's arithmetic, in points from the source's top left corner. Nothing here fails: without a usable
 * source the answer is the empty rectangle.
 */

export interface Point {
  x: number;
  y: number;
}
export interface ShapeOptions {
  /** Width over height; absent leaves the shape free. */
  aspect?: number;
}

const CAPTURE_REGION_MIN_POINTS = 64;
const EMPTY_RECT: Rect = { x: 0, y: 0, width: 0, height: 0 };

const PRESETS: Record<CaptureRegionPreset, { label: string; aspect?: number }> = {
  full: { label: "Full window" },
  "desktop-16-9": { label: "Desktop 16:9", aspect: 16 / 9 },
  "mobile-9-16": { label: "Mobile 9:16", aspect: 9 / 16 },
  "square-1-1": { label: "Square 1:1", aspect: 1 },
};
export const PRESET_CHIPS = CAPTURE_REGION_PRESETS.map((id) => ({ id, label: PRESETS[id].label }));
export const presetAspect = (preset: CaptureRegionPreset): number | undefined => PRESETS[preset].aspect;

const clampNumber = (value: number, low: number, high: number): number =>
  Number.isFinite(value) ? Math.max(low, Math.min(value, high)) : low;

const isPositive = (value: number): boolean => Number.isFinite(value) && value > 0;
const isPositiveSize = ({ width, height }: Size): boolean => isPositive(width) && isPositive(height);
const isValidRegionRect = (rect: Rect): boolean =>
  isPositiveSize(rect) && Number.isFinite(rect.x) && Number.isFinite(rect.y);
const isAspect = (aspect: number | undefined): aspect is number => isPositive(aspect ?? 0);

const smallestSide = ({ width, height }: Size): number =>
  Math.max(1, Math.min(CAPTURE_REGION_MIN_POINTS, width, height));

const clampPointToSize = ({ x, y }: Point, size: Size): Point => {
  const { width, height } = isPositiveSize(size) ? size : EMPTY_RECT;
  return { x: clampNumber(x, 0, width), y: clampNumber(y, 0, height) };
};

/** Slides the rectangle back in; it shrinks only when it is larger than the source. */
function clampRectToSize(rect: Rect, size: Size): Rect {
  if (!isPositiveSize(size)) return EMPTY_RECT;
  const width = clampNumber(rect.width, 0, size.width);
  const height = clampNumber(rect.height, 0, size.height);
  return {
    x: clampNumber(rect.x, 0, size.width - width),
    y: clampNumber(rect.y, 0, size.height - height),
    width,
    height,
  };
}

const wholeOf = ({ width, height }: Size): Rect => ({ x: 0, y: 0, width, height });

/** The largest centred rectangle of this shape. */
function fitAspectRect(size: Size, aspect: number): Rect {
  if (!isPositiveSize(size) || !isAspect(aspect)) return EMPTY_RECT;
  const width = Math.min(size.width, size.height * aspect);
  const height = Math.min(size.height, size.width / aspect);
  return { x: (size.width - width) / 2, y: (size.height - height) / 2, width, height };
}

export function presetRegion(preset: CaptureRegionPreset, size: Size): Rect {
  if (!isPositiveSize(size)) return EMPTY_RECT;
  const aspect = presetAspect(preset);
  return aspect ? fitAspectRect(size, aspect) : wholeOf(size);
}

/** Gives the rectangle the preset's shape around its own centre; it grows only to keep the smallest size. */
export function applyRegionPreset(rect: Rect, preset: CaptureRegionPreset, size: Size): Rect {
  const aspect = presetAspect(preset);
  if (!aspect || !isPositiveSize(size) || !isValidRegionRect(rect)) return presetRegion(preset, size);
  const wished = Math.max(
    Math.min(rect.width, rect.height * aspect),
    smallestSide(size) * Math.max(1, aspect),
  );
  const fits = wished <= size.width && wished / aspect <= size.height;
  const { width, height } = fits ? { width: wished, height: wished / aspect } : fitAspectRect(size, aspect);
  const x = rect.x + (rect.width - width) / 2;
  const y = rect.y + (rect.height - height) / 2;
  return clampRectToSize({ x, y, width, height }, size);
}

export const moveRegionTo = (rect: Rect, x: number, y: number, size: Size): Rect =>
  clampRectToSize({ ...rect, x, y }, size);

/** The rectangle while one of its edges or corners follows the pointer; it stops at the smallest size, never flips. */
export function resizeRegion(
  base: Rect,
  handle: RegionHandle,
  pointer: Point,
  size: Size,
  { aspect }: ShapeOptions = {},
): Rect {
  if (!isPositiveSize(size)) return EMPTY_RECT;
  const min = smallestSide(size);
  const at = clampPointToSize(pointer, size);
  const resized = isAspect(aspect)
    ? resizeWithAspect(base, handle, at, size, min, aspect)
    : resizeFreely(base, handle, at, min);
  return clampRectToSize(resized, size);
}

function resizeFreely(base: Rect, handle: RegionHandle, pointer: Point, min: number): Rect {
  let { x: left, y: top } = base;
  let right = left + base.width;
  let bottom = top + base.height;
  if (handle.endsWith("w")) left = Math.min(pointer.x, right - min);
  if (handle.endsWith("e")) right = Math.max(pointer.x, left + min);
  if (handle.startsWith("n")) top = Math.min(pointer.y, bottom - min);
  if (handle.startsWith("s")) bottom = Math.max(pointer.y, top + min);
  return { x: left, y: top, width: right - left, height: bottom - top };
}

function resizeWithAspect(
  base: Rect,
  handle: RegionHandle,
  pointer: Point,
  size: Size,
  min: number,
  aspect: number,
): Rect {
  const [west, north] = [handle.endsWith("w"), handle.startsWith("n")];
  const minWidth = Math.max(min, min * aspect);
  // The opposite corner stays where it is.
  const anchor = { x: west ? base.x + base.width : base.x, y: north ? base.y + base.height : base.y };
  const roomAcross = west ? anchor.x : size.width - anchor.x;
  const roomDown = north ? anchor.y : size.height - anchor.y;
  const across = Math.abs(pointer.x - anchor.x);
  const down = Math.abs(pointer.y - anchor.y);
  const limited = (wished: number, largest: number) =>
    clampNumber(wished, Math.min(minWidth, largest), largest);

  if (handle === "e" || handle === "w") {
    const width = limited(across, Math.min(roomAcross, size.height * aspect));
    const height = width / aspect;
    return { x: west ? anchor.x - width : anchor.x, y: base.y + (base.height - height) / 2, width, height };
  }
  if (handle === "n" || handle === "s") {
    const width = limited(down * aspect, Math.min(roomDown * aspect, size.width));
    const height = width / aspect;
    return { x: base.x + (base.width - width) / 2, y: north ? anchor.y - height : anchor.y, width, height };
  }
  const width = limited(Math.max(across, down * aspect), Math.min(roomAcross, roomDown * aspect));
  const height = width / aspect;
  return { x: west ? anchor.x - width : anchor.x, y: north ? anchor.y - height : anchor.y, width, height };
}

/** A new rectangle from the press to the pointer. */
export function drawRegion(anchor: Point, pointer: Point, size: Size, options?: ShapeOptions): Rect {
  const from = clampPointToSize(anchor, size);
  const to = clampPointToSize(pointer, size);
  const handle: RegionHandle = `${to.y < from.y ? "n" : "s"}${to.x < from.x ? "w" : "e"}`;
  return resizeRegion({ ...from, width: 0, height: 0 }, handle, to, size, options);
}

/** The rectangle in fractions of the source; nothing when either is unusable. */
export function regionToFraction(rect: Rect, size: Size): Rect | undefined {
  if (!isPositiveSize(size) || !isValidRegionRect(rect)) return undefined;
  const inside = clampRectToSize(rect, size);
  const x = clampNumber(inside.x / size.width, 0, 1 - LEAST_REGION_SIDE);
  const y = clampNumber(inside.y / size.height, 0, 1 - LEAST_REGION_SIDE);
  return {
    x,
    y,
    width: clampNumber(inside.width / size.width, LEAST_REGION_SIDE, 1 - x),
    height: clampNumber(inside.height / size.height, LEAST_REGION_SIDE, 1 - y),
  };
}

/** A stored region over this source, inside it; nothing when it would be too small to take hold of. */
export function fractionToRegion(region: Rect, size: Size): Rect | undefined {
  const rect = clampRectToSize(
    {
      x: region.x * size.width,
      y: region.y * size.height,
      width: region.width * size.width,
      height: region.height * size.height,
    },
    size,
  );
  return rounded(Math.min(rect.width, rect.height)) >= smallestSide(size) ? rect : undefined;
}

const DRAWING_PRECISION = 100;
const rounded = (value: number) => Math.round(value * DRAWING_PRECISION) / DRAWING_PRECISION;

export const roundRegionRect = ({ x, y, width, height }: Rect): Rect => ({
  x: rounded(x),
  y: rounded(y),
  width: rounded(width),
  height: rounded(height),
});

export const regionRectEquals = (a: Rect, b: Rect): boolean => rectsMatch(a, b, 1 / DRAWING_PRECISION);

/** "1600 × 900 px (800 × 450 pt @2x)". */
export function formatRegionSize({ width, height }: Size, scaleFactor = 1): string {
  const scale = isPositive(scaleFactor) ? scaleFactor : 1;
  const text = (factor: number) => `${Math.round(width * factor)} × ${Math.round(height * factor)}`;
  return scale === 1 ? `${text(1)} px` : `${text(scale)} px (${text(1)} pt @${scale}x)`;
}
