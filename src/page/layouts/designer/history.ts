import type { ClipLayout } from "#model/layout.ts";

/** Whole earlier documents: the newest to undo stands last, the next to redo first. */
export interface LayoutHistory {
  undo: ClipLayout[];
  redo: ClipLayout[];
}

const MAX_STEPS = 50;
export const EMPTY_HISTORY: LayoutHistory = { undo: [], redo: [] };

export const recorded = ({ undo }: LayoutHistory, draft: ClipLayout): LayoutHistory => ({
  undo: [...undo, draft].slice(-MAX_STEPS),
  redo: [],
});

/** A press that moved nothing was no edit. */
export const withoutNewest = ({ undo, redo }: LayoutHistory): LayoutHistory => ({
  undo: undo.slice(0, -1),
  redo,
});

export interface Step {
  history: LayoutHistory;
  draft: ClipLayout;
}

export function undone({ undo, redo }: LayoutHistory, draft: ClipLayout): Step | undefined {
  const earlier = undo.at(-1);
  if (!earlier) return;
  return { draft: earlier, history: { undo: undo.slice(0, -1), redo: [draft, ...redo].slice(0, MAX_STEPS) } };
}

export function redone({ undo, redo }: LayoutHistory, draft: ClipLayout): Step | undefined {
  const [later, ...rest] = redo;
  if (!later) return;
  return { draft: later, history: { undo: [...undo, draft].slice(-MAX_STEPS), redo: rest } };
}
