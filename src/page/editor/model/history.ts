import { type History, historyReducer } from "../../logic/history.ts";
import type { EditorState } from "./document.ts";
import { documentsEqual } from "./equality.ts";
import { selectionIn } from "./playhead.ts";
import { reconcileState } from "./reconcile.ts";

export type EditorHistory = History<EditorState>;

/** Another document, with the playhead and the selection where they are. */
export const keepView = (document: EditorState, present: EditorState): EditorState =>
  reconcileState({
    ...document,
    playheadOutputSeconds: present.playheadOutputSeconds,
    selection: selectionIn(document.segments, present),
  });

/** Undo and redo. Moving the playhead or selecting something is no step. */
export const editorHistory = historyReducer<EditorState>({
  maxSteps: 100,
  same: documentsEqual,
  restore: keepView,
});
