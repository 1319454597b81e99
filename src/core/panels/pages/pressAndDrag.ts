/** Is told of one drag at a time, from the press to the first sign that the button was released. */
export interface DragListener {
  /** False when nothing can be dragged there. */
  begins(event: PointerEvent): boolean;
  moves(event: PointerEvent): void;
  ends(): void;
}

export function followDrags(surface: HTMLElement, { begins, moves, ends }: DragListener): void {
  let dragging = false;
  const end = () => {
    if (!dragging) return;
    dragging = false;
    ends();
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
