import type { TutorialPlacement } from "./tutorials.ts";

/** Places a tour's panel, and the spotlight on the element that it explains. All values are window pixels. */

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}
export type Size = Pick<Box, "width" | "height">;

const GAP = 14;
const MARGIN = 12;
const SPOTLIGHT_GROWTH = 5;

export function positionTutorial(
  target: Box,
  panel: Size,
  viewport: Size,
  preferred: TutorialPlacement = "top",
): { left: number; top: number; placement: TutorialPlacement } {
  const below = target.top + target.height + GAP;
  const above = target.top - panel.height - GAP;
  const fitsBelow = below + panel.height <= viewport.height - MARGIN;
  const fitsAbove = above >= MARGIN;
  const placement =
    preferred === "top"
      ? fitsAbove || !fitsBelow
        ? "top"
        : "bottom"
      : fitsBelow || !fitsAbove
        ? "bottom"
        : "top";
  const centred = target.left + target.width / 2 - panel.width / 2;
  return {
    left: Math.max(MARGIN, Math.min(centred, viewport.width - panel.width - MARGIN)),
    top: Math.max(
      MARGIN,
      Math.min(placement === "top" ? above : below, viewport.height - panel.height - MARGIN),
    ),
    placement,
  };
}

/** The target with a little room around it, cut inside the window. */
export function spotlight(target: Box, viewport: Size): Box {
  const edge = SPOTLIGHT_GROWTH;
  const left = Math.max(edge, target.left - edge);
  const top = Math.max(edge, target.top - edge);
  const right = Math.min(viewport.width - edge, target.left + target.width + edge);
  const bottom = Math.min(viewport.height - edge, target.top + target.height + edge);
  return { left, top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

const BOTTOM_ROOM = 20;

/** Whether the target has to be scrolled into view. Of a tall one, the upper part is enough, half a window high. */
export function needsScrolling(target: Box, viewport: Size): boolean {
  return (
    target.top < MARGIN ||
    target.top + Math.min(target.height, viewport.height / 2) > viewport.height - BOTTOM_ROOM ||
    target.left + target.width < 0 ||
    target.left > viewport.width
  );
}
