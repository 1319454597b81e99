import type { ClipRecord, ClipTemplate, ExportAspect, RegionElement } from "../clip.ts";
import {
  type ExportFraming,
  exportFramingFor,
  framedSourceGeometry,
  resolveExportCanvas,
} from "../exporting/exportCanvas.ts";
import {
  commonRect,
  containedIn,
  FULL_SOURCE,
  fitPicture,
  type Rect,
  rectRelativeTo,
  rectsMatch,
  rectWithin,
  type Size,
} from "../geometry.ts";

/** A region shows a rectangle of the finished picture, where another shape has another part of the chart. */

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

/** The region as it shows this part of the framed recording, undistorted. It stays as it is when that is cut off. */
function showing(part: Rect, region: RegionElement, shape: PictureShape): RegionElement {
  const { source: shown, destination, ratio } = chartIn(shape);
  const source = commonRect(rectWithin(destination, rectRelativeTo(shown, part)), destination);
  if (!source) return region;
  const frame = containedIn(region.frame, (ratio * source.width) / source.height, ratio);
  return { ...region, source, frame };
}

/** The region in a picture of another shape, whose recording holds all of the first one's. */
export function carriedRegion(region: RegionElement, from: PictureShape, to: PictureShape): RegionElement {
  const [before, after] = [chartIn(from), chartIn(to)];
  const isSame =
    before.ratio === after.ratio &&
    from.recordedRatio === to.recordedRatio &&
    rectsMatch(before.source, after.source, SAME_PLACE);
  if (isSame) return region;
  const part = rectWithin(before.source, rectRelativeTo(before.destination, region.source));
  const place = containedIn(FULL_SOURCE, from.recordedRatio, to.recordedRatio);
  return showing(rectWithin(place, part), region, to);
}

export function framedRatio(recorded: Size, region: Rect | undefined): number {
  const { width, height } = framedSourceGeometry(recorded, region);
  return width / height;
}

/** Some earlier builds stored the part of the recording that a region shows, and meant that in every shape. */
export function withoutStoredParts(clip: ClipRecord): ClipRecord {
  const { userEdit, template, recordedSize } = clip;
  if (!userEdit?.elements?.some((element) => element.kind === "region" && element.part)) return clip;
  const recordedRatio = recordedSize && framedRatio(recordedSize, clip.region);
  const elements = userEdit.elements.map((element) => {
    if (element.kind !== "region" || !element.part) return element;
    const { part, ...region } = element;
    return recordedRatio
      ? showing(part, region, { template, aspect: userEdit.aspect, recordedRatio })
      : region;
  });
  return { ...clip, userEdit: { ...userEdit, elements } };
}
