import { useEffectEvent, useLayoutEffect } from "react";

/**
 * Who gets a key that the focused control has left alone. An open list or menu keeps it for itself; otherwise it
 * goes to the newest "dialog" and only to that one, and without a dialog to the "screen". The "window" hears all.
 */
export type KeyScope = "window" | "dialog" | "screen";
export type KeyHandler = (event: KeyboardEvent) => void;

const OPEN_LIST = "select:open, [popover='auto']:popover-open, [role='menu']:focus-within";
const handlers: Record<KeyScope, KeyHandler[]> = { window: [], dialog: [], screen: [] };

/** Hears the keys of a scope for as long as the component is drawn, from its first picture on. */
export function useKeys(scope: KeyScope, onKey: KeyHandler): void {
  const onLatestKey = useEffectEvent(onKey);
  useLayoutEffect(() => {
    const handler: KeyHandler = (event) => onLatestKey(event);
    window.addEventListener("keydown", handOut);
    handlers[scope] = [...handlers[scope], handler];
    return () => {
      handlers[scope] = handlers[scope].filter((other) => other !== handler);
    };
  }, [scope]);
}

function handOut(event: KeyboardEvent): void {
  // An input method takes its keys for itself.
  if (event.isComposing) return;
  const inFront = handlers.dialog.length > 0 ? handlers.dialog.slice(-1) : handlers.screen;
  for (const handler of [...handlers.window, ...(document.querySelector(OPEN_LIST) ? [] : inFront)]) {
    if (!event.defaultPrevented) handler(event);
  }
}

/** The key in lower case, as a shortcut names it. On a keyboard without Latin letters it is the one that stands there. */
export function shortcutKey({ key, code }: Pick<KeyboardEvent, "key" | "code">): string {
  const letter = key > "~" && /^Key([A-Z])$/.exec(code)?.[1];
  return (letter || key).toLowerCase();
}

/** The target is a field, which has its own use for letters and arrows. */
export const isTyping = ({ target }: Pick<KeyboardEvent, "target">): boolean =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea, select"));

const KEY_NAMES: Record<string, string> = { "⌘": "Ctrl", "⌥": "Alt", "⇧": "Shift", "⌫": "Backspace" };

/** A text that names keys by their Mac signs, in the words of this computer's keyboard: "⌘⇧R" or "Ctrl+Shift+R". */
export function keyWords(text: string): string {
  if (document.documentElement.dataset.platform === "darwin") return text;
  return text.replace(/[⌘⌥⇧⌫](?=([⌘⌥⇧⌫A-Z])?)/g, (sign, next) => `${KEY_NAMES[sign]}${next ? "+" : ""}`);
}

export const ARROWS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
