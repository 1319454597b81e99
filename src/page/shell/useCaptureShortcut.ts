import { isCaptureActive, useVelmoraStore } from "../store/index.ts";
import { shortcutKey, useKeys } from "../ui/index.ts";

/** ⌘⇧R, or Ctrl+Shift+R, starts and ends a session from anywhere in the window. */
export function useCaptureShortcut(enabled: boolean): void {
  useKeys("window", (event) => {
    const { metaKey, ctrlKey, shiftKey } = event;
    if (!enabled || !(metaKey || ctrlKey) || !shiftKey || shortcutKey(event) !== "r") return;
    event.preventDefault();
    // Held a moment too long, it would end the session and open the picker for the next.
    if (event.repeat) return;
    const { boot, stopCapture, setSourcePickerOpen } = useVelmoraStore.getState();
    if (isCaptureActive(boot)) void stopCapture();
    else setSourcePickerOpen(true);
  });
}
