import { hasOpaqueCaption } from "../captions/look.ts";
import { mayShowPanel } from "../captureRegion.ts";
import type { ListedClip } from "../clip.ts";
import { secondsIn } from "../editing/lostFootage.ts";
import { coversOther, drawnRegion } from "../editing/pinnedRegion.ts";
import { commonStretches, effectiveEdit, UNNOTICED_SECONDS } from "../effectiveEdit.ts";
import {
  commonRect,
  containedIn,
  FULL_SOURCE,
  isWithin,
  type Rect,
  rectRelativeTo,
  rectsMatch,
  rectWithin,
} from "../geometry.ts";
import { hasDesignOf } from "../layouts/designAge.ts";
import { type ClipLayout, isMediaKind, type LayoutElement } from "../layouts/layout.ts";
import { cameraInExport } from "../layouts/layoutCamera.ts";
import { layoutInWindow } from "../layouts/layoutInWindow.ts";
import { chartSizesOf, haveSameChart } from "../windowSizes.ts";
import { chartIn, haveSameShape, recordedRatioOf } from "./chartPlace.ts";
import { isWholeFrame } from "./exportCanvas.ts";
import { layoutIdOfFile } from "./exportFreshness.ts";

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
 * Whether somebody has to look at the video before it is shared: it leaves `own`, the layout in which the editor shows the
 * clip, or its layout may miss what it is to hide, and nobody has seen that yet.
 */
export const needsLook = (video: Shown, clips: readonly ListedClip[], own = video): boolean =>
  (video.layout?.id !== own.layout?.id && uncoveredIn(video, own).length > 0) ||
  (mayMiss(video) && !wasSeen(video, clips));

/**
 * Whether somebody has looked at what the video may show: at a clip of such a window and, where it has a layout, through the
 * same design. What was covered there by hand is open here.
 */
export function wasSeen({ clip, layout }: Shown, clips: readonly ListedClip[]): boolean {
  const briefly = Math.min(0.01, UNNOTICED_SECONDS / clip.durationSeconds);
  const hidesAsMuch = (seen: ListedClip) =>
    layoutIdOfFile(seen) === layout?.id &&
    hasDesignOf(seen.lastExport?.madeFrom?.layout, layout) &&
    filmedShare({ clip, layout }) >= filmedShare({ clip: seen, layout }) - briefly;
  return clips.some(
    (seen) =>
      !seen.awaitsLook &&
      haveSameChart(clip, seen) &&
      !hasOpaqueCaption(seen) &&
      !lostRegion(clip, seen, false) &&
      (!layout || hidesAsMuch(seen)),
  );
}

/** Whether the clip waits for nothing but the look that this one has had. What was edited or merged may wait for more. */
export const isLookedAtWith = ({ clip, layout }: Shown, looked: ListedClip): boolean =>
  Boolean(clip.awaitsLook && !clip.userEdit && !clip.merge) &&
  hasDesignOf(clip.lastExport?.madeFrom?.layout, layout) &&
  layoutIdOfFile(clip) === layoutIdOfFile(looked) &&
  wasSeen({ clip, layout }, [looked]);

/** Whether the layout may miss what it is to hide: its boxes do not follow what they cover, and its crops only so far. */
function mayMiss({ clip, layout }: Shown): boolean {
  const [size, ...others] = chartSizesOf(clip);
  const isKept = ({ crop = FULL_SOURCE }: LayoutElement) =>
    isWholeFrame(crop) || (size !== undefined && others.length === 0 && !mayShowPanel(crop, size));
  return layout !== undefined && chartsOf(layout).some((chart) => isCovered(chart, layout) || !isKept(chart));
}

/** Whether a clip that leaves its own layout for another, or for none, may show what that crops away, or lays a box over. */
function isLeft({ layout: own, clip }: Shown, video: Shown): boolean {
  if (!own) return true;
  const shown: Pick<LayoutElement, "crop">[] = video.layout
    ? chartsOf(layoutInWindow(video.layout, video.clip))
    : [{}];
  return chartsOf(layoutInWindow(own, clip)).some(
    (chart) =>
      isCovered(chart, own) ||
      shown.some(({ crop = FULL_SOURCE }) => !isWithin(crop, chart.crop ?? FULL_SOURCE)),
  );
}

const chartsOf = ({ elements }: ClipLayout): LayoutElement[] =>
  elements.filter(({ kind, hidden }) => kind === "chart" && !hidden);

const isCovered = (chart: LayoutElement, { elements }: ClipLayout): boolean =>
  elements.some(
    ({ kind, background, hidden, rect, z }) =>
      (isMediaKind(kind) || background !== undefined) &&
      !hidden &&
      z > chart.z &&
      commonRect(rect, chart.rect) !== undefined,
  );

/** For how much of the clip the layout's box for the camera has a picture. Without one, it covers nothing. */
function filmedShare({ clip, layout }: Shown): number {
  const { webcamPath, webcamOffsetSeconds = 0, durationSeconds } = clip;
  const recorded = { start: Math.max(0, webcamOffsetSeconds), end: durationSeconds };
  const { seen } = cameraInExport(clip, effectiveEdit(clip).camera, layout);
  return webcamPath ? secondsIn(commonStretches(seen, recorded)) / durationSeconds : 0;
}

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
