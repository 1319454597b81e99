import { useLayoutEffect, useRef } from "react";
import { isTyping } from "../ui/index.ts";
import { bringIntoView } from "./widgets/panelStates.tsx";

/**
 * The `ref` for the element that shows a row's record. It takes the focus when the record opens, unless somebody is
 * typing elsewhere by then, and returns it to the row when the record closes. The page then scrolls to the row, but not
 * if the record floated above the page.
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
