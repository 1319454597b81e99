import { useEffect } from "react";
import { useVelmoraStore } from "../store/index.ts";

/** Keeps the recordable windows and the privacy permissions fresh on the screens that show them. */
export function useSourceRefresh(): void {
  const pickerOpen = useVelmoraStore((state) => state.sourcePickerOpen);
  const helperIsReady = useVelmoraStore((state) => state.boot?.nativeEngine.health === "ready");
  const version = useVelmoraStore((state) => (state.view === "capture" ? state.boot?.version : undefined));

  useEffect(() => {
    if (pickerOpen) refresh();
  }, [pickerOpen]);

  useEffect(() => {
    if (version !== undefined) refresh();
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
  if (boot && (sourcePickerOpen || view === "capture")) refresh();
}

function refresh() {
  const { loadSources, refreshPermissions, refreshThumbnails, sourcePickerOpen } = useVelmoraStore.getState();
  void refreshPermissions();
  void loadSources().then(() => {
    if (sourcePickerOpen) void refreshThumbnails();
  });
}
