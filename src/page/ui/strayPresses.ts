const CONTROL = "button, a, label, [role='button']";
/** How far a resting hand trembles. */
const TREMBLE_PX = 8;
/** For what follows from the user's own doing to come to rest. */
const SETTLE_MS = 500;

interface Meeting {
  control: Element;
  x: number;
  y: number;
}

/**
 * A press is meant for what the pointer met. What came under it by itself is left alone: the next entry of a list that
 * moved, or on a double click the Delete button of the screen that its first press opened.
 */
export function ignoreStrayPresses(): void {
  let met: Meeting | undefined;
  let pressed: Element | null = null;
  let stray = false;
  let settling: ReturnType<typeof setTimeout> | undefined;

  const meet = (target: Element | null, x: number, y: number) => {
    const control = target?.closest(CONTROL);
    met = control ? { control, x, y } : undefined;
  };
  const hasSlippedAway = (x: number, y: number): boolean =>
    met?.control.isConnected === true &&
    Math.hypot(x - met.x, y - met.y) < TREMBLE_PX &&
    !covers(met.control.getBoundingClientRect(), met);
  const ignore = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const listen = <Type extends keyof WindowEventMap>(
    type: Type,
    hear: (event: WindowEventMap[Type]) => void,
  ) => window.addEventListener(type, hear, { capture: true });

  let pointer = { x: 0, y: 0 };
  listen("mousemove", ({ target, clientX: x, clientY: y }) => {
    pointer = { x, y };
    if (!hasSlippedAway(x, y)) meet(target as Element, x, y);
  });
  // What scrolls, or follows on a key or a press, moves under the pointer for a reason that its user knows.
  const settle = () => {
    const { x, y } = pointer;
    met = undefined;
    clearTimeout(settling);
    const look = () => {
      // A pointer that has gone on has met something else since.
      if (Math.hypot(pointer.x - x, pointer.y - y) < TREMBLE_PX)
        meet(document.elementFromPoint(pointer.x, pointer.y), pointer.x, pointer.y);
    };
    settling = setTimeout(look, SETTLE_MS);
  };
  listen("scroll", settle);
  listen("keydown", settle);
  listen("mousedown", (press) => {
    const control = (press.target as Element).closest(CONTROL);
    const hasSlippedUnder =
      control !== null && control !== met?.control && hasSlippedAway(press.clientX, press.clientY);
    stray = press.detail > 1 ? control !== pressed : hasSlippedUnder;
    // Not even the focus: the next Space or Enter would press it.
    if (stray) ignore(press);
    else pressed = control;
    // Whoever presses again after that means it.
    settle();
  });
  listen("click", (click) => {
    if (stray && click.detail > 0) ignore(click);
  });
}

const covers = ({ left, top, right, bottom }: DOMRect, { x, y }: Meeting): boolean =>
  x >= left && x <= right && y >= top && y <= bottom;
