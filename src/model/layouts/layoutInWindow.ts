import { type CaptureRegion, regionIn } from "../captureRegion.ts";
import type { ListedClip } from "../clip.ts";
import type { Rect } from "../geometry.ts";
import { chartSizesOf } from "../windowSizes.ts";
import type { ClipLayout } from "./layout.ts";

type Recorded = Pick<ListedClip, "windowSizes" | "region">;

/**
 * The layout as it shows this clip: what a crop leaves out of the chart keeps its size in points, like the panels of a
 * trading platform, whatever window the clip was recorded from.
 */
export function layoutInWindow(layout: ClipLayout, clip: Recorded): ClipLayout {
  if (!layout.elements.some(({ crop }) => crop?.framedIn)) return layout;
  const elements = layout.elements.map((element) =>
    element.crop ? { ...element, crop: cropInWindow(element.crop, clip) } : element,
  );
  return { ...layout, elements };
}

export function cropInWindow(crop: CaptureRegion, clip: Recorded): Rect {
  const sizes = chartSizesOf(clip);
  const width = Math.min(...sizes.map((size) => size.width));
  const height = Math.min(...sizes.map((size) => size.height));
  return regionIn(sizes.length > 0 ? crop : { ...crop, framedIn: undefined }, { width, height });
}
