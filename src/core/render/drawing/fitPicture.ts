import type { Fit, Rect, Size } from "#model/geometry.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { fractionalCrop } from "../programs/filterText.ts";
import { roundCorners } from "./corners.ts";

/** A box on the canvas in pixels. */
export interface PixelBox extends Size {
  x: number;
  y: number;
}

/** Width and height are even numbers, as colour is stored once for two pixels. */
export function rectToPixels(rect: Rect, canvas: Size): PixelBox {
  const nearestEven = (value: number) => Math.max(2, Math.round(value / 2) * 2);
  return {
    x: Math.round(rect.x * canvas.width),
    y: Math.round(rect.y * canvas.height),
    width: nearestEven(rect.width * canvas.width),
    height: nearestEven(rect.height * canvas.height),
  };
}

/** How a picture fills its box. "contain" leaves transparent margins. */
export interface PictureFit {
  crop?: Rect;
  fit: Fit;
  cornerRadius: number;
}

export function scaleToFit({ width, height }: Size, { crop, fit }: PictureFit): string[] {
  const scale = `scale=w=${width}:h=${height}:force_original_aspect_ratio`;
  const fitted =
    fit === "contain"
      ? [`${scale}=decrease:force_divisible_by=2`]
      : [`${scale}=increase`, `crop=${width}:${height}${fit === "fill-right" ? ":iw-ow" : ""}`];
  return [...(crop ? [fractionalCrop(crop)] : []), ...fitted];
}

/** Gives a scaled picture what is transparent about it: its margins and its corners. */
export function finishFit(
  graph: FilterGraph,
  scaled: string,
  box: Size,
  { fit, cornerRadius }: PictureFit,
): string {
  const margins = ["format=yuva420p", `pad=${box.width}:${box.height}:(ow-iw)/2:(oh-ih)/2:color=0x00000000`];
  const filled = graph.chain([scaled], ["setsar=1", ...(fit === "contain" ? margins : [])]);
  return roundCorners(graph, filled, box, cornerRadius, fit);
}

/**
 * Lays one picture over another. The format is named, as ffmpeg might else take the picture through RGB and change its
 * colours. Were the upper picture's last frame to stay, every frame of the lower one would be copied into new memory.
 */
export const layOver = (
  graph: FilterGraph,
  below: string,
  above: string,
  { x, y }: { x: number | string; y: number },
): string => graph.chain([below, above], [`overlay=x=${x}:y=${y}:format=yuv420:eof_action=pass`]);
