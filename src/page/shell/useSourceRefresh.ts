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

  // When the capture helper is back, what the picker has said without it is out of date.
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
    // The click that brings the window to the front may be on a source or on "Start". Loading would replace them under
    // the pointer, so it waits until the press is over.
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
