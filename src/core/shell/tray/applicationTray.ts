import { join } from "node:path";
import { describeError, type Logger } from "#core/common/index.ts";
import type { Shell, Tray } from "#desktop/shell.ts";
import type { AppUpdates, UpdateStatus } from "./appUpdates.ts";

/** macOS tints the black glyph itself. */
const ICONS: Record<string, string> = { darwin: "tray-black.png", win32: "velmora-mark-32.png" };

/** The application's icon in the system tray, where the desktop has one. */
export class ApplicationTray {
  private tray: Tray | undefined;

  constructor(
    private readonly shell: Shell,
    private readonly logger: Logger,
    private readonly actions: {
      open: () => void;
      stopCapture: () => void;
      checkForUpdates: () => Promise<void>;
    },
  ) {}

  create(updates: AppUpdates): void {
    const { platform, pageFolder } = this.shell.info;
    if (this.tray || !this.shell.createTray) return;
    this.tray = this.shell.createTray({
      icon: join(pageFolder, "brand", ICONS[platform] ?? "tray-white.png"),
      iconSize: platform === "darwin" ? 18 : 16,
      templateIcon: platform === "darwin",
      tooltip: "Velmora",
      click: this.actions.open,
    });
    this.refresh(updates.status);
  }

  refresh(status: UpdateStatus): void {
    const { open, stopCapture, checkForUpdates } = this.actions;
    this.tray?.setMenu([
      { type: "item", label: "Open Velmora", click: open },
      { type: "separator" },
      { type: "item", label: "Stop capture", click: stopCapture },
      { type: "separator" },
      {
        type: "item",
        label: updateMenuLabel(status),
        enabled: !["disabled", "checking", "downloading", "restarting"].includes(status.phase),
        click: () =>
          void checkForUpdates().catch((error) =>
            this.logger.error("update_dialog_failed", { error: describeError(error) }),
          ),
      },
      { type: "quit" },
    ]);
  }
}

function updateMenuLabel(status: UpdateStatus): string {
  switch (status.phase) {
    case "disabled":
      return "Updates available in installed builds";
    case "checking":
      return "Checking for updates…";
    case "downloading":
      return status.percent === undefined ? "Downloading update…" : `Downloading update (${status.percent}%)`;
    case "ready":
    case "restarting":
      return `Restart and install Velmora ${status.version}`;
    case "error":
      return "Update check failed — try again";
    case "idle":
    case "current":
      return "Check for updates…";
  }
}
