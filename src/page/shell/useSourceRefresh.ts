import { useEffect } from "react";
import { useVelmoraStore } from "../store/index.ts";

/** Keeps the recordable windows and the privacy permissions fresh on the screens that show them. */
export function useSourceRefresh(): void {
  const pickerOpen = useVelmoraStore((state) => state.sourcePickerOpen);
  const version = useVelmoraStore((state) => (state.view === "capture" ? state.boot?.version : undefined));

  useEffect(() => {
    if (!pickerOpen) return;
    const { refreshPermissions, loadSources, refreshThumbnails } = useVelmoraStore.getState();
    void refreshPermissions();
    void loadSources().then(() => refreshThumbnails());
  }, [pickerOpen]);

  useEffect(() => {
    if (version !== undefined) refresh();
  }, [version]);

  useEffect(() => {
    const onFocus = () => {
      const { boot, sourcePickerOpen, view } = useVelmoraStore.getState();
      if (boot && (sourcePickerOpen || view === "capture")) refresh();
    };
    window.addEventListener("focus", onFocus);
    return () => window.removeEventListener("focus", onFocus);
  }, []);
}

function refresh() {
  const { loadSources, refreshPermissions } = useVelmoraStore.getState();
  void loadSources();
  void refreshPermissions();
}
