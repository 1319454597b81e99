import type { Handlers } from "./answering.ts";
import type { Services } from "./services.ts";

const DEFAULT_THUMBNAIL_WIDTH = 480;

/** Sessions, what they record and the region they frame. The main window steps aside while one runs. */
export function captureRequests({
  shell,
  mainWindow,
  store,
  controller,
  panels,
}: Services): Handlers<
  | "listCaptureSources"
  | "captureSourceThumbnail"
  | "pickCaptureRegion"
  | "startCapture"
  | "stopCapture"
  | "stopTradeRecording"
> {
  const windows = shell.info.platform === "win32";

  return {
    listCaptureSources: () => panels.listSources(),
    captureSourceThumbnail: (id, maxWidth = DEFAULT_THUMBNAIL_WIDTH) => panels.thumbnail(id, maxWidth),

    async pickCaptureRegion({ sourceId, initial }) {
      const { sources } = await panels.listSources();
      const source = sources.find(({ id }) => id === sourceId);
      if (!source) {
        const reason = windows
          ? "That window is no longer available. Refresh the sources and try again."
          : "That window is no longer in the macOS source list. Refresh the sources and try again.";
        return { status: "unavailable", reason };
      }
      const focusOutcome = await panels.bringForward(source);
      const window = mainWindow.current;
      const hidden = window?.isVisible() ?? false;
      if (hidden) window?.hide();
      try {
        const { status, region, reason } = await panels.pickRegion(source, { initial, focusOutcome });
        if (status === "confirmed" && region)
          controller.setSettings(await store.updateSettings({ captureRegion: region }));
        return { status, region, reason };
      } finally {
        if (hidden && mainWindow.current) mainWindow.show();
      }
    },

    async startCapture(input) {
      const status = await controller.start(input);
      if (status.phase !== "error") mainWindow.standBack(windows ? "minimize" : "hide");
      return status;
    },

    async stopCapture() {
      const status = await controller.stop();
      // On Windows the window comes back with the session's last status.
      if (!windows && mainWindow.current && !mainWindow.current.isVisible()) mainWindow.show();
      return status;
    },

    stopTradeRecording: () => controller.stopTradeRecording(),
  };
}
