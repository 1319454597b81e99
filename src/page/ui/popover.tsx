import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from "react";
import { classes } from "./classes.ts";
import "./popover.css";

/** What the trigger, a `Button` or `IconButton`, must carry to open its popover. */
export interface PopoverTrigger {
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

/** A light surface beside its trigger. A press elsewhere and Escape close it; the focus returns to the trigger. */
export function Popover({ label, trigger, children, align = "start", className }: PopoverProps) {
  const id = useId();
  const surface = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);
  const close = () => surface.current?.hidePopover();

  return (
    <>
      {trigger({ popoverTarget: id, "aria-haspopup": "dialog", "aria-expanded": open })}
      <div
        ref={surface}
        id={id}
        popover="auto"
        role="dialog"
        aria-label={label}
        className={classes("vl-popover", `vl-popover--${align}`, className)}
        onBeforeToggle={(event) => setOpen(event.newState === "open")}
      >
        {open && children(close)}
      </div>
    </>
  );
}

export interface MenuItem {
  label: string;
  icon?: ReactNode;
  /** A short text at the end of the row, such as a key. */
  hint?: string;
  danger?: boolean;
  disabled?: boolean;
  /** Set on menus that choose one of several: marks the chosen one. */
  checked?: boolean;
  /** Draws a line above the row. */
  separated?: boolean;
  onSelect: () => void;
}

export interface MenuProps {
  label: string;
  trigger: (props: PopoverTrigger) => ReactNode;
  items: MenuItem[];
  align?: "start" | "end";
}

export function Menu({ label, trigger, items, align = "start" }: MenuProps) {
  const id = useId();
  const surface = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState(false);

  return (
    <>
      {trigger({ popoverTarget: id, "aria-haspopup": "menu", "aria-expanded": open })}
      <div
        ref={surface}
        id={id}
        popover="auto"
        role="menu"
        aria-label={label}
        tabIndex={-1}
        className={classes("vl-popover", "vl-menu", `vl-popover--${align}`)}
        onBeforeToggle={(event) => setOpen(event.newState === "open")}
        onToggle={(event) => {
          if (event.newState === "open") enabledItems(event.currentTarget)[0]?.focus();
        }}
        onKeyDown={moveThroughItems}
      >
        {items.map((item) => (
          <button
            key={item.label}
            type="button"
            {...(item.checked === undefined
              ? { role: "menuitem" }
              : { role: "menuitemradio", "aria-checked": item.checked })}
            tabIndex={-1}
            disabled={item.disabled}
            className={classes(
              "vl-menu-item",
              item.danger && "vl-menu-item--danger",
              item.separated && "vl-menu-item--separated",
            )}
            onPointerMove={(event) => event.currentTarget.focus({ preventScroll: true })}
            onClick={() => {
              surface.current?.hidePopover();
              item.onSelect();
            }}
          >
            {item.icon}
            <span className="vl-truncate">{item.label}</span>
            {item.hint && <span className="vl-menu-hint">{item.hint}</span>}
          </button>
        ))}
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
  if (event.key === "Tab") event.preventDefault();
  if (!next) return;
  event.preventDefault();
  next.focus();
}
