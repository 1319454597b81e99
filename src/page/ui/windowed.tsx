import { useVirtualizer } from "@tanstack/react-virtual";
import {
  type FocusEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { scrollerOf } from "./scrollerOf.ts";
import "./windowed.css";

/**
 * A list of any length that draws only the rows near the visible part. The style sheet decides the columns; all items
 * must be equally high.
 */
export interface WindowedProps<Item> {
  items: readonly Item[];
  itemKey: (item: Item) => string;
  /** Style class of the list, a CSS grid. */
  className: string;
  label: string;
  tour?: string;
  /** What the items were searched for: a new search is shown from its first result on. */
  search?: string;
  children: (item: Item) => ReactNode;
}

/** How many items have arrived at the list's beginning since that was last in view. They wait until it is again. */
function useArrivals<Item>({ items, itemKey, search }: WindowedProps<Item>) {
  const [settled, setSettled] = useState({ items, search });
  // biome-ignore lint/correctness/useExhaustiveDependencies: an item always has the same key
  const arrived = useMemo(() => {
    if (items === settled.items) return 0;
    const known = new Set(settled.items.map(itemKey));
    return items.findIndex((item) => known.has(itemKey(item)));
  }, [items, settled]);
  const settle = (scrolled: boolean) => {
    const stays = scrolled && search === settled.search && arrived >= 0;
    if (items !== settled.items && !stays) setSettled({ items, search });
  };
  return [Math.max(0, arrived), settle] as const;
}

/** How the list is laid out, in pixels: `pitch` is from one row to the next, `top` where it begins in what scrolls. */
const UNMEASURED = { columns: 1, pitch: 0, gap: 0, top: 0 };
const FIRST_GUESS = 12;
/** Drawn above and below the visible part, ready for the next turn of the wheel. */
const SPARE_PX = 320;

export function Windowed<Item>(props: WindowedProps<Item>) {
  const { itemKey, className, label, tour, search, children } = props;
  const frame = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const shownFor = useRef(search);
  const [grid, setGrid] = useState(UNMEASURED);
  const { columns, pitch, gap } = grid;
  const [arrived, settle] = useArrivals(props);
  const items = props.items.slice(arrived);
  const count = Math.ceil(items.length / columns);
  const scroller = useCallback(() => frame.current && scrollerOf(frame.current), []);
  const rows = useVirtualizer({
    count,
    estimateSize: () => pitch,
    scrollMargin: grid.top,
    overscan: Math.ceil(SPARE_PX / (pitch || SPARE_PX)),
    getScrollElement: scroller,
    useFlushSync: false,
  });
  settle((rows.scrollOffset ?? 0) > grid.top);

  const measure = useCallback(() => {
    const first = list.current?.firstElementChild;
    const view = scroller();
    if (!first || !view) return;
    const style = getComputedStyle(first.parentElement!);
    const rowGap = Number.parseFloat(style.rowGap) || 0;
    const above = frame.current!.getBoundingClientRect().top - view.getBoundingClientRect().top;
    const now = {
      columns: style.gridTemplateColumns.split(" ").length,
      pitch: first.getBoundingClientRect().height + rowGap,
      gap: rowGap,
      top: Math.round(above + view.scrollTop),
    };
    setGrid((known) => (JSON.stringify(known) === JSON.stringify(now) ? known : now));
  }, [scroller]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the class decides how the list is laid out
  useLayoutEffect(measure, [measure, className, items.length === 0]);
  useEffect(() => {
    const resized = new ResizeObserver(measure);
    resized.observe(frame.current!);
    // What stands above the list may grow, and whatever holds both of them with it.
    const view = scroller();
    for (let outer = frame.current!.parentElement; outer && outer !== view; outer = outer.parentElement)
      resized.observe(outer);
    return () => resized.disconnect();
  }, [measure, scroller]);

  useLayoutEffect(() => {
    if (pitch) rows.measure();
  }, [pitch, rows]);
  useLayoutEffect(() => {
    if (shownFor.current !== search) scroller()?.scrollTo(0, 0);
    shownFor.current = search;
  }, [search, scroller]);

  const drawn = rows.getVirtualItems();
  const from = (drawn[0]?.index ?? 0) * columns;
  const to = pitch ? ((drawn.at(-1)?.index ?? 0) + 1) * columns : FIRST_GUESS;
  // Padding fills the place of the rows above, which are not drawn. So the drawn ones stay where they are on the page,
  // and need no new painting.
  const above = (from / columns) * pitch;
  return (
    <div
      ref={frame}
      className="vl-windowed"
      style={{ height: Math.max(0, count * pitch - gap) }}
      hidden={items.length === 0}
    >
      <ul
        ref={list}
        className={className}
        aria-label={label}
        data-tour={tour}
        style={{ paddingTop: above }}
        onFocus={(event) => enter(event, rows.scrollOffset ?? 0)}
      >
        {items.slice(from, to).map((item, index) => (
          <li key={itemKey(item)} aria-setsize={items.length} aria-posinset={from + index + 1}>
            {children(item)}
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * When Tab enters the list, this focuses an item in view. The browser itself may choose one of the spare rows beyond, and
 * has then scrolled there already; `scrolledTo` is where the user had left the list.
 */
function enter(focus: FocusEvent<HTMLUListElement>, scrolledTo: number): void {
  const { target, relatedTarget: left, currentTarget: list } = focus;
  if (!left || list.contains(left)) return;
  const scroller = scrollerOf(list);
  const view = scroller.getBoundingClientRect();
  const moved = scroller.scrollTop - scrolledTo;
  const inView = [...list.children].filter((item) => {
    const { scrollMarginTop, scrollMarginBottom } = getComputedStyle(item);
    const { top, height } = item.getBoundingClientRect();
    const middle = top + height / 2 + moved;
    return (
      middle > view.top + Number.parseFloat(scrollMarginTop) &&
      middle < view.bottom - Number.parseFloat(scrollMarginBottom)
    );
  });
  if (inView.some((item) => item.contains(target))) return;
  scroller.scrollTop = scrolledTo;
  const isBehind = list.compareDocumentPosition(left) & Node.DOCUMENT_POSITION_FOLLOWING;
  inView
    .at(isBehind ? -1 : 0)
    ?.querySelector("button")
    ?.focus();
}
