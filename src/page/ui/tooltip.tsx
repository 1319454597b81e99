import { type ReactNode, useEffect, useId, useRef } from "react";
import "./tooltip.css";

const SHOW_DELAY_MS = 450;

export interface TooltipProps {
  text: string;
  /** The text is already the child's accessible name, so it is not read out a second time. */
  names?: boolean;
  /** One element that can be pointed at or focused. */
  children: ReactNode;
}

export function Tooltip({ text, names = false, children }: TooltipProps) {
  const id = useId();
  const wrapper = useRef<HTMLSpanElement>(null);
  const tip = useRef<HTMLSpanElement>(null);
  const timer = useRef(0);

  const target = () => wrapper.current?.firstElementChild as HTMLElement | null;
  const show = () => {
    const source = target();
    if (source?.isConnected && text) tip.current?.showPopover({ source });
  };
  const showSoon = () => {
    clearTimeout(timer.current);
    timer.current = window.setTimeout(show, SHOW_DELAY_MS);
  };
  const hide = () => {
    clearTimeout(timer.current);
    if (tip.current?.matches(":popover-open")) tip.current.hidePopover();
  };

  useEffect(() => {
    if (!names) target()?.setAttribute("aria-describedby", id);
    return () => clearTimeout(timer.current);
  });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens for what happens to its child
    <span
      ref={wrapper}
      className="vl-tooltip-target"
      onPointerEnter={showSoon}
      onPointerLeave={hide}
      onPointerDown={hide}
      onFocus={(event) => event.target.matches(":focus-visible") && showSoon()}
      onBlur={hide}
    >
      {children}
      <span ref={tip} id={id} role="tooltip" popover="hint" className="vl-tooltip">
        {text}
      </span>
    </span>
  );
}
