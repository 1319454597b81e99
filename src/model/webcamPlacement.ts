import { clamp } from "./clamp.ts";
import { FULL_SOURCE, type Rect, type WebcamPlacement } from "./geometry.ts";

/** Where the camera's picture sits on a canvas. The editor's previews and the export place it by the same numbers. */

/** A circle in the upper left corner; its height is a fraction of the canvas height. */
const DEFAULT_WEBCAM_INSET = { x: 0.045, y: 0.045, height: 0.22, cornerRadius: 0.5 } as const;

const MINIMUM_FRAME = 0.02;
const MINIMUM_SOURCE = 0.05;

/** The default frame, square on a canvas of this width-to-height ratio. */
function defaultWebcamFrame(canvasRatio: number): Rect {
  const { x, y, height } = DEFAULT_WEBCAM_INSET;
  return { x, y, width: height / canvasRatio, height };
}

export function clampWebcamRect(rect: Rect, minimum = MINIMUM_FRAME): Rect {
  const side = (value: number) => (Number.isFinite(value) ? clamp(value, minimum, 1) : minimum);
  const width = side(rect.width);
  const height = side(rect.height);
  const edge = (value: number, room: number) =>
    Number.isFinite(value) ? Math.min(Math.max(0, value), room) : 0;
  return { x: edge(rect.x, 1 - width), y: edge(rect.y, 1 - height), width, height };
}

/** The placement in force: the user's, else the default inset. */
export function resolveWebcamPlacement(
  placement: Partial<WebcamPlacement> = {},
  canvasAspectRatio: number,
): Required<WebcamPlacement> {
  const canvasRatio =
    Number.isFinite(canvasAspectRatio) && canvasAspectRatio > 0 ? canvasAspectRatio : 16 / 9;
  const { frame = defaultWebcamFrame(canvasRatio), source = FULL_SOURCE, fit = "cover" } = placement;
  const { cornerRadius = DEFAULT_WEBCAM_INSET.cornerRadius } = placement;
  return {
    frame: clampWebcamRect(frame),
    source: clampWebcamRect(source, MINIMUM_SOURCE),
    cornerRadius: Number.isFinite(cornerRadius) ? clamp(cornerRadius, 0, 0.5) : 0,
    fit,
  };
}
