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
const SPARE_ROWS = 3;

export function Windowed<Item>({ items, itemKey, className, label, tour, children }: WindowedProps<Item>) {
  const frame = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const grid = useRef({ columns: 1, rowHeight: 0, gap: 0 });
  const [range, setRange] = useState({ from: 0, to: FIRST_GUESS });
  const count = items.length;

  const look = useCallback(() => {
    const { columns, rowHeight } = grid.current;
    const scroller = scrollerOf(frame.current!);
    if (!rowHeight) return;
    const above = scroller.getBoundingClientRect().top - frame.current!.getBoundingClientRect().top;
    const firstRow = Math.max(0, Math.floor(above / rowHeight) - SPARE_ROWS);
    const lastRow = Math.ceil((above + scroller.clientHeight) / rowHeight) + SPARE_ROWS;
    const last = Math.max(0, Math.ceil(count / columns) - 1);
    const from = Math.min(firstRow, last) * columns;
    const to = Math.max(from + columns, lastRow * columns);
    setRange((now) => (now.from === from && now.to === to ? now : { from, to }));
  }, [count]);

  const measure = useCallback(() => {
    const style = getComputedStyle(list.current!);
    const height = list.current!.firstElementChild?.getBoundingClientRect().height ?? 0;
    const gap = Number.parseFloat(style.rowGap) || 0;
    grid.current = { columns: style.gridTemplateColumns.split(" ").length, rowHeight: height + gap, gap };
    frame.current!.style.height = `${Math.ceil(count / grid.current.columns) * (height + gap) - gap}px`;
    look();
  }, [count, look]);

  useLayoutEffect(measure, [measure]);

  useEffect(() => {
    const scroller = scrollerOf(frame.current!);
    const resized = new ResizeObserver(measure);
    resized.observe(frame.current!);
    resized.observe(scroller);
    scroller.addEventListener("scroll", look, { passive: true });
    return () => {
      resized.disconnect();
      scroller.removeEventListener("scroll", look);
    };
  }, [measure, look]);

  const top = (range.from / grid.current.columns) * grid.current.rowHeight;
  return (
    <div ref={frame} className="vl-windowed">
      <ul
        ref={list}
        className={className}
        aria-label={label}
        data-tour={tour}
        style={{ translate: `0 ${top}px` }}
      >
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
