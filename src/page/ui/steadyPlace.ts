import { useLayoutEffect, useRef } from "react";

/** How a list of equally high rows is laid out, in pixels. */
export interface Grid {
  columns: number;
  /** From one row to the next. */
  pitch: number;
  gap: number;
  /** Where the list begins in what scrolls. */
  top: number;
  /** Height of what is docked over the list. */
  covered: number;
}

interface List<Item> {
  items: readonly Item[];
  itemKey: (item: Item) => string;
  grid: Grid;
  search: string;
  scroller: () => HTMLElement | null;
  /** As the user left it: the browser moves a list that has become shorter at once. */
  scrolledTo: () => number;
}

interface Place {
  /** What stands first in view, and may stand there again; then what followed it. */
  keys: string[];
  /** From the top of the free view. */
  below: number;
}

/** Keeps what is in view where it is while a list gets other items, or another form. */
export function useSteadyPlace<Item>({
  items,
  itemKey,
  grid,
  search,
  scroller,
  scrolledTo,
}: List<Item>): void {
  const shown = useRef({ items, grid, search });
  const beforeSearch = useRef<Place>(undefined);
  const kept = useRef<{ place: Place; scrolledTo: number }>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only these change what is in view
  useLayoutEffect(() => {
    const before = shown.current;
    shown.current = { items, grid, search };
    const view = scroller();
    if (before.grid.pitch === 0 || !view || items.length === 0) return;

    // Whoever has not scrolled since finds the same entry again, though a row of several began with another.
    const left =
      Math.abs((kept.current?.scrolledTo ?? Number.NaN) - scrolledTo()) < 1
        ? kept.current?.place
        : placeIn(before.items.map(itemKey), before.grid, scrolledTo());
    const isOtherSearch = search !== before.search;
    if (isOtherSearch && !before.search) beforeSearch.current = left;
    const place = isOtherSearch ? !search && beforeSearch.current : left;
    if (!left && !place) return;

    const indexes = new Map(items.map((item, index) => [itemKey(item), index]));
    const key = place ? place.keys.find((candidate) => indexes.has(candidate)) : undefined;
    const row = Math.floor((indexes.get(key ?? "") ?? 0) / grid.columns);
    const below = place ? Math.min(place.below, grid.pitch) : 0;
    view.scrollTop = grid.top + row * grid.pitch - grid.covered - below;
    kept.current = place ? { place, scrolledTo: view.scrollTop } : undefined;
  }, [items, grid, search]);
}

/** Nothing while the list's beginning is in view, or the list is not. */
function placeIn(
  keys: string[],
  { columns, pitch, top, covered }: Grid,
  scrolledTo: number,
): Place | undefined {
  const rowsAbove = (scrolledTo + covered - top) / pitch;
  const row = Math.ceil(rowsAbove);
  if (rowsAbove <= 0 || row * columns >= keys.length) return undefined;
  return { keys: keys.slice(row * columns), below: (row - rowsAbove) * pitch };
}
