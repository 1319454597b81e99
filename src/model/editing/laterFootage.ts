import type { ClipRecord } from "../clip.ts";
import { effectiveEdit, isVoiceAlone, playable } from "../effectiveEdit.ts";
import { withVoice } from "../exporting/voice.ts";
import { sameData } from "../sameData.ts";
import type { EditPlan } from "./editSegments.ts";
import { planOutputSeconds, roundSeconds } from "./outputTime.ts";
import {
  clampElementRange,
  type ElementRange,
  normalizeSegments,
  normalizeUserSegments,
} from "./withinRecording.ts";

/**
 * Carries an edit over to footage that has arrived or changed since it was made. Before a clip has footage, its length is
 * guessed, and nobody knows of a camera.
 */

type Cut = Pick<EditPlan, "sourceDurationSeconds" | "segments">;

/** How the clip is cut while nobody has edited it. */
function automaticCut(clip: ClipRecord): Cut {
  const { autoEdit, durationSeconds } = clip;
  const plan = effectiveEdit({ ...clip, userEdit: undefined }).plan;
  const sourceDurationSeconds = autoEdit?.sourceDurationSeconds || durationSeconds;
  return { sourceDurationSeconds, segments: normalizeSegments(plan?.segments ?? [], sourceDurationSeconds) };
}

/**
 * An automatic cut gives way to that of today. The user's own stays, and `inside` keeps what was put into the clip where it is,
 * as far as that was recorded. What lasted to the recording's end lasts to the new one.
 */
export function carriedOver(edit: Cut, before: ClipRecord, after: ClipRecord) {
  const [old, next] = [automaticCut(before), automaticCut(after)];
  const isMeasured = next.sourceDurationSeconds !== old.sourceDurationSeconds;
  // As an edit's ends are, which are compared with it.
  const length = roundSeconds((isMeasured ? next : edit).sourceDurationSeconds);
  const endOf = (end: number) => (end < edit.sourceDurationSeconds ? end : length);
  const inside = <Element extends ElementRange>(element: Element): Element => ({
    ...element,
    ...clampElementRange({ ...element, endSeconds: endOf(element.endSeconds) }, length),
  });
  const cut = edit.segments.map((segment) => ({ ...segment, end: endOf(segment.end) }));
  const own = normalizeUserSegments(playable(cut, after), length);
  const isOwn = own.length > 0 && !sameData(edit.segments, old.segments);
  return { cut: { sourceDurationSeconds: length, segments: isOwn ? own : next.segments }, inside };
}

/** The record after its footage has come or changed, with the edit carried over to that. */
export function withCarriedEdit(before: ClipRecord, landed: ClipRecord): ClipRecord {
  const isVoiced = before.autoEdit?.isVoiced;
  const after = isVoiced === undefined ? landed : { ...landed, autoEdit: withVoice(landed, isVoiced) };
  const { userEdit: edit, webcamPath, webcamOffsetSeconds = 0 } = after;
  if (!edit) return after;
  const { cut, inside } = carriedOver(edit, before, after);
  const isFirstFilmed = webcamPath && !before.webcamPath && !isVoiceAlone(after);
  const carried = {
    ...edit,
    ...cut,
    estimatedDurationSeconds: roundSeconds(planOutputSeconds(cut.segments)),
    overlays: edit.overlays.map(inside),
    elements: edit.elements?.map(inside),
    webcam: isFirstFilmed
      ? inside({ startSeconds: webcamOffsetSeconds, endSeconds: cut.sourceDurationSeconds })
      : edit.webcam && inside(edit.webcam),
  };
  if (sameData(carried, edit)) return after;
  // Nobody has edited the clip now. An edit of a computer whose clock is ahead must not become an older one.
  const updatedAt = new Date(Date.parse(edit.updatedAt) + 1 || Date.now()).toISOString();
  return { ...after, userEdit: { ...carried, updatedAt } };
}
