import { X } from "lucide-react";
import { type ReactNode, useEffect, useId, useLayoutEffect, useRef } from "react";
import { create } from "zustand";
import { classes } from "../classes.ts";
import { IconButton } from "../controls/button.tsx";
import { type KeyHandler, useKeys } from "../keyboard.ts";
import "./dialog.css";

export interface DialogProps {
  title: string;
  /** A glyph before the title. */
  mark?: ReactNode;
  /** What it is announced as, where that is not its title. */
  label?: string;
  /** Stands at the end of the title's line, in place of the cross. */
  aside?: ReactNode;
  /** A line under the title. */
  description?: ReactNode;
  /** Without it there is no cross, and neither Escape nor the backdrop closes: only an answer does. */
  onClose?: () => void;
  closeLabel?: string;
  /** It interrupts with a question; its body is read out with its title. */
  alert?: boolean;
  /** The keys pressed while it is in front, before it acts on Escape and Tab itself. */
  onKey?: KeyHandler;
  /** Work that the dialog started is under way: nothing closes it. */
  busy?: boolean;
  /** "wide" shows two columns side by side. */
  size?: "small" | "medium" | "large" | "wide";
  /** The buttons; they stay in place while the body scrolls. */
  footer?: ReactNode;
  /** Marks the dialog as a screen with a guided tour of its own. */
  tourSurface?: string;
  /** The id of an element outside the dialog that belongs to it and is reached by Tab after it. */
  owns?: string;
  className?: string;
  /** They stand one below the other, and scroll together. */
  children: ReactNode;
}

const FOCUSABLE =
  "a[href], summary, [contenteditable='true'], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex]:not([tabindex='-1'])";

const useOpenCount = create(() => 0);

export const useAnyDialogOpen = (): boolean => useOpenCount((count) => count > 0);

/**
 * A modal dialog, open as long as it is drawn. It is not in the browser's top layer: toasts and guided tours
 * must stay usable above it.
 */
export function Dialog({
  title,
  mark,
  label,
  aside,
  description,
  onClose,
  closeLabel = "Close",
  alert = false,
  onKey,
  busy = false,
  size = "medium",
  footer,
  tourSurface,
  owns,
  className,
  children,
}: DialogProps) {
  const titleId = useId();
  const bodyId = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  const isTypedIn = useRef(false);
  const isPressed = useRef(false);

  useEffect(() => {
    const before = document.activeElement as HTMLElement | null;
    const element = dialog.current!;
    if (!element.contains(before))
      (element.querySelector<HTMLElement>("[data-autofocus]") ?? element).focus();
    return () => before?.focus({ preventScroll: true });
  }, []);

  useLayoutEffect(() => {
    useOpenCount.setState((count) => count + 1);
    return () => useOpenCount.setState((count) => count - 1);
  }, []);

  const close = () => {
    if (!busy) onClose?.();
  };
  useKeys("dialog", (event) => {
    onKey?.(event);
    if (event.defaultPrevented) return;
    if (event.key === "Tab") cycleFocus(event, dialog.current!, owns);
    if (event.key !== "Escape") return;
    event.preventDefault();
    close();
  });

  return (
    <div className="vl-dialog-layer">
      {/* The cross and Escape do by keyboard what a press on the backdrop does. */}
      <div
        className="vl-dialog-backdrop"
        aria-hidden
        onMouseDown={(event) => {
          event.preventDefault();
          // Not for the second press of the double click that opened the dialog, and not once something was
          // typed.
          if (event.detail < 2 && !isTypedIn.current) close();
        }}
      />
      <dialog
        open
        ref={dialog}
        role={alert ? "alertdialog" : undefined}
        aria-describedby={alert ? bodyId : undefined}
        aria-modal="true"
        aria-label={label}
        aria-labelledby={label ? undefined : titleId}
        aria-owns={owns}
        data-tour-surface={tourSurface}
        tabIndex={-1}
        onClickCapture={(event) => {
          // The second press of the double click that opened the dialog is meant for nothing in it.
          if (event.detail < 2) isPressed.current = true;
          if (isPressed.current) return;
          event.preventDefault();
          event.stopPropagation();
        }}
        onInput={({ nativeEvent }) => {
          isTypedIn.current ||= nativeEvent instanceof InputEvent;
        }}
        className={classes("vl-dialog", `vl-dialog--${size}`, className)}
      >
        <header className="vl-dialog-header">
          <div>
            <h2 id={titleId}>
              {mark}
              {title}
            </h2>
            {description && <p>{description}</p>}
          </div>
          {aside}
          {onClose && aside === undefined && (
            <IconButton label={closeLabel} size="small" disabled={busy} onClick={onClose}>
              <X />
            </IconButton>
          )}
        </header>
        <div id={bodyId} className="vl-dialog-body">
          {children}
        </div>
        {footer && <footer className="vl-dialog-footer">{footer}</footer>}
      </dialog>
    </div>
  );
}

function cycleFocus(event: KeyboardEvent, dialog: HTMLElement, owns: string | undefined) {
  const owned = owns && document.getElementById(owns);
  const parts = owned ? [dialog, owned] : [dialog];
  const stops = parts
    .flatMap((part) => [...part.querySelectorAll<HTMLElement>(FOCUSABLE)])
    .filter((element) => element.tabIndex >= 0 && element.checkVisibility({ visibilityProperty: true }));
  const leaving = event.shiftKey ? stops[0] : stops.at(-1);
  const entering = event.shiftKey ? stops.at(-1) : stops[0];
  const focused = document.activeElement;
  const inside = focused !== dialog && parts.some((part) => part.contains(focused));
  if (inside && focused !== leaving) return;
  event.preventDefault();
  entering?.focus();
}
