import { clamp } from "#model/clamp.ts";
import { EDIT_EPSILON, roundSeconds } from "#model/editing/outputTime.ts";
import { MIN_REGION_FRACTION } from "#model/editing/pinnedRegion.ts";
import { MIN_ELEMENT_SECONDS } from "#model/editing/withinRecording.ts";
import type { Rect, WebcamPlacement } from "#model/geometry.ts";
import { clampWebcamRect } from "#model/webcamPlacement.ts";
import type { ElementRange, RegionElement, TextElement, TextStyle } from "./document.ts";

/** The limits that every value of the document keeps, and the functions that bring a value within them. */

export const MIN_FONT_SIZE = 0.02;
export const MAX_FONT_SIZE = 0.4;
const MIN_WEBCAM_CROP_FRACTION = 0.05;

export const DEFAULT_TEXT_STYLE: TextStyle = {
  color: "#ffffff",
  backgroundColor: "rgba(0, 0, 0, 0.55)",
  fontFamily: "Inter",
  fontWeight: "bold",
  fontSize: 0.055,
};

export const DEFAULT_REGION_STYLE: RegionElement["style"] = {
  cornerRadius: 0.08,
  shadow: false,
  borderColor: "transparent",
  borderWidth: 0,
};

const within = (value: number | undefined, least: number, most: number, fallback: number): number =>
  Number.isFinite(value) ? roundSeconds(clamp(value!, least, most)) : fallback;

const clampFraction = (value: number | undefined, fallback: number) => within(value, 0, 1, fallback);

export const sanitizeStyle = (style: Partial<TextStyle>): Required<TextStyle> => ({
  color: style.color?.trim() || DEFAULT_TEXT_STYLE.color,
  backgroundColor: style.backgroundColor?.trim() || DEFAULT_TEXT_STYLE.backgroundColor,
  fontFamily: style.fontFamily?.trim() || DEFAULT_TEXT_STYLE.fontFamily,
  fontWeight: style.fontWeight ?? DEFAULT_TEXT_STYLE.fontWeight,
  fontSize: within(style.fontSize, MIN_FONT_SIZE, MAX_FONT_SIZE, DEFAULT_TEXT_STYLE.fontSize),
});

export const sanitizePosition = (point: Partial<TextElement["position"]> = {}): TextElement["position"] => ({
  x: clampFraction(point.x, 0.5),
  y: clampFraction(point.y, 0.88),
});

const isFiniteRect = ({ x, y, width, height }: Rect) => [x, y, width, height].every(Number.isFinite);

/** The part of the rectangle that lies on the canvas; none when that is too small. */
export function sanitizeRect(rect: Rect): Rect | undefined {
  if (!isFiniteRect(rect)) return undefined;
  const x = clampFraction(rect.x, 0);
  const y = clampFraction(rect.y, 0);
  const width = clampFraction(Math.min(rect.width, 1 - x), 0);
  const height = clampFraction(Math.min(rect.height, 1 - y), 0);
  return Math.min(width, height) < MIN_REGION_FRACTION ? undefined : { x, y, width, height };
}

/** A stored box within the limits. Merges in libraries up to schema 4 may hold boxes that are too small. */
export const keptRect = (rect: Rect): Rect =>
  sanitizeRect(rect) ?? clampWebcamRect(rect, MIN_REGION_FRACTION);

export function sanitizePlacement(placement: WebcamPlacement | undefined): WebcamPlacement | undefined {
  if (!placement || !isFiniteRect(placement.frame)) return undefined;
  const { frame, source, cornerRadius, fit, canvasRatio } = placement;
  return {
    frame: clampWebcamRect(frame),
    ...(source && isFiniteRect(source) && { source: clampWebcamRect(source, MIN_WEBCAM_CROP_FRACTION) }),
    ...(Number.isFinite(cornerRadius) && { cornerRadius: clamp(cornerRadius!, 0, 0.5) }),
    ...(fit && { fit }),
    ...(canvasRatio && { canvasRatio }),
  };
}

/** Why an element cannot have this range, if so. */
export function validateElementRange(range: ElementRange, duration: number): string | undefined {
  const { startSeconds, endSeconds } = range;
  if (!Number.isFinite(startSeconds) || !Number.isFinite(endSeconds))
    return "The element needs a start and an end time.";
  if (startSeconds < -EDIT_EPSILON) return "An element cannot start before the recording does.";
  if (endSeconds > duration + EDIT_EPSILON) return "An element cannot run past the end of the recording.";
  if (endSeconds - startSeconds < MIN_ELEMENT_SECONDS - EDIT_EPSILON)
    return "An element must be on screen for at least 0.2s.";
  return undefined;
}
