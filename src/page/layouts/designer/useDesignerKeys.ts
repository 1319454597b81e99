/*
 * Turns key presses into calls on the designer. A press that was used has its browser default
 * stopped, while one made during typing, or with no meaning here, goes on as usual.
 */
import { clampRect, NUDGE_STEP, NUDGE_STEP_LARGE } from "../../logic/layoutGeometry.ts";
import { ARROWS, isTyping, shortcutKey, useKeys } from "../../ui/index.ts";
import type { Designer } from "./useDesigner.ts";

/** The designer's shortcuts, from anywhere in the window but its fields. */
export function useDesignerKeys(designer: Designer): void {
  useKeys("screen", (event) => {
    if (!isTyping(event) && actOn(designer, event)) event.preventDefault();
  });
}

/** Whether the press was used. */
function actOn(designer: Designer, event: KeyboardEvent): boolean {
  const { key, metaKey, ctrlKey, shiftKey } = event;
  const command = metaKey || ctrlKey;
  const letter = shortcutKey(event);
  const { selected } = designer;
  if (command && letter === "z") {
    if (shiftKey) designer.redo();
    else designer.undo();
    return true;
  }
  // Undo and redo are dealt with above because they need no selection. The keys below act on the
  // selected element.
  if (!selected) return false;
  const arrow = ARROWS[key];
  if (command && letter === "d") designer.duplicateElement(selected.id);
  else if (key === "Delete" || key === "Backspace") designer.removeElement(selected.id);
  else if (key === "[") designer.reorder(selected.id, "backward");
  else if (key === "]") designer.reorder(selected.id, "forward");
  else if (arrow) {
    const step = shiftKey ? NUDGE_STEP_LARGE : NUDGE_STEP;
    const { rect } = selected;
    const moved = { ...rect, x: rect.x + arrow[0] * step, y: rect.y + arrow[1] * step };
    // The edit is recorded, as no third argument is given, so each press is an undo step of its
    // own.
    designer.updateElement(selected.id, { rect: clampRect(moved) });
  } else {
    // Escape clears the selection but counts as unused, so its default action still happens.
    if (key === "Escape") designer.select(undefined);
    return false;
  }
  return true;
}
