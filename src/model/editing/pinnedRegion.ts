import type { ListedClip, PictureShape, RegionElement } from "../clip.ts";
import { type ChartPlace, chartIn, recordedRatioOf } from "../exporting/chartPlace.ts";
import { commonRect, type Rect, rectRelativeTo, rectsMatch, rectWithin, resizedFrame } from "../geometry.ts";
import { clampWebcamRect } from "../webcamPlacement.ts";

/**
 * A region magnifies a rectangle of the finished picture. It is kept as it was placed, and goes on showing that part of
 * the chart in pictures of other shapes.
 */

export const MIN_REGION_FRACTION = 0.01;
const SAME_PLACE = 1e-6;

export const REGION_CUT_OFF =
  "This shape cuts off the part of the chart that the pinned region shows, so the video lacks that region.";

/** The region as it lies in this picture; none while the shape cuts its part of the chart off. */
export function drawnRegion(
  { pickedIn, placedIn = pickedIn, ...region }: RegionElement,
  picture: PictureShape,
  recordedRatio: number,
): RegionElement | undefined {
  const here = chartIn(picture, recordedRatio);
  const picked = pickedIn ? chartIn(pickedIn, recordedRatio) : here;
  const source = carriedSource(region.source, picked, here);
  if (!source) return undefined;
  // A frame that was never moved lies on the part of the chart that it shows.
  if (rectsMatch(region.frame, region.source, SAME_PLACE)) return { ...region, source, frame: source };
  const placed = placedIn ? chartIn(placedIn, recordedRatio) : here;
  if (isSamePlace(placed, here)) return { ...region, source };
  const before = carriedSource(region.source, picked, placed) ?? region.source;
  const frame = resizedFrame(region.frame, {
    width: (region.frame.width * source.width) / before.width,
    height: (region.frame.height * source.height) / before.height,
  });
  return { ...region, source, frame: clampWebcamRect(frame, MIN_REGION_FRACTION) };
}

/** Whether a video without a layout lacks a region of the clip, as its shape cuts that off. */
export function hasCutOffRegion(clip: ListedClip): boolean {
  const { template, userEdit } = clip;
  const picture = { template, aspect: userEdit?.aspect };
  const ratio = recordedRatioOf(clip);
  return (userEdit?.elements ?? []).some(
    (element) => element.kind === "region" && !drawnRegion(element, picture, ratio),
  );
}

const isSamePlace = (one: ChartPlace, other: ChartPlace): boolean =>
  one.canvasRatio === other.canvasRatio && rectsMatch(one.source, other.source, SAME_PLACE);

function carriedSource(source: Rect, from: ChartPlace, to: ChartPlace): Rect | undefined {
  if (isSamePlace(from, to)) return source;
  const shown = placeOf(rectWithin(from.source, rectRelativeTo(from.destination, source)), to);
  return shown && clampWebcamRect(shown, MIN_REGION_FRACTION);
}

/** Where this part of the framed recording lies on the canvas; none when only a sliver, left by rounding, lies on it. */
function placeOf(part: Rect, { source, destination }: ChartPlace): Rect | undefined {
  const whole = rectWithin(destination, rectRelativeTo(source, part));
  const shown = commonRect(whole, destination);
  const isSliver = !shown || Math.min(shown.width / whole.width, shown.height / whole.height) < SAME_PLACE;
  return isSliver ? undefined : shown;
}
