import { Activity, type ReactNode, useLayoutEffect, useRef } from "react";

export interface KeptPlaceProps {
  /** Something else stands in its place for a while. */
  covered: boolean;
  children: ReactNode;
}

/** What comes back as it was left: scrolled, chosen, typed and focused. It does no work while it is covered. */
export const KeptPlace = ({ covered, children }: KeptPlaceProps) => (
  <Activity mode={covered ? "hidden" : "visible"}>
    {children}
    <FocusKeeper />
  </Activity>
);

function FocusKeeper() {
  const focused = useRef<Element>(null);
  useLayoutEffect(() => {
    if (focused.current instanceof HTMLElement) focused.current.focus({ preventScroll: true });
    return () => {
      focused.current = document.activeElement;
    };
  }, []);
  return null;
}
