import { type MouseEvent, type PointerEvent, useRef } from "react";

/** How long presses are ignored after the page has moved the button under the pointer: they may have begun before. */
const TAKEN_IN_MS = 500;

/**
 * The handlers of a button whose press cannot be taken back. They ignore presses that were meant for something else: the
 * second press of a double click, and one on a button that the page has just brought under a resting pointer.
 */
export function useDeliberatePress(act: () => void) {
  const slidUnder = useRef(-Infinity);
  return {
    onPointerEnter({ pointerType, timeStamp }: PointerEvent) {
      if (pointerType === "mouse") slidUnder.current = timeStamp;
    },
    // When the hand moves the pointer onto the button, the browser reports both events with the same time.
    onPointerMove({ timeStamp }: PointerEvent) {
      if (timeStamp === slidUnder.current) slidUnder.current = -Infinity;
    },
    onClick({ detail, timeStamp }: MouseEvent) {
      if (detail < 2 && timeStamp - slidUnder.current > TAKEN_IN_MS) act();
    },
  };
}
