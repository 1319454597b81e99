import type { KeyboardEvent } from "react";
import { clamp } from "#model/clamp.ts";
import type { Rect } from "#model/geometry.ts";
import { ARROWS } from "../../ui/index.ts";

/** Of the stage or of the timeline. */
const STEP_FRACTION = 0.01;

export interface KeyStep {
  x: number;
  y: number;
  /** Shift is held: the far edge moves alone. */
  resizes: boolean;
}

/**
 * The keyboard's way to drag what has the focus: Alt with an arrow, for the arrows alone are the playhead's. The drag
 * lasts as long as the key is held. Call it in `onKeyDown`.
 */
export function keyDrag(event: KeyboardEvent, onStep: (step: KeyStep) => void, onEnd?: () => void): void {
  const arrow = event.altKey && ARROWS[event.key];
  if (!arrow) return;
  event.preventDefault();
  if (onEnd && !event.repeat) window.addEventListener("keyup", onEnd, { once: true, capture: true });
  onStep({ x: arrow[0] * STEP_FRACTION, y: arrow[1] * STEP_FRACTION, resizes: event.shiftKey });
}

/** It stays on the stage. */
export function steppedRect(rect: Rect, { x, y, resizes }: KeyStep): Rect {
  if (!resizes)
    return { ...rect, x: clamp(rect.x + x, 0, 1 - rect.width), y: clamp(rect.y + y, 0, 1 - rect.height) };
  return {
    ...rect,
    width: clamp(rect.width + x, STEP_FRACTION, 1 - rect.x),
    height: clamp(rect.height + y, STEP_FRACTION, 1 - rect.y),
  };
}
