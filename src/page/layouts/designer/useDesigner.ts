import { useState } from "react";
import type { ClipLayout, LayoutElement, LayoutElementKind } from "#model/layouts/layout.ts";
import { canRedo, canUndo } from "../../logic/history.ts";
import { createElement, createId, reorderElement, topZ, touchLayout } from "../../logic/layoutDocument.ts";
import { clampRect } from "../../logic/layoutGeometry.ts";
import { useVelmoraStore } from "../../store/index.ts";

export type Restack = Parameters<typeof reorderElement>[2];
export type ElementPatch = Partial<Omit<LayoutElement, "id" | "kind">>;
/** How an edit enters the history: as a step, riding on the last step, or as one move of a drag. */
export type Recording = "commit" | "replace" | "live";
export type Designer = ReturnType<typeof useDesigner>;

interface Selection {
  id: string | undefined;
  isBlank?: boolean;
}

const DUPLICATE_OFFSET = 0.02;

/** The selection, and the edits of the draft. The draft and its history live in the store. */
export function useDesigner(draft: ClipLayout) {
  const undoable = useVelmoraStore(({ layoutDraft }) => !!layoutDraft && canUndo(layoutDraft));
  const redoable = useVelmoraStore(({ layoutDraft }) => !!layoutDraft && canRedo(layoutDraft));
  const [selection, setSelection] = useState<Selection>({ id: draft.elements[0]?.id });
  const select = (id: string | undefined) => setSelection({ id });
  const selected = draft.elements.find(({ id }) => id === selection.id);
  if (selection.id !== undefined && !selected) select(draft.elements.at(-1)?.id);

  /** Between two events the draft may have moved on; edits start from what it is now. */
  const current = () => useVelmoraStore.getState().layoutDraft?.present ?? draft;
  const { updateLayoutDraft } = useVelmoraStore.getState();

  const apply = (next: ClipLayout, type: Recording = "commit") =>
    updateLayoutDraft(draft.id, { type, document: touchLayout(next) });
  const applyElements = (elements: LayoutElement[], recording?: Recording) =>
    apply({ ...current(), elements }, recording);
  const add = (element: LayoutElement, isBlank = false) => {
    applyElements([...current().elements, element]);
    setSelection({ id: element.id, isBlank });
  };

  return {
    selected,
    /** It was added this moment, and waits for its words. */
    selectedIsBlank: selection.isBlank === true,
    select,
    apply,
    canUndo: undoable,
    canRedo: redoable,
    undo: () => updateLayoutDraft(draft.id, { type: "undo" }),
    redo: () => updateLayoutDraft(draft.id, { type: "redo" }),
    endDrag: () => updateLayoutDraft(draft.id, { type: "settle" }),
    updateElement(id: string, patch: ElementPatch, recording?: Recording) {
      applyElements(
        current().elements.map((element) => (element.id === id ? { ...element, ...patch } : element)),
        recording,
      );
    },
    addElement(kind: LayoutElementKind) {
      const { aspect, elements } = current();
      add(createElement(kind, aspect, elements), kind === "text");
    },
    duplicateElement(id: string) {
      const { elements } = current();
      const source = elements.find((element) => element.id === id);
      if (!source) return;
      const { x, y } = source.rect;
      add({
        ...source,
        id: createId("element"),
        z: topZ(elements) + 1,
        rect: clampRect({ ...source.rect, x: x + DUPLICATE_OFFSET, y: y + DUPLICATE_OFFSET }),
      });
    },
    removeElement: (id: string) => applyElements(current().elements.filter((element) => element.id !== id)),
    reorder: (id: string, move: Restack) => applyElements(reorderElement(current().elements, id, move)),
  };
}
