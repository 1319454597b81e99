import type { ClipUserEdit, ExportAspect, ListedClip } from "./clip.ts";
import type { EditPlan, EditSegment } from "./editing/editSegments.ts";
import { secondsIn, withoutLost } from "./editing/lostFootage.ts";
import { planOutputSeconds } from "./editing/outputTime.ts";

/** What the stage, exports, merges and uploads show of a clip, whether it was edited or not. */
export interface EffectiveEdit {
  /** The shape that the user chose. Without one it is that of the strategy. */
  aspect?: ExportAspect;
  layoutId?: string;
  /** What plays: footage that is known to be lost is cut out. */
  plan?: EditPlan;
  /** The camera's lane; `hidden` when the user removed the camera. Without a lane only a layout's own camera box shows it. */
  camera?: CameraLane;
}

export type CameraLane = NonNullable<ClipUserEdit["webcam"]>;

export const TAKEN_OUT: CameraLane = { startSeconds: 0, endSeconds: 0, hidden: true };

export function effectiveEdit(clip: ListedClip): EffectiveEdit {
  const { userEdit, autoEdit, layoutId } = clip;
  if (!userEdit) return { layoutId, plan: playablePlan(autoEdit, clip) };
  const { aspect, selectedLayoutId, segments, webcam } = userEdit;
  return {
    aspect,
    layoutId: selectedLayoutId,
    plan: playablePlan(segments.length > 0 ? userEdit : autoEdit, clip),
    // An edit without a lane had its camera taken out. But a merge may begin without one, and a voice alone has none.
    camera: webcam ?? (clip.merge || isVoiceAlone(clip) ? undefined : TAKEN_OUT),
  };
}

function playablePlan(plan: EditPlan | undefined, clip: ListedClip): EditPlan | undefined {
  if (!plan || !clip.lostFootage) return plan;
  const segments = playable(plan.segments, clip);
  return { ...plan, segments, estimatedDurationSeconds: planOutputSeconds(segments) };
}

/** The segments without lost footage; all of them, when nothing else would be left. */
export function playable(segments: EditSegment[], { lostFootage }: ListedClip): EditSegment[] {
  const kept = withoutLost(segments, lostFootage);
  return kept.length > 0 ? kept : segments;
}

/** Source seconds. */
export interface SourceRange {
  start: number;
  end: number;
}

export const commonStretches = (
  stretches: readonly SourceRange[],
  { start, end }: SourceRange,
): SourceRange[] =>
  stretches
    .map((stretch) => ({ start: Math.max(stretch.start, start), end: Math.min(stretch.end, end) }))
    .filter((stretch) => stretch.end > stretch.start);

/** A camera starts and ends a moment before or after the screen recording. */
export const UNNOTICED_SECONDS = 1;

/** Whether the stretches leave out nothing of this one that anybody would notice. */
export const areThroughout = (stretches: readonly SourceRange[], whole: SourceRange): boolean =>
  secondsIn([whole]) - secondsIn(commonStretches(stretches, whole)) <= UNNOTICED_SECONDS;

/** Where the trader was filmed and heard; absent: throughout. */
export const cameraTimes = (clip: Pick<ListedClip, "merge" | "filmed" | "voiced">) => clip.merge ?? clip;

/** What an export makes of the clip's camera. */
export interface CameraUse {
  seen: SourceRange[];
  heard: SourceRange[];
}

const THROUGHOUT: SourceRange = { start: 0, end: Number.POSITIVE_INFINITY };

/**
 * Where a video has the trader's face and voice: only where they were recorded, and inside the camera's lane. A layout has
 * both, if it has a place for the camera, or neither. Without a layout the face needs a lane, and the voice, which comments on
 * the chart, needs nothing.
 */
export function cameraUse(
  clip: Pick<ListedClip, "merge" | "filmed" | "voiced" | "webcamHasAudio">,
  lane: CameraLane | undefined,
  hasPlaceInLayout?: boolean,
): CameraUse {
  const { filmed = [THROUGHOUT], voiced = [THROUGHOUT] } = cameraTimes(clip);
  const isInLane = lane !== undefined && !lane.hidden;
  const shown = isInLane ? { start: lane.startSeconds, end: lane.endSeconds } : THROUGHOUT;
  return {
    seen: (hasPlaceInLayout ?? isInLane) ? commonStretches(filmed, shown) : [],
    heard: clip.webcamHasAudio && (hasPlaceInLayout ?? true) ? commonStretches(voiced, shown) : [],
  };
}

/** Whether the clip's edit lets its camera be heard, at least without a layout. */
export const hasCameraSound = (clip: ListedClip): boolean =>
  cameraUse(clip, effectiveEdit(clip).camera).heard.length > 0;

/** Whether only the microphone has recorded, as when another program holds the camera. */
export const isVoiceAlone = ({ filmed }: Pick<ListedClip, "filmed">): boolean => filmed?.length === 0;

/** Whether there is a picture of the camera to show. */
export const hasCameraPicture = (clip: ListedClip): boolean =>
  Boolean(clip.webcamPath) && !isVoiceAlone(cameraTimes(clip));
