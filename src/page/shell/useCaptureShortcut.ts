import { isCaptureActive, useVelmoraStore } from "../store/index.ts";
import { useKeys } from "../ui/index.ts";

/** ⌘⇧R starts and ends a session from anywhere in the window. */
export function useCaptureShortcut(enabled: boolean): void {
  useKeys("window", (event) => {
    if (!enabled || !event.metaKey || !event.shiftKey || event.key.toLowerCase() !== "r") return;
    event.preventDefault();
    // Held a moment too long, it would end the session and open the picker for the next.
    if (event.repeat) return;
    const { boot, stopCapture, setSourcePickerOpen } = useVelmoraStore.getState();
    if (isCaptureActive(boot)) void stopCapture();
    else setSourcePickerOpen(true);
  });
}
