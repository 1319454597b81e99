import { useLayoutEffect, useRef } from "react";
import { isTyping } from "../ui/index.ts";
import { bringIntoView } from "./widgets/panelStates.tsx";

/**
 * The `ref` of where a row's record is shown: the keyboard follows it there, and returns to the row when it closes.
 * Whoever types elsewhere when a slow answer comes goes on typing. Under a floating record the page stays in place.
 */
export function useOpenedRecord<Place extends HTMLElement>(record: unknown, isFloating = false) {
  const place = useRef<Place>(null);
  const opener = useRef<Element>(null);
  useLayoutEffect(() => {
    const { activeElement } = document;
    if (record) {
      opener.current = activeElement;
      bringIntoView(place.current);
      if (!isTyping({ target: activeElement })) place.current?.focus({ preventScroll: true });
    } else if (activeElement === document.body && opener.current instanceof HTMLElement) {
      opener.current.focus({ preventScroll: isFloating });
    }
  }, [record, isFloating]);
  return place;
}
