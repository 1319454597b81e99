import { Activity, type ReactNode, useLayoutEffect, useRef } from "react";
import { scrollerOf } from "./scrollerOf.ts";

export interface KeptPlaceProps {
  /** Something else is shown in place of the children for a while. */
  covered: boolean;
  children: ReactNode;
}

/**
 * Hides its children while something else is shown, and brings them back as they were left: with their scroll position,
 * choices, typed texts and focus. While they are hidden they do no work.
 */
export const KeptPlace = ({ covered, children }: KeptPlaceProps) => (
  <Activity mode={covered ? "hidden" : "visible"}>
    {children}
    <Bookmark />
  </Activity>
);

/** Remembers scroll position and focus. Its effects end when the place is covered, and run anew when it is back. */
function Bookmark() {
  const mark = useRef<HTMLElement>(null);
  const focused = useRef<Element>(null);
  const scrolledTo = useRef(0);
  useLayoutEffect(() => {
    const scroller = scrollerOf(mark.current!);
    scroller.scrollTop = scrolledTo.current;
    if (focused.current instanceof HTMLElement) focused.current.focus({ preventScroll: true });
    // The position is noted with each scroll. When this effect ends, the page has half changed, and the position too.
    const follow = () => {
      scrolledTo.current = scroller.scrollTop;
    };
    scroller.addEventListener("scroll", follow);
    return () => {
      scroller.removeEventListener("scroll", follow);
      focused.current = document.activeElement;
    };
  }, []);
  return <i ref={mark} hidden />;
}
