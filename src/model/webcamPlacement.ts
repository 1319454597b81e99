import { clamp } from "./clamp.ts";
import { FULL_SOURCE, type Rect, resizedFrame, type WebcamPlacement } from "./geometry.ts";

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

/** On any canvas a placed camera keeps its height, its proportions and its place between the edges. */
export function frameOnCanvas({ frame, canvasRatio: placedOn }: WebcamPlacement, canvasRatio: number): Rect {
  if (!placedOn || placedOn === canvasRatio) return frame;
  return resizedFrame(frame, { width: (frame.width * placedOn) / canvasRatio, height: frame.height });
}

/** The placement in force: the user's, else the default inset. */
export function resolveWebcamPlacement(
  placement: WebcamPlacement | undefined,
  canvasAspectRatio: number,
): Required<WebcamPlacement> {
  const canvasRatio =
    Number.isFinite(canvasAspectRatio) && canvasAspectRatio > 0 ? canvasAspectRatio : 16 / 9;
  const {
    source = FULL_SOURCE,
    fit = "cover",
    cornerRadius = DEFAULT_WEBCAM_INSET.cornerRadius,
  } = placement ?? {};
  return {
    frame: clampWebcamRect(
      placement ? frameOnCanvas(placement, canvasRatio) : defaultWebcamFrame(canvasRatio),
    ),
    source: clampWebcamRect(source, MINIMUM_SOURCE),
    cornerRadius: Number.isFinite(cornerRadius) ? clamp(cornerRadius, 0, 0.5) : 0,
    fit,
    canvasRatio,
  };
}
