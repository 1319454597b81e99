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
import { areAmong, chartSizesOf } from "../windowSizes.ts";
import { chartIn, haveSameShape, recordedRatioOf } from "./chartPlace.ts";
import { framedSourceGeometry, isWholeFrame } from "./exportCanvas.ts";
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
  const lies = id === ownId && (id === undefined ? liesAsIn : haveSameWindow)(video.clip, own.clip);
  const isLayoutLost = id === ownId ? isMoved(video, own) : isLeft(own, video);
  const covers: (Cover | false | undefined)[] = [
    ownId === undefined ? lostRegion(video.clip, own.clip, id === undefined) : isLayoutLost && "layout",
    !lies && hasOpaqueCaption(own.clip) && "caption",
    showsMoreOfCamera(own.clip, video.clip) && "camera crop",
  ];
  return covers.filter((cover) => cover !== false && cover !== undefined);
}

/**
 * Whether somebody has to look at the video before it is shared: it may show what its layout hides, and nobody has looked at
 * one of such a window since the layout was changed. It may also leave `own`, the layout in which the editor shows the clip.
 */
export function needsLook(video: Shown, clips: readonly ListedClip[], own = video): boolean {
  const { layout } = video;
  if (layout?.id !== own.layout?.id && uncoveredIn(video, own).length > 0) return true;
  const briefly = Math.min(0.01, UNNOTICED_SECONDS / video.clip.durationSeconds);
  const isProof = (clip: ListedClip) =>
    !clip.awaitsLook &&
    layoutIdOfFile(clip) === layout?.id &&
    hasDesignOf(clip.lastExport?.madeFrom?.layout, layout) &&
    filmedShare(video) >= filmedShare({ clip, layout }) - briefly &&
    !uncoveredIn(video, { clip, layout }).includes("layout");
  return mayMiss(video) && !clips.some(isProof);
}

/**
 * Whether the clip waits for nothing but a look that one of these has had by now. What was edited, merged or framed may wait
 * for reasons of its own.
 */
export function isLookedAtWith(video: Shown, clips: readonly ListedClip[]): boolean {
  const { clip, layout } = video;
  const isAsRecorded = !clip.userEdit && !clip.merge && !clip.region;
  return (
    clip.awaitsLook === true &&
    isAsRecorded &&
    hasDesignOf(clip.lastExport?.madeFrom?.layout, layout) &&
    needsLook(video, []) &&
    !needsLook(video, clips)
  );
}

/** Whether the layout may miss what it is to hide: its boxes do not follow what they cover, and its crops only so far. */
function mayMiss({ clip, layout }: Shown): boolean {
  const [size, ...others] = chartSizesOf(clip);
  const isKept = ({ crop = FULL_SOURCE }: LayoutElement) =>
    isWholeFrame(crop) || (size !== undefined && others.length === 0 && !mayShowPanel(crop, size));
  return layout !== undefined && chartsOf(layout).some((chart) => isCovered(chart, layout) || !isKept(chart));
}

const isMoved = (video: Shown, own: Shown): boolean =>
  mayMiss(video) && !haveSameWindow(video.clip, own.clip);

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

function haveSameWindow(one: ListedClip, other: ListedClip): boolean {
  const [sizes, others] = [one, other].map((clip) => {
    const known = chartSizesOf(clip);
    const { recordedSize, region } = clip;
    return known.length === 0 && recordedSize ? [framedSourceGeometry(recordedSize, region)] : known;
  });
  return one.id === other.id || (sizes!.length > 0 && areAmong(sizes!, others!));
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
