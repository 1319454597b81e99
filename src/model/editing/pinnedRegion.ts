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
  rectRelativeTo,
  rectWithin,
} from "../geometry.ts";

/** A region shows a rectangle of the finished picture, where another shape has another part of the chart. */

export interface PictureShape {
  template: ClipTemplate;
  aspect?: ExportAspect;
}

const FIT = { fit: "contain", "fill-right": "fill-right" } as const satisfies Record<ExportFraming, string>;

/** `recordedRatio` is the width over the height of the framed recording. */
function chartIn({ template, aspect }: PictureShape, recordedRatio: number) {
  const canvas = resolveExportCanvas(template, aspect);
  const ratio = canvas ? canvas.width / canvas.height : recordedRatio;
  const recorded = { width: recordedRatio, height: 1 };
  return { ratio, ...fitPicture(recorded, FULL_SOURCE, ratio, FIT[exportFramingFor(template)]) };
}

/** The region as it shows this part of the framed recording, undistorted. It stays as it is when that is cut off. */
function showing(
  part: Rect,
  region: RegionElement,
  shape: PictureShape,
  recordedRatio: number,
): RegionElement {
  const { source: shown, destination, ratio } = chartIn(shape, recordedRatio);
  const source = commonRect(rectWithin(destination, rectRelativeTo(shown, part)), destination);
  if (!source) return region;
  const frame = containedIn(region.frame, (ratio * source.width) / source.height, ratio);
  return { ...region, source, frame };
}

/** The region after the picture's shape has changed. */
export function carriedRegion(
  region: RegionElement,
  recordedRatio: number,
  from: PictureShape,
  to: PictureShape,
): RegionElement {
  const { source: shown, destination } = chartIn(from, recordedRatio);
  return showing(rectWithin(shown, rectRelativeTo(destination, region.source)), region, to, recordedRatio);
}

/** Some earlier builds stored the part of the recording that a region shows, and meant that in every shape. */
export function withoutStoredParts(clip: ClipRecord): ClipRecord {
  const { userEdit, recordedSize, region: framed, template } = clip;
  if (!userEdit?.elements?.some((element) => element.kind === "region" && element.part)) return clip;
  const { width, height } = effectiveRegion(framed) ?? FULL_SOURCE;
  const recordedRatio = recordedSize && (recordedSize.width * width) / (recordedSize.height * height);
  const elements = userEdit.elements.map((element) => {
    if (element.kind !== "region" || !element.part) return element;
    const { part, ...region } = element;
    return recordedRatio
      ? showing(part, region, { template, aspect: userEdit.aspect }, recordedRatio)
      : region;
  });
  return { ...clip, userEdit: { ...userEdit, elements } };
}
