/** One drag at a time: from the press to the first sign of its end. */
export interface DragListener {
  /** False when nothing can be dragged there. */
  begins(event: PointerEvent): boolean;
  moves(event: PointerEvent): void;
  /** `release` is absent when the drag was broken off. */
  ends(release: MouseEvent | undefined): void;
}

export function followDrags(surface: HTMLElement, { begins, moves, ends }: DragListener): void {
  let dragging = false;
  const end = (event: Event) => {
    if (!dragging) return;
    dragging = false;
    ends(event instanceof MouseEvent && event.type !== "pointercancel" ? event : undefined);
  };
  surface.addEventListener("pointerdown", (event) => {
    if (dragging || event.button !== 0 || !begins(event)) return;
    dragging = true;
    event.preventDefault();
    try {
      surface.setPointerCapture(event.pointerId);
    } catch {
      // The pointer is already gone; its end is heard below.
    }
  });
  surface.addEventListener("pointermove", (event) => {
    if (dragging) moves(event);
  });
  // The release of a captured pointer is not always reported.
  for (const type of ["pointerup", "pointercancel", "mouseup"]) document.addEventListener(type, end, true);
  addEventListener("blur", end);
}
