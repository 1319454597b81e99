import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { describeError } from "#core/common/index.ts";
import type { Bounds, Display, Point } from "#desktop/shell.ts";
import { isRecord } from "#model/isRecord.ts";

/** Where the status pill may stand: always within reach, and where the trader left it. */

/** How much of the window must lie on one display so that it can be taken hold of. */
const OVERLAY_MIN_VISIBLE_WIDTH = 140;
const OVERLAY_MIN_VISIBLE_HEIGHT = 32;
const OVERLAY_DEFAULT_MARGIN = 18;

/** The work areas of the displays, the primary one first. */
export const displayAreas = (displays: Display[]): Bounds[] =>
  displays
    .map(({ workArea }) => workArea)
    .filter(({ x, y, width, height }) => [x, y, width, height].every(Number.isFinite));

const overlap = (from: number, length: number, otherFrom: number, otherLength: number): number =>
  Math.max(0, Math.min(from + length, otherFrom + otherLength) - Math.max(from, otherFrom));

const overlapWith = (rect: Bounds, area: Bounds) => ({
  width: overlap(rect.x, rect.width, area.x, area.width),
  height: overlap(rect.y, rect.height, area.y, area.height),
});

const neededOf = ({ width, height }: Bounds) => ({
  width: Math.min(OVERLAY_MIN_VISIBLE_WIDTH, width),
  height: Math.min(OVERLAY_MIN_VISIBLE_HEIGHT, height),
});

export function isOverlayReachable(rect: Bounds, areas: Bounds[]): boolean {
  const needed = neededOf(rect);
  return areas.some((area) => {
    const { width, height } = overlapWith(rect, area);
    return width >= needed.width && height >= needed.height;
  });
}

function surfaceOn(area: Bounds, rect: Bounds): number {
  const { width, height } = overlapWith(rect, area);
  return width * height;
}

/** The display that shows most of the rectangle. */
const areaBeneath = (rect: Bounds, areas: Bounds[]): Bounds | undefined =>
  areas.toSorted((one, other) => surfaceOn(other, rect) - surfaceOn(one, rect))[0];

const clamped = (value: number, low: number, high: number) =>
  Math.round(Math.max(low, Math.min(value, high)));

/** One that is too large starts in the display's own corner. */
const wholeOn = (area: Bounds, rect: Bounds): Point => ({
  x: clamped(rect.x, area.x, area.x + area.width - rect.width),
  y: clamped(rect.y, area.y, area.y + area.height - rect.height),
});

/** The nearest position at which the whole rectangle lies on the display that shows most of it. */
export const clampOverlayIntoView = (rect: Bounds, areas: Bounds[]): Point =>
  wholeOn(areaBeneath(rect, areas) ?? rect, rect);

/** The same on the display of its upper left corner, so that a pill that grows stays on its display. */
export function wholeInView(rect: Bounds, areas: Bounds[]): Point {
  const corner = { ...rect, width: 1, height: 1 };
  const area = areas.find((candidate) => surfaceOn(candidate, corner) > 0);
  return area ? wholeOn(area, rect) : clampOverlayIntoView(rect, areas);
}

/** In the top right corner. */
export const defaultOverlayPosition = (area: Bounds, width: number): Point => ({
  x: Math.round(area.x + area.width - width - OVERLAY_DEFAULT_MARGIN),
  y: Math.round(area.y + OVERLAY_DEFAULT_MARGIN),
});

export interface OverlayPosition {
  /** Absent when nobody has chosen a place, or the file names no usable one. */
  at?: Point;
  collapsed: boolean;
}

export function readOverlayPosition(path: string): OverlayPosition {
  try {
    const stored: unknown = JSON.parse(readFileSync(path, "utf8"));
    if (!isRecord(stored)) return { collapsed: false };
    const { x, y } = stored;
    const usable = typeof x === "number" && typeof y === "number" && Number.isFinite(x + y);
    return {
      ...(usable && { at: { x: Math.round(x), y: Math.round(y) } }),
      collapsed: stored.collapsed === true,
    };
  } catch {
    return { collapsed: false };
  }
}

export function writeOverlayPosition(path: string, { at, collapsed }: OverlayPosition): void {
  try {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, `${JSON.stringify({ ...at, collapsed })}\n`);
  } catch (error) {
    console.warn(`Velmora could not remember the overlay position: ${describeError(error)}`);
  }
}
