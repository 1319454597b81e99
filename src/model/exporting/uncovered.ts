import { mayShowPanel } from "../captureRegion.ts";
import type { ListedClip } from "../clip.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import { containedIn, FULL_SOURCE, isWithin, type Rect, rectRelativeTo, type Size } from "../geometry.ts";
import type { ClipLayout, LayoutElement } from "../layouts/layout.ts";
import { cropInWindow, layoutInWindow } from "../layouts/layoutInWindow.ts";
import { chartSizesOf } from "../windowSizes.ts";
import { framedRatio } from "./chartPlace.ts";

/** A clip as a video shows it. */
export interface Shown {
  clip: ListedClip;
  /** None when the clip has no layout, or one that was deleted: nobody knows what that left out. */
  layout: ClipLayout | undefined;
}

/** Whether a video may show more of the clip than its own picture does: what its layout or its camera's crop leaves out. */
export function showsMore(video: Shown, own: Shown): boolean {
  const [id, ownId] = [video, own].map(({ clip, layout }) => layout?.id ?? effectiveEdit(clip).layoutId);
  const hasLeft = ownId !== undefined && id !== ownId;
  return (hasLeft && isLeft(own, video)) || showsMoreOfCamera(own.clip, video.clip);
}

/**
 * Whether somebody has to look at the clip before it is shared through its layout: a window was too small for what that
 * crops away, or was given another shape in the trade, and nobody has looked yet.
 */
export function needsLook({ clip, layout }: Shown): boolean {
  const { windowSizes, recordedSize = windowSizes?.[0], region, lookedAt } = clip;
  if (!layout || !recordedSize || lookedAt) return false;
  const ratio = framedRatio(recordedSize, region);
  const parts = chartsOf(layout).map(({ crop = FULL_SOURCE }) => ({ crop, shown: cropInWindow(crop, clip) }));
  const isTooSmall = (size: Size, { crop, shown }: (typeof parts)[number]) => {
    // A window of another shape than the clip's pictures lies between black bars.
    const place = containedIn(FULL_SOURCE, size.width / size.height, ratio);
    return mayShowPanel(crop, size, rectRelativeTo(place, shown));
  };
  const sizes = chartSizesOf(clip);
  const kept = parts.filter((part) => !sizes.some((size) => isTooSmall(size, part)));
  // An enlarged detail leaves out nothing of the chart beside it.
  return parts.some(({ shown }) => !kept.some((whole) => isWithin(shown, whole.shown)));
}

/** Whether a clip that leaves its own layout for another, or for none, may show what that crops away. */
function isLeft({ layout: own, clip }: Shown, video: Shown): boolean {
  if (!own) return true;
  const shown: Pick<LayoutElement, "crop">[] = video.layout
    ? chartsOf(layoutInWindow(video.layout, video.clip))
    : [{}];
  const known = chartsOf(layoutInWindow(own, clip));
  return shown.some(
    ({ crop: part = FULL_SOURCE }) => !known.some(({ crop = FULL_SOURCE }) => isWithin(part, crop)),
  );
}

const chartsOf = ({ elements }: ClipLayout): LayoutElement[] =>
  elements.filter(({ kind, hidden }) => kind === "chart" && !hidden);

function showsMoreOfCamera(own: ListedClip, other: ListedClip): boolean {
  const [before, after] = [own, other].map((clip) => effectiveEdit(clip).camera);
  const [hidden, shown] = [before, after].map((lane) => lane?.placement?.source ?? FULL_SOURCE) as [
    Rect,
    Rect,
  ];
  return Boolean(own.webcamPath && before && after && !before.hidden && !isWithin(shown, hidden));
}
