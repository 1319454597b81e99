import { useEffect, useState } from "react";
import type { ClipLayout, LayoutElement, LayoutElementKind } from "#model/layout.ts";
import { createElement, reorderElement, touchLayout } from "../../logic/layoutDocument.ts";
import { clampRect } from "../../logic/layoutGeometry.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { EMPTY_HISTORY, recorded, redone, undone, withoutNewest } from "./history.ts";

export type Restack = Parameters<typeof reorderElement>[2];
export type ElementPatch = Partial<Omit<LayoutElement, "id" | "kind">>;
export type Designer = ReturnType<typeof useDesigner>;

const DUPLICATE_OFFSET = 0.02;

/** The draft's edits, with their way back. The draft itself lives in the store. */
export function useDesigner(draft: ClipLayout) {
  const [history, setHistory] = useState(EMPTY_HISTORY);
  const [selectedId, select] = useState(draft.elements[0]?.id);
  const selected = draft.elements.find(({ id }) => id === selectedId);

  /** Between two events the draft may have moved on; edits start from what it is now. */
  const current = () => useVelmoraStore.getState().layoutDraft ?? draft;
  const replace = useVelmoraStore.getState().updateLayoutDraft;

  const lastId = draft.elements.at(-1)?.id;
  useEffect(() => {
    if (selectedId !== undefined && !selected) select(lastId);
  }, [selectedId, selected, lastId]);

  const record = () => setHistory((now) => recorded(now, current()));
  const apply = (next: ClipLayout, keep = true) => {
    if (keep) record();
    replace(touchLayout(next));
  };
  const applyElements = (elements: LayoutElement[], keep?: boolean) =>
    apply({ ...current(), elements }, keep);
  const add = (element: LayoutElement) => {
    applyElements([...current().elements, element]);
    select(element.id);
  };
  const travel = (step: typeof undone) => () => {
    const taken = step(history, current());
    if (!taken) return;
    setHistory(taken.history);
    replace(taken.draft);
  };

  return {
    selected,
    select,
    record,
    forgetRecord: () => setHistory(withoutNewest),
    apply,
    canUndo: history.undo.length > 0,
    canRedo: history.redo.length > 0,
    undo: travel(undone),
    redo: travel(redone),
    updateElement(id: string, patch: ElementPatch, keep?: boolean) {
      applyElements(
        current().elements.map((element) => (element.id === id ? { ...element, ...patch } : element)),
        keep,
      );
    },
    addElement(kind: LayoutElementKind) {
      const { aspect, elements } = current();
      add(createElement(kind, aspect, elements));
    },
    duplicateElement(id: string) {
      const { aspect, elements } = current();
      const source = elements.find((element) => element.id === id);
      if (!source) return;
      const { id: copyId, z } = createElement(source.kind, aspect, elements);
      const { x, y } = source.rect;
      add({
        ...source,
        id: copyId,
        z,
        rect: clampRect({ ...source.rect, x: x + DUPLICATE_OFFSET, y: y + DUPLICATE_OFFSET }),
        ...(source.crop && { crop: { ...source.crop } }),
      });
    },
    removeElement: (id: string) => applyElements(current().elements.filter((element) => element.id !== id)),
    reorder: (id: string, move: Restack) => applyElements(reorderElement(current().elements, id, move)),
  };
}
