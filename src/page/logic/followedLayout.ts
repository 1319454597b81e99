import type { ClipLayout } from "#model/layouts/layout.ts";
import { sameData } from "#model/sameData.ts";

/**
 * A draft that began with the layout as it was before, now that another computer has changed that. What nobody has changed
 * in the draft follows, so that saving it brings back nothing that was removed there.
 */
export function followedLayout(draft: ClipLayout, before: ClipLayout, after: ClipLayout): ClipLayout {
  const follow = <Field extends "name" | "aspect" | "background">(field: Field): ClipLayout[Field] =>
    draft[field] === before[field] ? after[field] : draft[field];
  const known = new Map(before.elements.map((element) => [element.id, element]));
  const theirs = new Map(after.elements.map((element) => [element.id, element]));
  const own = new Set(draft.elements.map(({ id }) => id));
  const kept = draft.elements.flatMap((element) => {
    const old = known.get(element.id);
    if (!old) return element;
    return (sameData(element, old) ? theirs.get(element.id) : theirs.has(element.id) && element) || [];
  });
  const added = after.elements.filter(({ id }) => !known.has(id) && !own.has(id));
  return {
    ...draft,
    name: follow("name"),
    aspect: follow("aspect"),
    background: follow("background"),
    elements: [...kept, ...added],
  };
}
