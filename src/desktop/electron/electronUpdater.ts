/*
 * Sets up the given updater and passes its events on, reduced to a version, a percentage or the
 * error. A found update is downloaded without being asked for, but installed only by
 * `installAndRestart`.
 */
import type { AppUpdater } from "electron-updater";
import { Listeners } from "../common/listeners.ts";
import type { Updater, UpdaterEvents } from "../shell.ts";

/** Reads the release feed that the packaging wrote into the resources. */
export function createUpdater(updater: AppUpdater): Updater {
  updater.autoDownload = true;
  updater.autoInstallOnAppQuit = false;
  updater.autoRunAppAfterInstall = false;
  updater.allowPrerelease = false;
  updater.allowDowngrade = false;

  const events = new Listeners<UpdaterEvents>();
  updater.on("update-available", ({ version }) => events.emit("available", version));
  updater.on("download-progress", ({ percent }) => events.emit("progress", percent));
  updater.on("update-not-available", () => events.emit("not-available"));
  updater.on("update-downloaded", ({ version }) => events.emit("downloaded", version));
  updater.on("error", (error) => events.emit("error", error));

  return {
    on: (event, listener) => events.on(event, listener),
    async check() {
      // The check may yield no result or no download, hence the `?.`. Otherwise this ends only
      // with the download, and rejects if that fails.
      await (await updater.checkForUpdates())?.downloadPromise;
    },
    cancelInstall() {
      updater.autoInstallOnAppQuit = false;
    },
    installAndRestart() {
      updater.autoRunAppAfterInstall = true;
      // The first argument installs silently, the second starts the program again afterwards.
      updater.quitAndInstall(true, true);
    },
  };
}
