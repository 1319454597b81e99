import type { Rect, Size } from "#model/geometry.ts";
import { fractionalCrop } from "../programs/filterText.ts";

/** A box on the canvas in pixels. */
export interface PixelBox extends Size {
  x: number;
  y: number;
}

/** Sides are even, as subsampled colour needs them. */
export function rectToPixels(rect: Rect, canvas: Size): PixelBox {
  const nearestEven = (value: number) => Math.max(2, Math.round(value / 2) * 2);
  return {
    x: Math.round(rect.x * canvas.width),
    y: Math.round(rect.y * canvas.height),
    width: nearestEven(rect.width * canvas.width),
    height: nearestEven(rect.height * canvas.height),
  };
}

/** How a picture fills its box: "cover" cuts what hangs over, "contain" leaves transparent margins. */
export interface PictureFit {
  crop?: Rect;
  fit: "cover" | "contain";
  cornerRadius: number;
}

export function fitFilters(box: Size, { crop, fit }: PictureFit): string[] {
  const size = `${box.width}:${box.height}`;
  const scale = (mode: string) => `scale=w=${box.width}:h=${box.height}:force_original_aspect_ratio=${mode}`;
  const fitted =
    fit === "contain"
      ? [scale("decrease"), "format=yuva420p", `pad=${size}:(ow-iw)/2:(oh-ih)/2:color=0x00000000`]
      : [scale("increase"), `crop=${size}`];
  return [...(crop ? [fractionalCrop(crop)] : []), ...fitted, "setsar=1"];
}
