import type { ClipTemplate, ExportAspect } from "#model/clip.ts";
import { exportFramingFor } from "#model/exporting/exportCanvas.ts";
import type { Size } from "#model/geometry.ts";

/** The filters that bring the chart from its recorded shape to a template's. */

export const fitInside = ({ width, height }: Size): string[] => {
  // A picture that all but has the canvas's shape fills it: rounding must not leave a black line beside it.
  const sameShape = `lt(abs(a*${height}/${width}-1)\\,0.005)`;
  const scaledWidth = `if(${sameShape}\\,${width}\\,min(${width}\\,${height}*a))`;
  const scaledHeight = `if(${sameShape}\\,${height}\\,min(${height}\\,${width}/a))`;
  return [
    `scale=w='${scaledWidth}':h='${scaledHeight}'`,
    `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:color=black`,
  ];
};

/** The largest part of the canvas's proportions, against the right edge, where the chart's latest bars are. */
const rightHandPart = ({ width, height }: Size): string => {
  const cropWidth = `min(iw\\,ih*${width}/${height})`;
  const cropHeight = `min(ih\\,iw*${height}/${width})`;
  return `crop=w='${cropWidth}':h='${cropHeight}':x='iw-${cropWidth}':y='(ih-${cropHeight})/2'`;
};

/** A story keeps the chart's whole height, however narrow the framed part is. */
const rightHandColumn = ({ width, height }: Size): string => {
  const cropWidth = `min(iw\\,ih*${width}/${height})`;
  return `crop=w='${cropWidth}':h=ih:x='iw-${cropWidth}':y=0`;
};

export function chartShapeFilters(
  template: ClipTemplate,
  aspect: ExportAspect | undefined,
  recorded: Size,
  canvas: Size,
): string[] {
  // Original size among them. Filters that change nothing would still copy every frame.
  if (recorded.width === canvas.width && recorded.height === canvas.height) return [];
  const fit = fitInside(canvas);
  if (exportFramingFor(template) === "fit") return fit;
  return [template === "story" && !aspect ? rightHandColumn(canvas) : rightHandPart(canvas), ...fit];
}
