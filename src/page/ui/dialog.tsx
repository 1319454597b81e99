import { X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from "react";
import { IconButton } from "./button.tsx";
import { classes } from "./classes.ts";
import "./dialog.css";

export interface DialogProps {
  title: string;
  /** A line under the title. */
  description?: ReactNode;
  onClose: () => void;
  /** Work that the dialog started is under way: nothing closes it. */
  busy?: boolean;
  size?: "small" | "medium" | "large";
  /** The buttons; they stay in place while the body scrolls. */
  footer?: ReactNode;
  /** Marks the dialog as a screen with a guided tour of its own. */
  tourSurface?: string;
  /** The id of an element outside the dialog that belongs to it and is reached by Tab after it. */
  owns?: string;
  className?: string;
  children: ReactNode;
}

const FOCUSABLE =
  "a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex]:not([tabindex='-1'])";

/**
 * A modal dialog, open as long as it is drawn. It is not in the browser's top layer: toasts and guided tours
 * must stay usable above it.
 */
export function Dialog({
  title,
  description,
  onClose,
  busy = false,
  size = "medium",
  footer,
  tourSurface,
  owns,
  className,
  children,
}: DialogProps) {
  const titleId = useId();
  const dialog = useRef<HTMLDialogElement>(null);

  useEffect(() => {
    const before = document.activeElement as HTMLElement | null;
    const element = dialog.current!;
    if (!element.contains(before))
      (element.querySelector<HTMLElement>("[data-autofocus]") ?? element).focus();
    const takeLostFocus = (event: globalThis.KeyboardEvent) => {
      if (document.activeElement !== document.body) return;
      element.focus();
      event.stopPropagation();
      if (!element.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
    };
    document.addEventListener("keydown", takeLostFocus, true);
    return () => {
      document.removeEventListener("keydown", takeLostFocus, true);
      before?.focus({ preventScroll: true });
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent<HTMLDialogElement>) => {
    if (event.key === "Escape" && !event.defaultPrevented) {
      if (event.currentTarget.querySelector("[popover='auto']:popover-open")) return;
      event.preventDefault();
      event.stopPropagation();
      if (!busy) onClose();
    }
    if (event.key === "Tab") cycleFocus(event, owns);
  };

  return (
    <div className="vl-dialog-layer">
      {/* The cross and Escape do by keyboard what a press on the backdrop does. */}
      <div
        className="vl-dialog-backdrop"
        onPointerDown={(event) => {
          event.preventDefault();
          if (!busy) onClose();
        }}
      />
      <dialog
        open
        ref={dialog}
        aria-modal="true"
        aria-labelledby={titleId}
        aria-owns={owns}
        data-tour-surface={tourSurface}
        tabIndex={-1}
        className={classes("vl-dialog", `vl-dialog--${size}`, className)}
        onKeyDown={onKeyDown}
      >
        <header className="vl-dialog-header">
          <div>
            <h2 id={titleId}>{title}</h2>
            {description && <p>{description}</p>}
          </div>
          <IconButton label="Close" size="small" disabled={busy} onClick={onClose}>
            <X />
          </IconButton>
        </header>
        <div className="vl-dialog-body">{children}</div>
        {footer && <footer className="vl-dialog-footer">{footer}</footer>}
      </dialog>
    </div>
  );
}

function cycleFocus(event: KeyboardEvent<HTMLDialogElement>, owns: string | undefined) {
  const owned = owns && document.getElementById(owns);
  const stops = [event.currentTarget, ...(owned ? [owned] : [])]
    .flatMap((part) => [...part.querySelectorAll<HTMLElement>(FOCUSABLE)])
    .filter((element) => element.tabIndex >= 0 && element.checkVisibility({ visibilityProperty: true }));
  const leaving = event.shiftKey ? stops[0] : stops.at(-1);
  const entering = event.shiftKey ? stops.at(-1) : stops[0];
  const focused = document.activeElement;
  if (focused !== leaving && focused !== event.currentTarget) return;
  if (focused === event.currentTarget && !event.shiftKey && stops.length > 0) return;
  event.preventDefault();
  entering?.focus();
}
