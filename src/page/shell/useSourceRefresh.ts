import { useEffect } from "react";
import { useVelmoraStore } from "../store/index.ts";

const CLICK_CHECK_MS = 100;

/** Keeps the recordable windows and the privacy permissions fresh on the screens that show them. */
export function useSourceRefresh(): void {
  const pickerOpen = useVelmoraStore((state) => state.sourcePickerOpen);
  const helperIsReady = useVelmoraStore((state) => state.boot?.nativeEngine.health === "ready");
  const version = useVelmoraStore((state) => (state.view === "capture" ? state.boot?.version : undefined));

  useEffect(() => {
    if (pickerOpen) void refreshWithPictures();
  }, [pickerOpen]);

  // What the picker said while the capture helper was away holds no longer.
  useEffect(() => {
    if (helperIsReady && useVelmoraStore.getState().sourcePickerOpen) void refreshWithPictures();
  }, [helperIsReady]);

  useEffect(() => {
    if (version !== undefined) void refresh();
  }, [version]);

  useEffect(() => {
    const refreshShown = () => {
      const { boot, sourcePickerOpen, view } = useVelmoraStore.getState();
      if (boot && (sourcePickerOpen || view === "capture")) void refresh();
    };
    // The click that brings the window to the front also hits a source or "Start", which loading would take away.
    const refreshAfterClick = () =>
      setTimeout(
        () => (document.querySelector(":active") ? refreshAfterClick() : refreshShown()),
        CLICK_CHECK_MS,
      );
    window.addEventListener("focus", refreshAfterClick);
    return () => window.removeEventListener("focus", refreshAfterClick);
  }, []);
}

const refreshWithPictures = () => refresh().then(() => useVelmoraStore.getState().refreshThumbnails());

function refresh(): Promise<void> {
  const { loadSources, refreshPermissions } = useVelmoraStore.getState();
  void refreshPermissions();
  return loadSources();
}
