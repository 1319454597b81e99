/** A new list with one entry moved. If a position lies outside the list, the order stays as it was. */
export function reorderParts<Part>(list: readonly Part[], from: number, to: number): Part[] {
  const parts = [...list];
  const inside = (index: number) => Number.isInteger(index) && index >= 0 && index < parts.length;
  if (inside(from) && inside(to)) parts.splice(to, 0, ...parts.splice(from, 1));
  return parts;
}
