import { join } from "node:path";
import type { CaptureController } from "#core/capture/index.ts";
import { describeError, type Logger } from "#core/common/index.ts";
import type { ClipStore } from "#core/library/index.ts";
import type { Shell } from "#desktop/shell.ts";
import type { MainWindow } from "../windows/mainWindow.ts";
import { ApplicationTray } from "./applicationTray.ts";
import { AppUpdates } from "./appUpdates.ts";
import { InstallAttempt } from "./installAttempt.ts";
import { UpdateDialogs } from "./updateDialogs.ts";
import { workOver } from "./workOver.ts";

/** Puts the application into the tray and keeps it up to date, where the desktop offers either. */
export function startTrayAndUpdates(
  shell: Shell,
  mainWindow: MainWindow,
  { controller, store }: { controller: CaptureController; store: ClipStore },
  logger: Logger,
  isShuttingDown: () => boolean,
): AppUpdates {
  const showMainWindow = () => mainWindow.show();
  const dialogs = new UpdateDialogs({ shell, logger, showMainWindow, isShuttingDown });
  const attempt = new InstallAttempt(
    join(shell.folder("userData"), "velmora-update.json"),
    shell.info.version,
  );
  const tray = new ApplicationTray(shell, logger, {
    open: showMainWindow,
    stopCapture: () => void controller.stop().catch(() => {}),
    checkForUpdates: () => dialogs.check(updates),
  });
  const updates = new AppUpdates({
    updater: shell.info.packaged ? shell.updater : undefined,
    changed: (status) => tray.refresh(status),
    requestQuit: () => shell.quit(),
    workOver: () => workOver(controller, store),
    log: (error) => console.warn("[updates]", describeError(error)),
    // An update that the system has refused once is no longer offered at launch, only in the tray.
    promptAtLaunch: async (version) => version !== attempt.refused && (await dialogs.promptAtLaunch(version)),
    launchInstallFailed: () => dialogs.launchInstallFailed(),
    installing: (version) => attempt.note(version),
    installRefused() {
      shell.startAgain();
      shell.quit();
    },
  });
  tray.create(updates);
  updates.start();
  return updates;
}
