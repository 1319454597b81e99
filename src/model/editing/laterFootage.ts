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

/** The user's own cut stays, as far as it was recorded. An automatic one gives way to that of today. */
export function carriedCut(cut: Cut, before: ClipRecord, after: ClipRecord): Cut {
  const [old, next] = [automaticCut(before), automaticCut(after)];
  const isMeasured = next.sourceDurationSeconds !== old.sourceDurationSeconds;
  const { sourceDurationSeconds } = isMeasured ? next : cut;
  const own = normalizeUserSegments(playable(cut.segments, after), sourceDurationSeconds);
  const isOwn = own.length > 0 && !sameData(cut.segments, old.segments);
  return { sourceDurationSeconds, segments: isOwn ? own : next.segments };
}

/** Keeps the element within the recording. One that lasted to its end goes on to the new one. */
export const carriedRange = <Element extends ElementRange>(element: Element, old: number, next: number) => ({
  ...element,
  ...clampElementRange(element.endSeconds < old ? element : { ...element, endSeconds: next }, next),
});

/** The record after its footage has come or changed, with the edit carried over to that. */
export function withCarriedEdit(before: ClipRecord, landed: ClipRecord): ClipRecord {
  const isVoiced = before.autoEdit?.isVoiced;
  const after = isVoiced === undefined ? landed : { ...landed, autoEdit: withVoice(landed, isVoiced) };
  const { userEdit: edit, webcamPath, webcamOffsetSeconds = 0 } = after;
  if (!edit) return after;
  const cut = carriedCut(edit, before, after);
  const { sourceDurationSeconds: endSeconds, segments } = cut;
  const inside = <Element extends ElementRange>(element: Element): Element =>
    carriedRange(element, edit.sourceDurationSeconds, endSeconds);
  const isFirstFilmed = webcamPath && !before.webcamPath && !isVoiceAlone(after);
  const carried = {
    ...edit,
    ...cut,
    estimatedDurationSeconds: roundSeconds(planOutputSeconds(segments)),
    overlays: edit.overlays.map(inside),
    elements: edit.elements?.map(inside),
    webcam: isFirstFilmed
      ? inside({ startSeconds: webcamOffsetSeconds, endSeconds })
      : edit.webcam && inside(edit.webcam),
  };
  if (sameData(carried, edit)) return after;
  // Nobody has edited the clip now. An edit of a computer whose clock is ahead must not become an older one.
  const updatedAt = new Date(Date.parse(edit.updatedAt) + 1 || Date.now()).toISOString();
  return { ...after, userEdit: { ...carried, updatedAt } };
}
