/** Always a new list; a move it cannot honour leaves the order as it was and never drops an entry. */
export function reorderParts<Part>(list: readonly Part[], from: number, to: number): Part[] {
  const parts = [...list];
  const inside = (index: number) => Number.isInteger(index) && index >= 0 && index < parts.length;
  if (inside(from) && inside(to)) parts.splice(to, 0, ...parts.splice(from, 1));
  return parts;
}
