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

/** Only a change of the document is a step. */
export const editorHistory = historyReducer<EditorState>({
  maxSteps: 100,
  same: documentsEqual,
  restore: keepView,
});

/** Changes every document that undo and redo can bring back, and the present one. */
export const rewriteHistory = (
  history: EditorHistory,
  rewrite: (state: EditorState) => EditorState,
): EditorHistory => ({
  ...history,
  past: history.past.map(rewrite),
  present: rewrite(history.present),
  future: history.future.map(rewrite),
  beforeGesture: history.beforeGesture && rewrite(history.beforeGesture),
});
