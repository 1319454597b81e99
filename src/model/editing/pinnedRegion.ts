import type { PictureShape, RegionElement } from "../clip.ts";
import { type ChartPlace, chartIn } from "../exporting/chartPlace.ts";
import { commonRect, type Rect, rectRelativeTo, rectsMatch, rectWithin, resizedFrame } from "../geometry.ts";
import { clampWebcamRect } from "../webcamPlacement.ts";

/**
 * A region magnifies a rectangle of the finished picture. It is kept as it was placed, and goes on showing that part of
 * the chart in pictures of other shapes.
 */

export const MIN_REGION_FRACTION = 0.01;
const SAME_PLACE = 1e-6;

export const REGION_CUT_OFF =
  "This shape cuts off the part of the chart that the pinned region shows, so the video lacks that region, and shows what it covers.";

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

/** Whether the region may cover another part of the chart here than in the picture in which it was placed. */
export function coversOther(
  { pickedIn, placedIn = pickedIn, frame, source }: RegionElement,
  picture: PictureShape,
  recordedRatio: number,
): boolean {
  if (!placedIn || rectsMatch(frame, source, SAME_PLACE)) return false;
  return !isSamePlace(chartIn(placedIn, recordedRatio), chartIn(picture, recordedRatio));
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
