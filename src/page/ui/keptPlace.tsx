import { Activity, type ReactNode, useLayoutEffect, useRef } from "react";
import { scrollerOf } from "./scrollerOf.ts";

export interface KeptPlaceProps {
  /** Something else stands in its place for a while. */
  covered: boolean;
  children: ReactNode;
}

/** What comes back as it was left: scrolled, chosen, typed and focused. It does no work while it is covered. */
export const KeptPlace = ({ covered, children }: KeptPlaceProps) => (
  <Activity mode={covered ? "hidden" : "visible"}>
    {children}
    <Bookmark />
  </Activity>
);

/** Its effects end when the place is covered, and begin anew when it is back. */
function Bookmark() {
  const mark = useRef<HTMLElement>(null);
  const focused = useRef<Element>(null);
  const scrolledTo = useRef(0);
  useLayoutEffect(() => {
    const scroller = scrollerOf(mark.current!);
    scroller.scrollTop = scrolledTo.current;
    if (focused.current instanceof HTMLElement) focused.current.focus({ preventScroll: true });
    // Not asked for at the end, when half the page has changed already.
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
