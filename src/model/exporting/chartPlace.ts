import type { ListedClip, PictureShape } from "../clip.ts";
import {
  FULL_SOURCE,
  fitPicture,
  type Rect,
  ratioOf,
  rectWithin,
  type Sample,
  type Size,
} from "../geometry.ts";
import type { LayoutAspect } from "../layouts/layout.ts";
import { effectiveRegion, exportFramingFor, layoutCanvas, resolveExportCanvas } from "./exportCanvas.ts";

/** Where the chart lies in an export. Ratios are width over height; the recorded one is that of the framed recording. */

export const framedRatio = (recorded: Size, region: Rect | undefined): number =>
  ratioOf(recorded, effectiveRegion(region) ?? FULL_SOURCE);

export const recordedRatioOf = ({ recordedSize, region }: ListedClip): number =>
  framedRatio(recordedSize ?? { width: 16, height: 9 }, region);

/** Proportions that differ by less are the same: whole pixels rarely have exactly those of a canvas. */
const ROUNDING = 0.005;

export const haveSameShape = (ratio: number, other: number): boolean =>
  Math.abs(ratio / other - 1) < ROUNDING;

/** "fill-right" cuts off what the canvas has no room for, and keeps the chart's right edge. */
export function chartFit(
  { template, aspect }: PictureShape,
  recordedRatio: number,
  canvasRatio: number,
): "contain" | "fill-right" {
  if (exportFramingFor(template) === "fit") return "contain";
  // A story keeps the chart's whole height, however narrow the framed part is.
  const isNarrow = recordedRatio < canvasRatio && !haveSameShape(recordedRatio, canvasRatio);
  return template === "story" && !aspect && isNarrow ? "contain" : "fill-right";
}

export interface ChartPlace extends Sample {
  canvasRatio: number;
}

/** The part of the framed recording that shows, and its place on the canvas. */
export function chartIn(picture: PictureShape, recordedRatio: number): ChartPlace {
  const { template, aspect, recording = FULL_SOURCE } = picture;
  const recorded = { width: recordedRatio * recording.width, height: recording.height };
  const ratio = recorded.width / recorded.height;
  const canvas = resolveExportCanvas(template, aspect);
  const canvasRatio = canvas ? canvas.width / canvas.height : ratio;
  const fit = chartFit(picture, ratio, canvasRatio);
  const { source, destination } = fitPicture(recorded, FULL_SOURCE, canvasRatio, fit);
  return { canvasRatio, source: rectWithin(recording, source), destination };
}

/** Width over height of an export: through the layout or, without one, in this picture. */
export function canvasRatioOf(
  layout: { aspect: LayoutAspect } | undefined,
  picture: PictureShape,
  recordedRatio: number,
): number {
  if (!layout) return chartIn(picture, recordedRatio).canvasRatio;
  const { width, height } = layoutCanvas(layout.aspect);
  return width / height;
}
