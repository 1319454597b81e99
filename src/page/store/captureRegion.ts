import { type CaptureRegion, captureRegionSchema } from "#model/captureRegion.ts";
import { isWholeFrame } from "#model/exporting/exportCanvas.ts";
import { boundedRectSchema, formatRegionRatio, type Rect, type Size } from "#model/geometry.ts";

/** The part of a capture source that becomes the clip, in fractions of the source. */

const ROUNDING_SLACK = 0.0001;

const regionSchema = captureRegionSchema
  .extend(boundedRectSchema.shape)
  .refine(({ x, y, width, height }) => Math.max(x + width, y + height) <= 1 + ROUNDING_SLACK);

export const parseCaptureRegion = (value: unknown): CaptureRegion | undefined =>
  regionSchema.safeParse(value).data;

/** In the units of the source's bounds; none without usable bounds. */
function captureRegionSize(region: Rect, bounds: Size | undefined): Size | undefined {
  const usable = (side: number | undefined) => side !== undefined && Number.isFinite(side) && side > 0;
  if (!bounds || !usable(bounds.width) || !usable(bounds.height)) return;
  return {
    width: Math.round(region.width * bounds.width),
    height: Math.round(region.height * bounds.height),
  };
}

const percent = (fraction: number) => `${Math.round(fraction * 100)}%`;

const formatCaptureRegionPercent = ({ width, height }: Rect): string =>
  `${percent(width)} × ${percent(height)} of the source`;

export interface CaptureRegionSummary {
  title: string;
  detail: string;
  cropped: boolean;
}

export function describeCaptureRegion(region: Rect | undefined, bounds?: Size): CaptureRegionSummary {
  if (!region) {
    return {
      title: "Full source",
      detail: "No region chosen yet — capture uses everything the source shows.",
      cropped: false,
    };
  }
  const size = captureRegionSize(region, bounds);
  const sizeText = size && `${size.width} × ${size.height} pt`;
  const ratio = size && formatRegionRatio(size);
  if (isWholeFrame(region)) {
    const detail = size ? `${sizeText} · ${ratio}` : formatCaptureRegionPercent(region);
    return { title: "Full source", detail, cropped: false };
  }
  const offset = `${percent(region.x)} / ${percent(region.y)} from the top left`;
  return sizeText
    ? { title: sizeText, detail: `${ratio} · offset ${offset}`, cropped: true }
    : { title: formatCaptureRegionPercent(region), detail: `Offset ${offset}`, cropped: true };
}
