import { useState } from "react";
import type { ClipLayout, LayoutAspect, LayoutElement, LayoutElementKind } from "#model/layouts/layout.ts";
import {
  createElement,
  createId,
  reorderElement,
  retargetAspect,
  topZ,
  touchLayout,
} from "../../logic/layoutDocument.ts";
import { clampRect } from "../../logic/layoutGeometry.ts";
import { useVelmoraStore } from "../../store/index.ts";

export type Restack = Parameters<typeof reorderElement>[2];
export type ElementPatch = Partial<Omit<LayoutElement, "id" | "kind">>;
export type Designer = ReturnType<typeof useDesigner>;

const DUPLICATE_OFFSET = 0.02;
const MAX_STEPS = 50;
/** The documents before the present one, oldest first, and those that were undone, the next to redo first. */
const NO_STEPS = { past: [] as ClipLayout[], future: [] as ClipLayout[] };

interface Selection {
  id: string | undefined;
  /** Set for a text that was just added: its field takes the focus, as it is still to be written. */
  isBlank?: boolean;
}

/** The selection, the undo steps and the edits of the draft. The draft itself is in the store. */
export function useDesigner(draft: ClipLayout) {
  const [selection, setSelection] = useState<Selection>({ id: draft.elements[0]?.id });
  const select = (id: string | undefined) => setSelection({ id });
  const [{ past, future }, setSteps] = useState(NO_STEPS);
  const selected = draft.elements.find(({ id }) => id === selection.id);
  if (selection.id !== undefined && !selected) select(draft.elements.at(-1)?.id);

  const { updateLayoutDraft, duplicateLayoutDraft } = useVelmoraStore.getState();
  /** Read from the store, as the draft may have changed since it was last drawn. */
  const current = () => useVelmoraStore.getState().layoutDraft ?? draft;

  /** An edit that is not recorded is undone together with the one before it, as are all moves of a drag but the first. */
  const apply = (next: ClipLayout, recorded = true) => {
    const before = current();
    if (recorded) setSteps((steps) => ({ past: [...steps.past, before].slice(-MAX_STEPS), future: [] }));
    updateLayoutDraft(touchLayout(next));
  };
  const applyElements = (elements: LayoutElement[], recorded?: boolean) =>
    apply({ ...current(), elements }, recorded);
  const add = (element: LayoutElement, isBlank = false) => {
    applyElements([...current().elements, element]);
    setSelection({ id: element.id, isBlank });
  };

  return {
    selected,
    selectedIsBlank: selection.isBlank === true,
    select,
    apply,
    canUndo: past.length > 0,
    canRedo: future.length > 0,
    undo() {
      const previous = past.at(-1);
      if (!previous) return;
      setSteps({ past: past.slice(0, -1), future: [current(), ...future] });
      updateLayoutDraft(previous);
    },
    redo() {
      const [next, ...later] = future;
      if (!next) return;
      setSteps({ past: [...past, current()], future: later });
      updateLayoutDraft(next);
    },
    retarget: (aspect: LayoutAspect) => apply(retargetAspect(current(), aspect, past)),
    /** Forgets the steps so far: undo would bring back the layout that was copied. */
    duplicate() {
      duplicateLayoutDraft(current());
      setSteps(NO_STEPS);
    },
    updateElement: (id: string, patch: ElementPatch, recorded?: boolean) =>
      applyElements(
        current().elements.map((element) => (element.id === id ? { ...element, ...patch } : element)),
        recorded,
      ),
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
