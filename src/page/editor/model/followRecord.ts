import type { ClipRecord } from "#model/clip.ts";
import { effectiveEdit, playable } from "#model/effectiveEdit.ts";
import { canRedo, canUndo, createHistory } from "../../logic/history.ts";
import { cameraElement, type EditorState } from "./document.ts";
import { documentsEqual, sameData } from "./equality.ts";
import { type EditorHistory, keepView } from "./history.ts";
import { normalizeUserSegments } from "./plan.ts";
import { reconcileState } from "./reconcile.ts";
import { automaticState } from "./savedEdit.ts";

/**
 * The open document once a newer record of its clip has arrived, which says `stored`. Without changes of its own it
 * becomes that. An edit stays, be it under way or saved, and takes over what came with the footage: a clip opened right
 * after its trade has a provisional length and plan, and no camera yet.
 */
export function followRecord(
  history: EditorHistory,
  before: ClipRecord,
  after: ClipRecord,
  stored: EditorState,
): EditorHistory {
  const { present } = history;
  const changed = canUndo(history) || canRedo(history) || history.beforeGesture !== undefined;
  const isSameEdit = after.userEdit !== undefined && sameData(before.userEdit, after.userEdit);
  // What was done without a plan, as to a merge being joined, was never saved and must not replace its parts' edits.
  const unsaved = present.segments.length === 0 && !effectiveEdit(before).plan && effectiveEdit(after).plan;
  // An export that was asked for in another strategy leaves that on the clip.
  const isRestyled = isSameEdit && before.template !== after.template;
  if ((!changed && (!isSameEdit || isRestyled)) || unsaved)
    return documentsEqual(stored, present) ? history : createHistory(after.id, keepView(stored, present));
  if (!isRestyled && sameData(footageOf(before), footageOf(after))) return history;
  return withFootage(history, before, after, isRestyled ? { template: after.template } : {});
}

const footageOf = (clip: ClipRecord) => {
  const { durationSeconds, autoEdit, webcamPath, webcamOffsetSeconds, lostFootage } = clip;
  return { durationSeconds, autoEdit, hasCamera: Boolean(webcamPath), webcamOffsetSeconds, lostFootage };
};

/** Changes every document that undo and redo can bring back, too. */
function withFootage(
  history: EditorHistory,
  before: ClipRecord,
  after: ClipRecord,
  strategy: Partial<EditorState>,
): EditorHistory {
  const [old, next] = [automaticState(before), automaticState(after)];
  const { hasWebcamRecording, webcamOffsetSeconds } = next;
  // Another computer's camera may have been taken out there.
  const camera = before.webcamPath || after.cloudSource ? undefined : cameraElement(next);
  const measured = next.sourceDurationSeconds !== old.sourceDurationSeconds;
  const carried = (state: EditorState): EditorState => {
    const { sourceDurationSeconds } = measured ? next : state;
    const cut = normalizeUserSegments(playable(state.segments, after), sourceDurationSeconds);
    const isOwnCut = cut.length > 0 && !sameData(state.segments, old.segments);
    return reconcileState({
      ...state,
      ...strategy,
      sourceDurationSeconds,
      segments: isOwnCut ? cut : next.segments,
      elements: camera ? [...state.elements, camera] : state.elements,
      hasWebcamRecording,
      webcamOffsetSeconds,
    });
  };
  const { past, present, future, beforeGesture } = history;
  return {
    ...history,
    past: past.map(carried),
    present: carried(present),
    future: future.map(carried),
    beforeGesture: beforeGesture && carried(beforeGesture),
  };
}
