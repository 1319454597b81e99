import { clamp } from "#model/clamp.ts";
import { FULL_SOURCE, type Rect, type Size } from "#model/geometry.ts";
import {
  type ClipLayout,
  isMediaKind,
  LAYOUT_CANVAS,
  type LayoutAspect,
  type LayoutElement,
  type LayoutElementKind,
} from "#model/layouts/layout.ts";
import { clampRect, round4 } from "./layoutGeometry.ts";
import {
  DEFAULT_ELEMENT_CAPTION,
  defaultFontSizeFor,
  defaultRectFor,
  fontScaleBetween,
} from "./layoutTables.ts";

/** Operations on a layout. Each gives new records and leaves what it was given as it was. */

export const NEW_LAYOUT_BACKGROUND = "#08090b";
const BOLD_KINDS: readonly LayoutElementKind[] = ["symbol", "unrealizedPnl", "finalPnl"];

export const canvasSize = (aspect: LayoutAspect): Size => LAYOUT_CANVAS[aspect];
export const canvasRatio = (aspect: LayoutAspect): number =>
  LAYOUT_CANVAS[aspect].width / LAYOUT_CANVAS[aspect].height;

export const createId = (prefix: string): string => `${prefix}-${crypto.randomUUID()}`;

export function createLayout(aspect: LayoutAspect, name: string): ClipLayout {
  const now = new Date().toISOString();
  return {
    id: createId("layout"),
    name,
    aspect,
    background: NEW_LAYOUT_BACKGROUND,
    elements: [createElement("chart", aspect, [])],
    createdAt: now,
    updatedAt: now,
  };
}

/** A new element, on top of the existing ones and not exactly in the place of any of them. */
export function createElement(
  kind: LayoutElementKind,
  aspect: LayoutAspect,
  existing: readonly LayoutElement[],
): LayoutElement {
  const element = {
    id: createId("element"),
    kind,
    rect: placeClear(defaultRectFor(kind, aspect), existing),
    z: topZ(existing) + 1,
  };
  if (isMediaKind(kind)) {
    return { ...element, crop: { ...FULL_SOURCE }, fit: "cover", cornerRadius: kind === "webcam" ? 0.5 : 0 };
  }
  const label = DEFAULT_ELEMENT_CAPTION[kind];
  return {
    ...element,
    fontSize: defaultFontSizeFor(kind, aspect),
    // On the wide canvas this box stands at the right edge, where a long figure must grow to the left.
    align: kind === "finalPnl" && aspect === "desktop" ? "right" : "left",
    ...(label && { label }),
    ...(BOLD_KINDS.includes(kind) && { bold: true }),
    ...(kind === "text" && { text: "" }),
  };
}

const SAME_PLACE = 0.005;
const MAX_PLACING_MOVES = 12;

function placeClear(rect: Rect, existing: readonly LayoutElement[]): Rect {
  let candidate = rect;
  for (let move = 0; move < MAX_PLACING_MOVES; move++) {
    const taken = existing.some(
      (element) =>
        Math.abs(element.rect.x - candidate.x) < SAME_PLACE &&
        Math.abs(element.rect.y - candidate.y) < SAME_PLACE,
    );
    if (!taken) break;
    candidate = clampRect({ ...candidate, x: candidate.x + 0.02, y: candidate.y + 0.03 });
  }
  return candidate;
}

export function duplicateLayout(layout: ClipLayout, name: string): ClipLayout {
  const now = new Date().toISOString();
  return {
    ...layout,
    id: createId("layout"),
    name,
    elements: layout.elements.map((element) => ({ ...element, id: createId("element") })),
    createdAt: now,
    updatedAt: now,
  };
}

export const touchLayout = (layout: ClipLayout): ClipLayout => ({
  ...layout,
  updatedAt: new Date().toISOString(),
});

/**
 * The same design on another canvas: boxes keep their fractions, texts their size relative to the width. That is held to
 * bounds, so a text takes its size from the first of the earlier layouts in which it was as large.
 */
export function retargetAspect(
  layout: ClipLayout,
  aspect: LayoutAspect,
  earlier: readonly ClipLayout[] = [],
): ClipLayout {
  if (layout.aspect === aspect) return layout;
  const resize = (element: LayoutElement): LayoutElement => {
    for (const { aspect: from, elements } of [...earlier, layout]) {
      const size = elements.find(({ id }) => id === element.id)?.fontSize;
      if (size !== undefined && fontSizeOn(layout.aspect, from, size) === element.fontSize)
        return { ...element, fontSize: fontSizeOn(aspect, from, size) };
    }
    return element;
  };
  return { ...layout, aspect, elements: layout.elements.map(resize) };
}

const fontSizeOn = (aspect: LayoutAspect, before: LayoutAspect, size: number): number =>
  aspect === before ? size : round4(clamp(size * fontScaleBetween(before, aspect), 0.008, 0.4));

/** In the order in which an export draws them: of two with the same `z`, the later in the list lies on top. */
export const sortedByZ = (elements: readonly LayoutElement[]): LayoutElement[] =>
  elements.toSorted((a, b) => a.z - b.z);

export const topZ = (elements: readonly LayoutElement[]): number =>
  Math.max(0, ...elements.map((element) => element.z));

export function reorderElement(
  elements: readonly LayoutElement[],
  id: string,
  move: "front" | "back" | "forward" | "backward",
): LayoutElement[] {
  const ordered = sortedByZ(elements);
  const from = ordered.findIndex((element) => element.id === id);
  const last = ordered.length - 1;
  const to = { front: last, back: 0, forward: Math.min(last, from + 1), backward: Math.max(0, from - 1) }[
    move
  ];
  if (from < 0 || from === to) return [...elements];
  ordered.splice(to, 0, ...ordered.splice(from, 1));
  return ordered.map((element, index) => ({ ...element, z: index + 1 }));
}

/** For example "4 elements · 1 hidden". */
export function layoutSummary(layout: ClipLayout): string {
  const hidden = layout.elements.filter((element) => element.hidden).length;
  const shown = layout.elements.length - hidden;
  return `${shown} ${shown === 1 ? "element" : "elements"}${hidden ? ` · ${hidden} hidden` : ""}`;
}
