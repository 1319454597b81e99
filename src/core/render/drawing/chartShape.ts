import type { ClipTemplate, ExportAspect } from "#model/clip.ts";
import { chartFit, haveSameShape } from "#model/exporting/chartPlace.ts";
import { evenDown } from "#model/exporting/exportCanvas.ts";
import type { Size } from "#model/geometry.ts";

/**
 * The filters that bring the chart from its recorded shape to a template's. One that changes nothing is left out: it
 * would still copy every frame.
 */

export function fitInside(picture: Size, { width, height }: Size): string[] {
  const shape = picture.width / picture.height;
  if (haveSameShape(shape, width / height)) return [`scale=${width}:${height}`];
  const scaledWidth = Math.round(Math.min(width, height * shape));
  const scaledHeight = Math.round(Math.min(height, width / shape));
  return [`scale=${scaledWidth}:${scaledHeight}`, `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:color=black`];
}

export function chartShapeFilters(
  template: ClipTemplate,
  aspect: ExportAspect | undefined,
  recorded: Size,
  canvas: Size,
): string[] {
  // The recording has the size of the canvas already, as in every export at the original size.
  if (recorded.width === canvas.width && recorded.height === canvas.height) return [];
  const proportion = canvas.width / canvas.height;
  if (chartFit({ template, aspect }, recorded.width / recorded.height, proportion) === "contain")
    return fitInside(recorded, canvas);
  // The largest part of the canvas's proportions, against the right edge, where the chart's latest bars are.
  const width = evenDown(Math.round(Math.min(recorded.width, recorded.height * proportion)));
  const height = evenDown(Math.round(Math.min(recorded.height, recorded.width / proportion)));
  const [x, y] = [recorded.width - width, (recorded.height - height) / 2];
  return [`crop=${width}:${height}:${x}:${y}`, `scale=${canvas.width}:${canvas.height}`];
}
