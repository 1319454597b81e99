import type { ClipRecord, ClipTemplate, ExportAspect, RegionElement } from "../clip.ts";
import {
  type ExportFraming,
  effectiveRegion,
  exportFramingFor,
  resolveExportCanvas,
} from "../exporting/exportCanvas.ts";
import {
  commonRect,
  containedIn,
  FULL_SOURCE,
  fitPicture,
  type Rect,
  ratioOf,
  rectRelativeTo,
  rectsMatch,
  rectWithin,
  type Size,
} from "../geometry.ts";

/** A region magnifies a rectangle of the finished picture. In another shape, another part of the chart is there. */

export interface PictureShape {
  template: ClipTemplate;
  aspect?: ExportAspect;
  /** Width over height of the framed recording. */
  recordedRatio: number;
}

const FIT = { fit: "contain", "fill-right": "fill-right" } as const satisfies Record<ExportFraming, string>;
const SAME_PLACE = 1e-6;

function chartIn({ template, aspect, recordedRatio }: PictureShape) {
  const canvas = resolveExportCanvas(template, aspect);
  const ratio = canvas ? canvas.width / canvas.height : recordedRatio;
  const recorded = { width: recordedRatio, height: 1 };
  return { ratio, ...fitPicture(recorded, FULL_SOURCE, ratio, FIT[exportFramingFor(template)]) };
}

/** Where this part of the framed recording lies in the picture; nowhere when the shape cuts it off. */
function sourceOf(part: Rect, shape: PictureShape): Rect | undefined {
  const { source, destination } = chartIn(shape);
  return commonRect(rectWithin(destination, rectRelativeTo(source, part)), destination);
}

/**
 * Moves a region so that it magnifies the same part of the chart in a picture of another shape. The new recording must
 * hold all of the old one's picture. A region whose part the new shape cuts off stays as it is.
 */
export function carriedRegion(region: RegionElement, from: PictureShape, to: PictureShape): RegionElement {
  const [before, after] = [chartIn(from), chartIn(to)];
  const isSame =
    before.ratio === after.ratio &&
    from.recordedRatio === to.recordedRatio &&
    rectsMatch(before.source, after.source, SAME_PLACE);
  if (isSame) return region;
  const part = rectWithin(before.source, rectRelativeTo(before.destination, region.source));
  const place = containedIn(FULL_SOURCE, from.recordedRatio, to.recordedRatio);
  const source = sourceOf(rectWithin(place, part), to);
  if (!source) return region;
  const width = (region.frame.width * source.width) / region.source.width;
  const height = (region.frame.height * source.height) / region.source.height;
  return { ...region, source, frame: resized(region.frame, width, height) };
}

/** In the canvas, and at the same place between its edges. */
function resized(frame: Rect, wantedWidth: number, wantedHeight: number): Rect {
  const excess = Math.max(1, wantedWidth, wantedHeight);
  const [width, height] = [wantedWidth / excess, wantedHeight / excess];
  const share = (start: number, length: number) => (length < 1 ? start / (1 - length) : 0.5);
  return {
    x: share(frame.x, frame.width) * (1 - width),
    y: share(frame.y, frame.height) * (1 - height),
    width,
    height,
  };
}

export const framedRatio = (recorded: Size, region: Rect | undefined): number =>
  ratioOf(recorded, effectiveRegion(region) ?? FULL_SOURCE);

/** Some earlier builds stored the part of the recording that a region shows, and meant that in every shape. */
export function withoutStoredParts(clip: ClipRecord): ClipRecord {
  const { userEdit, template, recordedSize } = clip;
  if (!userEdit?.elements?.some((element) => element.kind === "region" && element.part)) return clip;
  const recordedRatio = recordedSize && framedRatio(recordedSize, clip.region);
  const elements = userEdit.elements.map((element) => {
    if (element.kind !== "region" || !element.part) return element;
    const { part, ...region } = element;
    const shape = recordedRatio && { template, aspect: userEdit.aspect, recordedRatio };
    const source = shape && sourceOf(part, shape);
    if (!source) return region;
    const { ratio } = chartIn(shape);
    const frame = containedIn(region.frame, (ratio * source.width) / source.height, ratio);
    return { ...region, source, frame };
  });
  return { ...clip, userEdit: { ...userEdit, elements } };
}
