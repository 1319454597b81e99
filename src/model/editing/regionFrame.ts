import type { RegionElement } from "../clip.ts";
import { containedIn, type Rect } from "../geometry.ts";

/** Where on the canvas a region shows: a part of the recording keeps its proportions in every shape. */
export const regionFrame = (
  { part, frame }: Pick<RegionElement, "part" | "frame">,
  /** Width over height of the framed recording. */
  recordedRatio: number,
  canvasRatio: number,
): Rect => (part ? containedIn(frame, (recordedRatio * part.width) / part.height, canvasRatio) : frame);
