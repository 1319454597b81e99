import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";

/**
 * A list of any length that draws only the rows near the visible part. The style sheet decides the columns;
 * all items must be equally high.
 */
export interface WindowedProps<Item> {
  items: readonly Item[];
  itemKey: (item: Item) => string;
  /** Style class of the list, a CSS grid. */
  className: string;
  label: string;
  tour?: string;
  children: (item: Item) => ReactNode;
}

const FIRST_GUESS = 12;
/** Drawn above and below the visible part, ready for the next turn of the wheel. */
const SPARE_PX = 320;

export function Windowed<Item>({ items, itemKey, className, label, tour, children }: WindowedProps<Item>) {
  const frame = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const scroller = useRef<HTMLElement>(null);
  const grid = useRef({ columns: 1, rowHeight: 0 });
  const [range, setRange] = useState({ from: 0, to: FIRST_GUESS });
  const count = items.length;

  const look = useCallback(() => {
    const { columns, rowHeight } = grid.current;
    const view = scroller.current!;
    if (!rowHeight) return;
    const above = view.getBoundingClientRect().top - frame.current!.getBoundingClientRect().top;
    const firstRow = Math.max(0, Math.floor((above - SPARE_PX) / rowHeight));
    const lastRow = Math.ceil((above + view.clientHeight + SPARE_PX) / rowHeight);
    const last = Math.max(0, Math.ceil(count / columns) - 1);
    const from = Math.min(firstRow, last) * columns;
    const to = Math.max(from + columns, lastRow * columns);
    setRange((now) => (now.from === from && now.to === to ? now : { from, to }));
  }, [count]);

  const measure = useCallback(() => {
    scroller.current ??= scrollerOf(frame.current!);
    const style = getComputedStyle(list.current!);
    const height = list.current!.firstElementChild?.getBoundingClientRect().height ?? 0;
    const gap = Number.parseFloat(style.rowGap) || 0;
    grid.current = { columns: style.gridTemplateColumns.split(" ").length, rowHeight: height + gap };
    frame.current!.style.height = `${Math.ceil(count / grid.current.columns) * (height + gap) - gap}px`;
    look();
  }, [count, look]);

  useLayoutEffect(measure, [measure]);

  useEffect(() => {
    const view = scroller.current!;
    const resized = new ResizeObserver(measure);
    resized.observe(frame.current!);
    resized.observe(view);
    view.addEventListener("scroll", look, { passive: true });
    return () => {
      resized.disconnect();
      view.removeEventListener("scroll", look);
    };
  }, [measure, look]);

  // Padding keeps every drawn item where it is on the page, so that nothing is painted twice.
  const top = (range.from / grid.current.columns) * grid.current.rowHeight;
  return (
    <div ref={frame} className="windowed">
      <ul ref={list} className={className} aria-label={label} data-tour={tour} style={{ paddingTop: top }}>
        {items.slice(range.from, range.to).map((item, index) => (
          <li key={itemKey(item)} aria-setsize={count} aria-posinset={range.from + index + 1}>
            {children(item)}
          </li>
        ))}
      </ul>
    </div>
  );
}

function scrollerOf(element: HTMLElement): HTMLElement {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return document.documentElement;
}
