import { type ReactNode, useEffect, useRef, useState } from "react";
import "./tooltip.css";

const SHOW_DELAY_MS = 450;

export interface TooltipProps {
  /** Without one there is no tooltip. */
  text: string | undefined;
  /** The text is already the child's accessible name, so it is not read out a second time. */
  names?: boolean;
  /** One element that can be pointed at or focused. */
  children: ReactNode;
}

export function Tooltip({ text, names = false, children }: TooltipProps) {
  const wrapper = useRef<HTMLSpanElement>(null);
  const timer = useRef(0);
  const [open, setOpen] = useState(false);

  useEffect(() => {
    const target = wrapper.current?.firstElementChild;
    if (names || !text) return;
    target?.setAttribute("aria-description", text);
    return () => target?.removeAttribute("aria-description");
  }, [names, text]);
  useEffect(() => () => clearTimeout(timer.current), []);

  const showSoon = () => {
    clearTimeout(timer.current);
    timer.current = window.setTimeout(() => setOpen(true), SHOW_DELAY_MS);
  };
  const hide = () => {
    clearTimeout(timer.current);
    setOpen(false);
  };
  const showBesideTarget = (tip: HTMLSpanElement | null) => {
    const source = tip?.parentElement?.firstElementChild as HTMLElement | undefined;
    tip?.showPopover({ source });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens for what happens to its child
    <span
      ref={wrapper}
      className="vl-tooltip-target"
      // Not `onPointerEnter`, which also comes when the page scrolls beneath a resting pointer.
      onPointerMove={showSoon}
      onPointerLeave={hide}
      onPointerDown={hide}
      onFocus={(event) => event.target.matches(":focus-visible") && showSoon()}
      onBlur={hide}
    >
      {children}
      {open && text && (
        <span ref={showBesideTarget} role="tooltip" popover="hint" className="vl-tooltip">
          {text}
        </span>
      )}
    </span>
  );
}
