import type { ClipRecord } from "#model/clip.ts";
import { canRedo, canUndo, createHistory } from "../../logic/history.ts";
import { cameraElement } from "./document.ts";
import { documentsEqual, sameData } from "./equality.ts";
import { type EditorHistory, keepView, rewriteHistory } from "./history.ts";
import { normalizeUserSegments } from "./plan.ts";
import { reconcileState } from "./reconcile.ts";
import { automaticState, createEditorState, type Layouts, orElse, playable } from "./savedEdit.ts";

/**
 * The open document once a newer record of its clip has arrived. Without changes of its own it becomes what the record
 * says. An edit under way stays, and takes over what came with the footage: a clip opened right after its trade has a
 * provisional length and plan, and no camera yet.
 */
export function followRecord(
  history: EditorHistory,
  before: ClipRecord,
  after: ClipRecord,
  layouts?: Layouts,
): EditorHistory {
  const { present } = history;
  const stored = createEditorState(after, layouts);
  const changed = canUndo(history) || canRedo(history) || history.beforeGesture !== undefined;
  // What was done without a plan, as to a merge being joined, was never saved and must not replace its parts' edits.
  const planless = present.segments.length === 0 && stored.segments.length > 0;
  if (!changed || planless)
    return documentsEqual(stored, present) ? history : createHistory(after.id, keepView(stored, present));
  return sameData(footageOf(before), footageOf(after)) ? history : withFootage(history, before, after);
}

const footageOf = (clip: ClipRecord) => {
  const { durationSeconds, autoEdit, webcamPath, webcamOffsetSeconds, lostFootage } = clip;
  return { durationSeconds, autoEdit, hasCamera: Boolean(webcamPath), webcamOffsetSeconds, lostFootage };
};

function withFootage(history: EditorHistory, before: ClipRecord, after: ClipRecord): EditorHistory {
  const [old, next] = [automaticState(before), automaticState(after)];
  const { hasWebcamRecording, webcamOffsetSeconds } = next;
  const camera = before.webcamPath ? undefined : cameraElement(next);
  const measured = next.sourceDurationSeconds !== old.sourceDurationSeconds;
  return rewriteHistory(history, (state) => {
    const { sourceDurationSeconds } = measured ? next : state;
    const cut = normalizeUserSegments(playable(state.segments, after), sourceDurationSeconds);
    return reconcileState({
      ...state,
      sourceDurationSeconds,
      segments: sameData(state.segments, old.segments) ? next.segments : orElse(cut, next.segments),
      elements: camera ? [...state.elements, camera] : state.elements,
      hasWebcamRecording,
      webcamOffsetSeconds,
    });
  });
}
