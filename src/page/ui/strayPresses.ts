const CONTROL = "button, a, label, [role='button']";

/**
 * A double click is meant for what its first press met. What came under the pointer in between is left alone:
 * the next entry of a list that moved up, or the Delete button of the screen that the first press opened.
 */
export function ignoreStrayPresses(): void {
  let met: Element | null = null;
  let stray = false;
  const ignore = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const listen = (type: "mousedown" | "click", hear: (event: MouseEvent) => void) =>
    window.addEventListener(type, hear, { capture: true });

  listen("mousedown", (press) => {
    const control = (press.target as Element).closest(CONTROL);
    stray = press.detail > 1 && control !== met;
    met = control;
    // Not even the focus: the next Space or Enter would press it.
    if (stray) ignore(press);
  });
  listen("click", (click) => {
    if (stray && click.detail > 1) ignore(click);
  });
}
