import type { ClipRecord, ClipUserEdit, ExportAspect } from "./clip.ts";
import type { EditPlan, EditSegment } from "./editing/editSegments.ts";
import { withoutLost } from "./editing/lostFootage.ts";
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

export function effectiveEdit(clip: ClipRecord): EffectiveEdit {
  const { userEdit, autoEdit, layoutId } = clip;
  if (!userEdit) return { layoutId, plan: playablePlan(autoEdit, clip) };
  const { aspect, selectedLayoutId, segments, webcam } = userEdit;
  return {
    aspect,
    layoutId: selectedLayoutId,
    plan: playablePlan(segments.length > 0 ? userEdit : autoEdit, clip),
    // An edit without a lane had its camera taken out, except for a merge, which may begin without one.
    camera: webcam ?? (clip.merge ? undefined : TAKEN_OUT),
  };
}

function playablePlan(plan: EditPlan | undefined, clip: ClipRecord): EditPlan | undefined {
  if (!plan || !clip.lostFootage) return plan;
  const segments = playable(plan.segments, clip);
  return { ...plan, segments, estimatedDurationSeconds: planOutputSeconds(segments) };
}

/** The segments without lost footage; all of them, when nothing else would be left. */
export function playable(segments: EditSegment[], { lostFootage }: ClipRecord): EditSegment[] {
  const kept = withoutLost(segments, lostFootage);
  return kept.length > 0 ? kept : segments;
}

/** Whether the user has edited it: a merge comes with an edit of its own. */
export const isEdited = ({ userEdit, merge }: ClipRecord): boolean =>
  userEdit !== undefined && userEdit.updatedAt !== merge?.mergedAt;

/** Source seconds. */
export interface SourceRange {
  start: number;
  end: number;
}

/** Where in the recording the clip's camera is shown: by an edit with this lane or, without a lane, by a layout's own box. */
export function cameraStretches(
  { merge }: Pick<ClipRecord, "merge">,
  lane: Pick<CameraLane, "startSeconds" | "endSeconds" | "hidden"> | undefined,
): SourceRange[] {
  const filmed = merge?.filmed ?? [{ start: 0, end: Number.POSITIVE_INFINITY }];
  if (!lane) return filmed;
  return lane.hidden ? [] : commonStretches(filmed, { start: lane.startSeconds, end: lane.endSeconds });
}

export const commonStretches = (
  stretches: readonly SourceRange[],
  { start, end }: SourceRange,
): SourceRange[] =>
  stretches
    .map((stretch) => ({ start: Math.max(stretch.start, start), end: Math.min(stretch.end, end) }))
    .filter((stretch) => stretch.end > stretch.start);

/** Where the clip's camera can be heard. Taking its picture out of an edit leaves the voice, which comments on the chart. */
export const heardStretches = (clip: ClipRecord): SourceRange[] =>
  cameraStretches(clip, clip.userEdit?.webcam);

export const hasCameraSound = (clip: ClipRecord): boolean =>
  clip.webcamHasAudio === true && heardStretches(clip).length > 0;
