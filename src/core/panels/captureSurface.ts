import type { CaptureSource } from "#contract/capture.ts";
import type { Bounds, Display } from "#desktop/shell.ts";
import { holds } from "./panelWindow.ts";

/** The part of the screen that a source covers, in points. */
export interface CaptureSurface {
  bounds: Bounds;
  scaleFactor?: number;
  displayId?: number;
}

type ScreenDisplay = Pick<Display, "id" | "bounds" | "scaleFactor">;
type Placed = Pick<CaptureSource, "kind" | "bounds" | "displayId">;

const isUsable = ({ x, y, width, height }: Bounds): boolean =>
  [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;

function surfaceForSource(source: Placed, displays: ScreenDisplay[]): CaptureSurface | undefined {
  const matched = displays.find(({ id }) => id === source.displayId);
  const whole = (display: ScreenDisplay): CaptureSurface => ({
    bounds: { ...display.bounds },
    scaleFactor: display.scaleFactor,
    displayId: display.id,
  });
  if (matched && source.kind === "screen") return whole(matched);
  if (!isUsable(source.bounds)) return matched && whole(matched);
  const host = matched ?? displays.find(({ bounds }) => holds(bounds, centreOf(source.bounds)));
  return { bounds: { ...source.bounds }, scaleFactor: host?.scaleFactor, displayId: host?.id };
}

const centreOf = ({ x, y, width, height }: Bounds) => ({ x: x + width / 2, y: y + height / 2 });

/** The Windows helper tells bounds in physical pixels, and numbers the displays in another way than the desktop does. */
export function surfaceForNativeSource(
  source: Placed,
  displays: ScreenDisplay[],
  platform: string,
  physicalToPoints: (rect: Bounds) => Bounds,
): CaptureSurface | undefined {
  const usable = displays.filter(({ bounds }) => isUsable(bounds));
  if (platform !== "win32") return surfaceForSource(source, usable);
  if (!isUsable(source.bounds)) return undefined;
  return surfaceForSource({ kind: source.kind, bounds: physicalToPoints(source.bounds) }, usable);
}

/** The largest part of a window that one display shows, from the window's own corner; all of it where none does. */
export function partInSight(window: Bounds, displays: ScreenDisplay[]): Bounds {
  const parts = displays.map(({ bounds }) => {
    const [left, top] = [bounds.x - window.x, bounds.y - window.y];
    const [x, y] = [Math.max(0, left), Math.max(0, top)];
    const width = Math.min(window.width, left + bounds.width) - x;
    return { x, y, width, height: Math.min(window.height, top + bounds.height) - y };
  });
  const [largest] = parts.filter(isUsable).sort((a, b) => b.width * b.height - a.width * a.height);
  return largest ?? { ...window, x: 0, y: 0 };
}
