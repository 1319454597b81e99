import { useEffect } from "react";
import { isCaptureActive, useVelmoraStore } from "../store/index.ts";

/** ⌘⇧R starts and ends a session from anywhere in the window. */
export function useCaptureShortcut(enabled: boolean): void {
  useEffect(() => {
    if (!enabled) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (!event.metaKey || !event.shiftKey || event.key.toLowerCase() !== "r") return;
      event.preventDefault();
      const { boot, stopCapture, setSourcePickerOpen } = useVelmoraStore.getState();
      if (isCaptureActive(boot)) void stopCapture();
      else setSourcePickerOpen(true);
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [enabled]);
}
