import { describeError } from "#core/common/index.ts";
import { changeSettings } from "../../changeSettings.ts";
import type { Handlers } from "../answering.ts";
import type { Services } from "../services.ts";

const DEFAULT_THUMBNAIL_WIDTH = 480;

/** Sessions, what they record and the region they frame. */
export function captureRequests(
  services: Services,
): Handlers<
  "listCaptureSources" | "captureSourceThumbnail" | "pickCaptureRegion" | "startCapture" | "stopCapture"
> {
  const { shell, mainWindow, store, controller, panels } = services;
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
      const { status, region, reason } = await mainWindow.hiddenDuring(() =>
        panels.pickRegion(source, { initial, focusOutcome }),
      );
      // A region that cannot be saved, as on a full disk, holds until the application ends.
      if (status === "confirmed" && region)
        await changeSettings(services, { captureRegion: region }).catch((error) =>
          console.warn(describeError(error)),
        );
      return { status, region, reason };
    },

    async startCapture(input) {
      const status = await controller.start(input);
      // A platform without capture answers "idle".
      const isRecording = status.phase !== "error" && status.phase !== "idle";
      // Without a tray only the pill leads back to the window, or ends the session.
      if (isRecording && (shell.createTray || store.getSettings().overlayEnabled)) mainWindow.leaveScreen();
      return status;
    },
    async stopCapture() {
      const status = await controller.stop();
      if (!windows && mainWindow.current?.isVisible() === false) mainWindow.show();
      return status;
    },
  };
}
