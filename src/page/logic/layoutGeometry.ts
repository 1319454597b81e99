import { clamp } from "#model/clamp.ts";
import type { Rect } from "#model/geometry.ts";

/** How boxes move, resize and snap on the layout canvas. All values are fractions of the canvas. */

export const MIN_ELEMENT_SIZE = 0.03;
/** In pixels of the canvas on screen. */
export const SNAP_THRESHOLD_PX = 7;
export const NUDGE_STEP = 0.004;
export const NUDGE_STEP_LARGE = 0.02;

export type ResizeHandle = "nw" | "n" | "ne" | "e" | "se" | "s" | "sw" | "w";
type Edge = "w" | "e" | "n" | "s";
type Axis = "x" | "y";

export interface SnapGuide {
  orientation: "vertical" | "horizontal";
  position: number;
}

export interface SnapResult {
  rect: Rect;
  /** The vertical guide first. */
  guides: SnapGuide[];
}

export const round4 = (value: number): number => Math.round(value * 10_000) / 10_000;

const roundRect = ({ x, y, width, height }: Rect): Rect => ({
  x: round4(x),
  y: round4(y),
  width: round4(width),
  height: round4(height),
});

/** Keeps the size, if it is not too small, and moves the box back inside. */
export function moveInside(rect: Rect, smallest: number): Rect {
  const width = clamp(rect.width, smallest, 1);
  const height = clamp(rect.height, smallest, 1);
  return { x: clamp(rect.x, 0, 1 - width), y: clamp(rect.y, 0, 1 - height), width, height };
}

export const clampRect = (rect: Rect): Rect => roundRect(moveInside(rect, MIN_ELEMENT_SIZE));

/** The box after its handle was dragged by `dx`, `dy` from where the drag began. */
export function resizeRect(start: Rect, handle: ResizeHandle, dx: number, dy: number): Rect {
  let rect = start;
  for (const edge of draggedEdges(handle)) rect = moveEdge(rect, edge, isHorizontal(edge) ? dx : dy);
  return roundRect(rect);
}

const EDGES: readonly Edge[] = ["w", "e", "n", "s"];
const draggedEdges = (handle: ResizeHandle) => EDGES.filter((edge) => handle.includes(edge));
const isHorizontal = (edge: Edge) => edge === "w" || edge === "e";

function moveEdge(rect: Rect, edge: Edge, shift: number): Rect {
  const [start, size] = isHorizontal(edge) ? (["x", "width"] as const) : (["y", "height"] as const);
  if (edge === "e" || edge === "s") {
    return { ...rect, [size]: clamp(rect[size] + shift, MIN_ELEMENT_SIZE, 1 - rect[start]) };
  }
  const farEdge = rect[start] + rect[size];
  const moved = clamp(rect[start] + shift, 0, farEdge - MIN_ELEMENT_SIZE);
  return { ...rect, [start]: moved, [size]: farEdge - moved };
}

/** Start, centre and end of the canvas and of every other box. */
function edgeTargets(others: readonly Rect[], axis: Axis): number[] {
  return [0, 0.5, 1, ...others.flatMap((rect) => lines(rect, axis))];
}

function lines(rect: Rect, axis: Axis): [start: number, centre: number, end: number] {
  const start = rect[axis];
  const size = axis === "x" ? rect.width : rect.height;
  return [start, start + size / 2, start + size];
}

const ROUNDING_NOISE = 1e-9;

/** The nearest target within the tolerance; the first pair tried wins a tie. */
function bestSnap(
  candidates: readonly number[],
  targets: readonly number[],
  tolerance: number,
): { shift: number; position: number } | undefined {
  let best: { shift: number; position: number } | undefined;
  for (const candidate of candidates) {
    for (const position of targets) {
      const shift = position - candidate;
      const distance = Math.abs(shift);
      if (distance > tolerance + ROUNDING_NOISE) continue;
      if (!best || distance < Math.abs(best.shift) - ROUNDING_NOISE) best = { shift, position };
    }
  }
  return best;
}

export function snapMovedRect(
  rect: Rect,
  others: readonly Rect[],
  toleranceX: number,
  toleranceY: number,
): SnapResult {
  const x = bestSnap(lines(rect, "x"), edgeTargets(others, "x"), toleranceX);
  const y = bestSnap(lines(rect, "y"), edgeTargets(others, "y"), toleranceY);
  return {
    rect: clampRect({ ...rect, x: rect.x + (x?.shift ?? 0), y: rect.y + (y?.shift ?? 0) }),
    guides: [
      ...(x ? [{ orientation: "vertical" as const, position: x.position }] : []),
      ...(y ? [{ orientation: "horizontal" as const, position: y.position }] : []),
    ],
  };
}

/** Only the edges that the handle drags snap; centres never do. */
export function snapResizedRect(
  rect: Rect,
  handle: ResizeHandle,
  others: readonly Rect[],
  toleranceX: number,
  toleranceY: number,
): SnapResult {
  let snapped = rect;
  const guides: SnapGuide[] = [];
  for (const edge of draggedEdges(handle)) {
    const horizontal = isHorizontal(edge);
    const axis = horizontal ? "x" : "y";
    const [start, , end] = lines(snapped, axis);
    const edgeAt = edge === "w" || edge === "n" ? start : end;
    const snap = bestSnap([edgeAt], edgeTargets(others, axis), horizontal ? toleranceX : toleranceY);
    if (!snap) continue;
    snapped = moveEdge(snapped, edge, snap.shift);
    guides.push({ orientation: horizontal ? "vertical" : "horizontal", position: snap.position });
  }
  return { rect: clampRect(snapped), guides };
}
