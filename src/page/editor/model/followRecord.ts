import type { ClipRecord } from "#model/clip.ts";
import { carriedOver } from "#model/editing/laterFootage.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { sameData } from "#model/sameData.ts";
import { cameraElement, type EditorState } from "./document.ts";
import { documentsEqual } from "./equality.ts";
import { canRedo, canUndo, createHistory, type EditorHistory, editorHistory, keepView } from "./history.ts";
import { reconcileState } from "./reconcile.ts";
import { automaticState } from "./savedEdit.ts";

/**
 * What becomes of the open document when a newer record of its clip arrives, which holds the document `stored`. Without
 * changes of its own the open one is replaced by that. An edited one stays, saved or not, and takes over only what came
 * with the footage: a clip opened right after its trade has a provisional length and plan, and no camera yet. Only what
 * another computer has saved since takes the place of an edit that is saved, as a step that Undo takes back.
 */
export function followRecord(
  history: EditorHistory,
  before: ClipRecord,
  after: ClipRecord,
  stored: EditorState,
  isSaved: boolean,
): EditorHistory {
  const { present } = history;
  const changed = canUndo(history) || canRedo(history) || history.beforeGesture !== undefined;
  const isSameEdit = after.userEdit !== undefined && sameData(before.userEdit, after.userEdit);
  // Changes made before there was a plan, as while a merge is being joined, were never saved. They must not replace the
  // edits that the merge brings along from its parts.
  const unsaved = present.segments.length === 0 && !effectiveEdit(before).plan && effectiveEdit(after).plan;
  if ((!changed && !isSameEdit) || unsaved)
    return documentsEqual(stored, present) ? history : createHistory(keepView(stored, present));
  const isFromElsewhere = !isSameEdit && !sameData(newsIn(before), newsIn(after));
  if (isSaved && isFromElsewhere)
    return editorHistory(history, { type: "commit", document: keepView(stored, present) });
  return sameData(footageOf(before), footageOf(after)) ? history : withFootage(history, before, after);
}

/** It differs once the clip has taken over what another computer has saved in the cloud, or in the folder that they share. */
const newsIn = ({ cloudProject, vault }: ClipRecord) => [cloudProject?.revision, vault?.lastHeard];

const footageOf = (clip: ClipRecord) => {
  const { durationSeconds, autoEdit, webcamPath, webcamOffsetSeconds, lostFootage } = clip;
  return { durationSeconds, autoEdit, hasCamera: Boolean(webcamPath), webcamOffsetSeconds, lostFootage };
};

/** Takes over the new footage, also into every document that undo and redo can bring back. */
function withFootage(history: EditorHistory, before: ClipRecord, after: ClipRecord): EditorHistory {
  const next = automaticState(after);
  const { hasWebcamRecording, webcamOffsetSeconds } = next;
  // The edit of a clip from another computer may have taken the camera out there, so it is not added here.
  const camera = before.webcamPath || after.cloudSource ? undefined : cameraElement(next);
  const carried = (state: EditorState): EditorState => {
    const { cut, inside } = carriedOver(state, before, after);
    const elements = state.elements.map(inside);
    return reconcileState({
      ...state,
      ...cut,
      elements: camera ? [...elements, camera] : elements,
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
