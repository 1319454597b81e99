/*
 * Measures the given elements and sends their rectangles when they differ from the last ones sent.
 * Requests from resizes, animations and callers gather in one animation frame, so asking often
 * costs little.
 */
import { OVERLAY_LINES } from "#contract/panels.ts";
import { tell } from "./elements.ts";

/**
 * Keeps two decimals, so a shift from 10 to 10.004 does not count as a change.
 */
const rounded = (value: number) => Math.round(value * 100) / 100;

/** Tells the core where the page draws something, so that every other pixel lets clicks through to the chart. */
export class PointerRects {
  private pending = false;
  private lastTold = "";

  constructor(private readonly elements: HTMLElement[]) {
    const observer = new ResizeObserver(() => this.report());
    for (const element of elements) observer.observe(element);
    for (const event of ["resize", "load", "animationend"]) addEventListener(event, () => this.report());
    this.report();
  }

  /** Measures after the next layout. */
  report(): void {
    if (this.pending) return;
    this.pending = true;
    requestAnimationFrame(() => {
      // Cleared before measuring, so that a request made from then on gets a frame of its own.
      this.pending = false;
      this.measure();
    });
  }

  private measure(): void {
    const rects = this.elements
      .map((element) => element.getBoundingClientRect())
      .filter(({ width, height }) => width > 0 && height > 0)
      .map(({ x, y, width, height }) => ({
        x: rounded(x),
        y: rounded(y),
        width: rounded(width),
        height: rounded(height),
      }));
    const text = JSON.stringify(rects);
    if (text === this.lastTold) return;
    this.lastTold = text;
    tell(OVERLAY_LINES.rect, rects);
  }
}
