import type { ClipTemplate, ExportAspect } from "#model/clip.ts";
import { effectiveRegion, exportFramingFor, resolveExportCanvas } from "#model/exportCanvas.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { fractionalCrop } from "../programs/filterText.ts";

/** The filters that bring the chart from its recorded shape to a template's. */

const fitInto = ({ width, height }: Size): string[] => {
  // A picture that all but has the canvas's shape fills it: rounding must not leave a black line beside it.
  const sameShape = `lt(abs(a*${height}/${width}-1)\\,0.005)`;
  const scaledWidth = `if(${sameShape}\\,${width}\\,min(${width}\\,${height}*a))`;
  const scaledHeight = `if(${sameShape}\\,${height}\\,min(${height}\\,${width}/a))`;
  return [
    `scale=w='${scaledWidth}':h='${scaledHeight}'`,
    `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:color=black`,
    "setsar=1",
    "format=yuv420p",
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
  aspect?: ExportAspect,
  canvas: Size | undefined = resolveExportCanvas(template, aspect),
): string[] {
  if (!canvas) return ["setsar=1", "format=yuv420p"];
  const fit = fitInto(canvas);
  if (exportFramingFor(template) === "fit") return fit;
  return [template === "story" && !aspect ? rightHandColumn(canvas) : rightHandPart(canvas), ...fit];
}

/** Cuts the capture region out of the recording; nothing when it frames all of it. */
export function regionCropFilters(region: Rect | undefined): string[] {
  const framed = effectiveRegion(region);
  return framed ? [fractionalCrop(framed)] : [];
}
