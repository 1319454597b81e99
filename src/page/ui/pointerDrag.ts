import type { PointerEvent as PressEvent } from "react";

interface DragMove {
  /** Pixels travelled since the press. */
  dx: number;
  dy: number;
  event: PointerEvent;
}

export interface PointerDrag {
  /** The drag begins once the pointer has travelled this far on one axis. */
  thresholdPx?: number;
  /** "x": only sideways travel passes the threshold. */
  axis?: "x";
  /** Captures the pointer in place of the pressed element, for a drag that moves that element within the page. */
  holder?: Element;
  onMove(move: DragMove): void;
  /** Once, at the release or when the system takes the pointer away. */
  onEnd?(moved: boolean): void;
}

/** Follows the pointer of a primary press until it lets go, wherever it goes. Call it in `onPointerDown`. */
export function startDrag(press: PressEvent, drag: PointerDrag): void {
  if (press.button !== 0) return;
  const { pointerId, clientX, clientY } = press;
  const { thresholdPx = 0, axis, holder = press.currentTarget } = drag;
  try {
    holder.setPointerCapture(pointerId);
  } catch {
    // The pointer is gone already. The listeners on the window work without a capture, too.
  }

  let moved = false;
  const ended = new AbortController();
  const follow = (type: "pointermove" | "pointerup" | "pointercancel", act: (event: PointerEvent) => void) =>
    window.addEventListener(type, (event) => event.pointerId === pointerId && act(event), {
      capture: true,
      signal: ended.signal,
    });
  const end = () => {
    ended.abort();
    drag.onEnd?.(moved);
  };
  follow("pointermove", (event) => {
    const [dx, dy] = [event.clientX - clientX, event.clientY - clientY];
    moved ||= Math.max(Math.abs(dx), axis === "x" ? 0 : Math.abs(dy)) >= thresholdPx;
    if (moved) drag.onMove({ dx, dy, event });
  });
  follow("pointerup", end);
  follow("pointercancel", end);
}
