import type { ClipTemplate, ExportAspect } from "#model/clip.ts";
import { evenDown, exportFramingFor } from "#model/exporting/exportCanvas.ts";
import type { Size } from "#model/geometry.ts";

/**
 * The filters that bring the chart from its recorded shape to a template's. One that changes nothing is left out: it
 * would still copy every frame.
 */

export function fitInside(picture: Size, { width, height }: Size): string[] {
  const shape = picture.width / picture.height;
  const scaledWidth = Math.round(Math.min(width, height * shape));
  const scaledHeight = Math.round(Math.min(height, width / shape));
  const scale = `scale=${scaledWidth}:${scaledHeight}`;
  return scaledWidth === width && scaledHeight === height
    ? [scale]
    : [scale, `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:color=black`];
}

export function chartShapeFilters(
  template: ClipTemplate,
  aspect: ExportAspect | undefined,
  recorded: Size,
  canvas: Size,
): string[] {
  // Also every export at the original size.
  if (recorded.width === canvas.width && recorded.height === canvas.height) return [];
  if (exportFramingFor(template) === "fit") return fitInside(recorded, canvas);
  // The largest part of the canvas's proportions, against the right edge, where the chart's latest bars are.
  const proportion = canvas.width / canvas.height;
  const width = evenDown(Math.round(Math.min(recorded.width, recorded.height * proportion)));
  const height = evenDown(Math.round(Math.min(recorded.height, recorded.width / proportion)));
  // A story keeps the chart's whole height, however narrow the framed part is.
  const part = { width, height: template === "story" && !aspect ? recorded.height : height };
  const [x, y] = [recorded.width - part.width, (recorded.height - part.height) / 2];
  return [`crop=${part.width}:${part.height}:${x}:${y}`, ...fitInside(part, canvas)];
}
