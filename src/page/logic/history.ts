/** A document with its way back and forward. Whoever holds the history holds the document: `present`. */
export interface History<Document> {
  /** Whose history this is. Another document starts a history of its own. */
  id: string;
  /** Oldest first. */
  past: readonly Document[];
  present: Document;
  /** The next to redo first. */
  future: readonly Document[];
  /** The document as it was when the drag under way began. */
  beforeGesture?: Document;
}

export type HistoryAction<Document> =
  /** An edit: one step back. */
  | { type: "commit"; document: Document }
  /** A change that is no step of its own. */
  | { type: "replace"; document: Document }
  /** One move of a drag. All moves up to "settle" are one step together. */
  | { type: "live"; document: Document }
  | { type: "settle" | "undo" | "redo" };

export interface HistoryRules<Document> {
  maxSteps: number;
  /** Whether going from one to the other is no step, as when only the selection differs. */
  same?: (one: Document, other: Document) => boolean;
  /** What undo and redo make of the document they bring back, given the one they replace. */
  restore?: (restored: Document, present: Document) => Document;
}

export const createHistory = <Document>(id: string, present: Document): History<Document> => ({
  id,
  past: [],
  present,
  future: [],
});

export const canUndo = ({ past }: History<unknown>): boolean => past.length > 0;
export const canRedo = ({ future }: History<unknown>): boolean => future.length > 0;

/** The reducer of one kind of document. It drops an action that names another document, such as a late answer. */
export function historyReducer<Document>({
  maxSteps,
  same = Object.is,
  restore = (restored) => restored,
}: HistoryRules<Document>) {
  const step = (history: History<Document>, from: Document, present: Document): History<Document> =>
    same(from, present)
      ? withPresent(history, present)
      : { id: history.id, past: [...history.past, from].slice(-maxSteps), present, future: [] };

  const settled = (history: History<Document>): History<Document> => {
    const { beforeGesture, ...rest } = history;
    return beforeGesture === undefined ? history : step(rest, beforeGesture, rest.present);
  };

  return (before: History<Document>, action: HistoryAction<Document> & { id: string }): History<Document> => {
    if (action.id !== before.id) return before;
    if (action.type === "replace") return withPresent(before, action.document);
    if (action.type === "live") {
      return { ...before, present: action.document, beforeGesture: before.beforeGesture ?? before.present };
    }
    const history = settled(before);
    const { id, past, present, future } = history;
    if (action.type === "commit") return step(history, present, action.document);
    if (action.type === "undo" && canUndo(history)) {
      return {
        id,
        past: past.slice(0, -1),
        present: restore(past.at(-1)!, present),
        future: [present, ...future],
      };
    }
    if (action.type === "redo" && canRedo(history)) {
      return { id, past: [...past, present], present: restore(future[0]!, present), future: future.slice(1) };
    }
    return history;
  };
}

const withPresent = <Document>(history: History<Document>, present: Document): History<Document> =>
  present === history.present ? history : { ...history, present };
