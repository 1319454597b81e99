import { hasOpaqueCaption } from "../captions/look.ts";
import { mayShowPanel } from "../captureRegion.ts";
import type { ListedClip } from "../clip.ts";
import { coversOther, drawnRegion } from "../editing/pinnedRegion.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import {
  containedIn,
  FULL_SOURCE,
  isWithin,
  type Rect,
  rectRelativeTo,
  rectsMatch,
  rectWithin,
  type Size,
} from "../geometry.ts";
import type { ClipLayout, LayoutElement } from "../layouts/layout.ts";
import { cropInWindow, layoutInWindow } from "../layouts/layoutInWindow.ts";
import { chartSizesOf, haveSameChart } from "../windowSizes.ts";
import { chartIn, framedRatio, haveSameShape, recordedRatioOf } from "./chartPlace.ts";

/** What hides a part of a clip's recording. In another picture it may lie elsewhere, or be missing. */
export type Cover = "layout" | "region" | "cut-off region" | "moved region" | "caption" | "camera crop";

/** A clip as a video shows it. */
export interface Shown {
  clip: ListedClip;
  /** None when the clip has no layout, or one that was deleted: nobody knows what that hid. */
  layout: ClipLayout | undefined;
}

/** What covers a part of the recording in its own picture, and may not cover the same in the video. */
export function uncoveredIn(video: Shown, own: Shown): Cover[] {
  const [id, ownId] = [video, own].map(({ clip, layout }) => layout?.id ?? effectiveEdit(clip).layoutId);
  const lies = id === ownId && (id === undefined ? liesAsIn : haveSameChart)(video.clip, own.clip);
  const covers: (Cover | false | undefined)[] = [
    ownId === undefined
      ? lostRegion(video.clip, own.clip, id === undefined)
      : id !== ownId && isLeft(own, video) && "layout",
    !lies && hasOpaqueCaption(own.clip) && "caption",
    showsMoreOfCamera(own.clip, video.clip) && "camera crop",
  ];
  return covers.filter((cover) => cover !== false && cover !== undefined);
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

/** A layout shows no pinned region. In another shape one is missing, or lies elsewhere. */
function lostRegion(video: ListedClip, own: ListedClip, showsRegions: boolean): Cover | undefined {
  const regions = own.userEdit?.elements?.filter((element) => element.kind === "region") ?? [];
  if (regions.length === 0) return undefined;
  if (!showsRegions) return "region";
  if (video.id !== own.id) return liesAsIn(video, own) ? undefined : "moved region";
  const picture = { template: video.template, aspect: video.userEdit?.aspect };
  const ratio = recordedRatioOf(video);
  if (regions.some((region) => !drawnRegion(region, picture, ratio))) return "cut-off region";
  return regions.some((region) => coversOther(region, picture, ratio)) ? "moved region" : undefined;
}

function showsMoreOfCamera(own: ListedClip, other: ListedClip): boolean {
  const [before, after] = [own, other].map((clip) => effectiveEdit(clip).camera);
  const [hidden, shown] = [before, after].map((lane) => lane?.placement?.source ?? FULL_SOURCE) as [
    Rect,
    Rect,
  ];
  return Boolean(own.webcamPath && before && after && !before.hidden && !isWithin(shown, hidden));
}

const PLACE_EPSILON = 0.01;

/** Whether the clip's recording, which may have been fitted into a joined one, has the same place on the canvas as by itself. */
function liesAsIn(joined: ListedClip, clip: ListedClip): boolean {
  const [ratio, joinedRatio] = [recordedRatioOf(clip), recordedRatioOf(joined)];
  const placeOf = ({ template, userEdit }: ListedClip, recordedRatio: number, recording: Rect) => {
    const { canvasRatio, ...sample } = chartIn({ template, aspect: userEdit?.aspect }, recordedRatio);
    return { canvasRatio, ...rectWithin(sample.destination, rectRelativeTo(sample.source, recording)) };
  };
  const own = placeOf(clip, ratio, FULL_SOURCE);
  const there = placeOf(joined, joinedRatio, containedIn(FULL_SOURCE, ratio, joinedRatio));
  return haveSameShape(own.canvasRatio, there.canvasRatio) && rectsMatch(own, there, PLACE_EPSILON);
}
