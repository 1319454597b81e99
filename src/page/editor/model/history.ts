import type { EditorState } from "./document.ts";
import { documentsEqual } from "./equality.ts";
import { selectionIn } from "./playhead.ts";
import { reconcileState } from "./reconcile.ts";

const MAX_STEPS = 100;

/** An edit with its way back and forward. Whoever holds the history holds the document: `present`. */
export interface EditorHistory {
  /** Oldest first. */
  past: readonly EditorState[];
  present: EditorState;
  /** The next to redo first. */
  future: readonly EditorState[];
  /** The document as it was when the drag under way began. */
  beforeGesture?: EditorState;
}

export type HistoryAction =
  /** An edit: one step back. */
  | { type: "commit"; document: EditorState }
  /** A change that is no step of its own. */
  | { type: "replace"; document: EditorState }
  /** One move of a drag. All moves up to "settle" are one step together. */
  | { type: "live"; document: EditorState }
  | { type: "settle" | "undo" | "redo" };

export const createHistory = (present: EditorState): EditorHistory => ({
  past: [],
  present,
  future: [],
});

export const canUndo = ({ past }: EditorHistory): boolean => past.length > 0;
export const canRedo = ({ future }: EditorHistory): boolean => future.length > 0;

/** Another document, with the playhead and the selection where they are. */
export const keepView = (document: EditorState, present: EditorState): EditorState =>
  reconcileState({
    ...document,
    playheadOutputSeconds: present.playheadOutputSeconds,
    selection: selectionIn(document.segments, present),
  });

export function editorHistory(before: EditorHistory, action: HistoryAction): EditorHistory {
  if (action.type === "replace") return withPresent(before, action.document);
  if (action.type === "live")
    return { ...before, present: action.document, beforeGesture: before.beforeGesture ?? before.present };
  const history = settled(before);
  const { past, present, future } = history;
  if (action.type === "commit") return step(history, present, action.document);
  if (action.type === "undo" && canUndo(history))
    return {
      past: past.slice(0, -1),
      present: keepView(past.at(-1)!, present),
      future: [present, ...future],
    };
  if (action.type === "redo" && canRedo(history))
    return { past: [...past, present], present: keepView(future[0]!, present), future: future.slice(1) };
  return history;
}

/** Moving the playhead or selecting something is no step. */
const step = (history: EditorHistory, from: EditorState, present: EditorState): EditorHistory =>
  documentsEqual(from, present)
    ? withPresent(history, present)
    : { past: [...history.past, from].slice(-MAX_STEPS), present, future: [] };

function settled(history: EditorHistory): EditorHistory {
  const { beforeGesture, ...rest } = history;
  return beforeGesture === undefined ? history : step(rest, beforeGesture, rest.present);
}

const withPresent = (history: EditorHistory, present: EditorState): EditorHistory =>
  present === history.present ? history : { ...history, present };
