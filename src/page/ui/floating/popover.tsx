import { Check } from "lucide-react";
import { type KeyboardEvent, type ReactNode, type ToggleEvent, useId, useRef, useState } from "react";
import { classes } from "../classes.ts";
import "./popover.css";

/** What the trigger, a `Button` or `IconButton`, must carry to open its popover. */
interface PopoverTrigger {
  popoverTarget: string;
  "aria-haspopup": "dialog" | "menu";
  "aria-expanded": boolean;
}

export interface PopoverProps {
  label: string;
  trigger: (props: PopoverTrigger) => ReactNode;
  /** Built anew each time the popover opens. */
  children: (close: () => void) => ReactNode;
  /** On which edge of the trigger the popover is aligned. */
  align?: "start" | "end";
  className?: string;
}

/** A small panel beside its trigger. A press elsewhere and Escape close it; the focus returns to the trigger. */
export function Popover({ label, trigger, children, align, className }: PopoverProps) {
  const { open, close, triggerProps, surfaceProps } = usePopover("dialog", align, className);
  return (
    <>
      {trigger(triggerProps)}
      <div role="dialog" aria-label={label} {...surfaceProps}>
        {open && children(close)}
      </div>
    </>
  );
}

function usePopover(kind: "dialog" | "menu", align: "start" | "end" = "start", className?: string) {
  const id = useId();
  const surface = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);
  const triggerProps: PopoverTrigger = { popoverTarget: id, "aria-haspopup": kind, "aria-expanded": open };
  return {
    open,
    close: () => surface.current?.hidePopover(),
    triggerProps,
    surfaceProps: {
      ref: surface,
      id,
      popover: "auto",
      className: classes("vl-popover", `vl-popover--${align}`, className),
      onBeforeToggle: (event: ToggleEvent) => event.newState === "open" && setOpen(true),
      // The content is removed only after the popover has closed: if the focused element were gone, the browser would
      // not return the focus to the trigger.
      onToggle: (event: ToggleEvent) => event.newState === "closed" && setOpen(false),
    },
  } as const;
}

export interface MenuItem {
  /** Needed where two rows can have one label. */
  id?: string;
  label: string;
  icon?: ReactNode;
  /** A line below the label. */
  description?: string;
  /** A glyph at the end of the row, where the chosen one has its check mark. */
  hint?: ReactNode;
  /** The tooltip. */
  title?: string;
  danger?: boolean;
  disabled?: boolean;
  /** Set on menus that choose one of several: marks the chosen one. */
  checked?: boolean;
  onSelect: () => void;
}

export interface MenuProps {
  label: string;
  trigger: (props: PopoverTrigger) => ReactNode;
  items: MenuItem[];
  /** What stands above and below the rows. */
  header?: ReactNode;
  footer?: ReactNode;
  align?: "start" | "end";
}

export function Menu({ label, trigger, items, header, footer, align }: MenuProps) {
  const { open, close, triggerProps, surfaceProps } = usePopover("menu", align, "vl-menu");
  return (
    <>
      {trigger(triggerProps)}
      <div
        role="menu"
        aria-label={label}
        tabIndex={-1}
        {...surfaceProps}
        onToggle={(event) => {
          if (event.newState !== "open") return surfaceProps.onToggle(event);
          const enabled = enabledItems(event.currentTarget);
          (enabled.find(({ ariaChecked }) => ariaChecked === "true") ?? enabled[0])?.focus();
        }}
        onKeyDown={(event) => (event.key === "Tab" ? close() : moveThroughItems(event))}
      >
        {header}
        {items.map((item) => (
          <button
            key={item.id ?? item.label}
            type="button"
            {...(item.checked === undefined
              ? { role: "menuitem" }
              : { role: "menuitemradio", "aria-checked": item.checked })}
            tabIndex={-1}
            title={item.title}
            disabled={item.disabled}
            className={classes("vl-menu-item", item.danger && "vl-menu-item--danger")}
            onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
            onClick={() => {
              close();
              item.onSelect();
            }}
          >
            {open && item.icon}
            <span className="vl-truncate">
              {item.label}
              {item.description && <small>{item.description}</small>}
            </span>
            {(item.checked || item.hint) && (
              <span className="vl-menu-hint">{item.checked ? <Check /> : item.hint}</span>
            )}
          </button>
        ))}
        {footer}
      </div>
    </>
  );
}

function enabledItems(menu: HTMLElement): HTMLButtonElement[] {
  return [...menu.querySelectorAll<HTMLButtonElement>("button:enabled")];
}

function moveThroughItems(event: KeyboardEvent<HTMLElement>) {
  const items = enabledItems(event.currentTarget);
  const at = items.indexOf(document.activeElement as HTMLButtonElement);
  const next = {
    ArrowDown: items[(at + 1) % items.length],
    ArrowUp: items.at(at <= 0 ? -1 : at - 1),
    Home: items[0],
    End: items.at(-1),
  }[event.key];
  if (!next) return;
  event.preventDefault();
  next.focus();
}
