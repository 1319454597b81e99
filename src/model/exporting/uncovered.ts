import { hasOpaqueCaption } from "../captions/look.ts";
import type { ListedClip } from "../clip.ts";
import { hasPinnedRegion } from "../editing/pinnedRegion.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import {
  containedIn,
  FULL_SOURCE,
  isWithin,
  type Rect,
  rectRelativeTo,
  rectsMatch,
  rectWithin,
} from "../geometry.ts";
import type { ClipLayout } from "../layouts/layout.ts";
import { hidesOfChart, uncovers } from "../layouts/uncovers.ts";
import { chartIn, haveSameShape, recordedRatioOf } from "./chartPlace.ts";

/** What a video hides of its recording. In another picture it may lie elsewhere, or be missing. */
export type Cover = "layout" | "region" | "caption" | "camera crop";

/** A clip as a video shows it. */
export interface Shown {
  clip: ListedClip;
  /** None when the clip has no layout, or one that was deleted: nobody knows what that hid. */
  layout: ClipLayout | undefined;
}

const PLACE_EPSILON = 0.01;

/** The covers of the first video that may not cover the same in the second one. */
export function uncoveredIn(other: Shown, own: Shown): Cover[] {
  const [ownId, otherId] = [own, other].map(({ clip, layout }) => layout?.id ?? effectiveEdit(clip).layoutId);
  const isSameLayout = ownId === otherId;
  const lies = isSameLayout && (ownId !== undefined || liesAsIn(other.clip, own.clip));
  const isLost: Record<Cover, boolean> = {
    layout:
      ownId !== undefined && (isSameLayout ? isReshaped(own, other) : isLayoutLost(own.layout, other.layout)),
    region: ownId === undefined && hasPinnedRegion(own.clip) && !lies,
    caption: hasOpaqueCaption(own.clip) && !lies,
    "camera crop": showsMoreOfCamera(own.clip, other.clip),
  };
  return (Object.keys(isLost) as Cover[]).filter((cover) => isLost[cover]);
}

const isReshaped = ({ clip, layout }: Shown, other: Shown): boolean =>
  layout !== undefined &&
  hidesOfChart(layout) &&
  !haveSameShape(recordedRatioOf(clip), recordedRatioOf(other.clip));

const isLayoutLost = (own: ClipLayout | undefined, other: ClipLayout | undefined): boolean =>
  !own || (other ? uncovers(other, own) : hidesOfChart(own));

function showsMoreOfCamera(own: ListedClip, other: ListedClip): boolean {
  const [before, after] = [own, other].map((clip) => effectiveEdit(clip).camera);
  const [hidden, shown] = [before, after].map((lane) => lane?.placement?.source ?? FULL_SOURCE) as [
    Rect,
    Rect,
  ];
  return Boolean(own.webcamPath && before && after && !before.hidden && !isWithin(shown, hidden));
}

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
