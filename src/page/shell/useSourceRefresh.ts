import { useEffect } from "react";
import { useVelmoraStore } from "../store/index.ts";

/** Keeps the recordable windows and the privacy permissions fresh on the screens that show them. */
export function useSourceRefresh(): void {
  const pickerOpen = useVelmoraStore((state) => state.sourcePickerOpen);
  const helperIsReady = useVelmoraStore((state) => state.boot?.nativeEngine.health === "ready");
  const version = useVelmoraStore((state) => (state.view === "capture" ? state.boot?.version : undefined));

  useEffect(() => {
    if (pickerOpen) void refresh();
  }, [pickerOpen]);

  useEffect(() => {
    if (version !== undefined) void refresh();
  }, [version]);

  useEffect(() => {
    // The capture helper may start later than the page, and start again.
    if (helperIsReady) refreshShown();
    window.addEventListener("focus", refreshShown);
    return () => window.removeEventListener("focus", refreshShown);
  }, [helperIsReady]);
}

function refreshShown() {
  const { boot, sourcePickerOpen, view } = useVelmoraStore.getState();
  if (boot && (sourcePickerOpen || view === "capture")) void refresh();
}

async function refresh() {
  const { loadSources, refreshPermissions, refreshThumbnails, sourcePickerOpen } = useVelmoraStore.getState();
  // A helper that was refused the screen is not told the windows' names.
  await refreshPermissions();
  await loadSources();
  if (sourcePickerOpen) await refreshThumbnails();
}
