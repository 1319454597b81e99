import { readFileSync } from "node:fs";
import { join } from "node:path";
import { describeError, type Logger } from "#core/common/index.ts";
import type { Shell, Tray } from "#desktop/shell.ts";
import type { AppUpdates, UpdateStatus } from "./appUpdates.ts";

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
    const { platform } = this.shell.info;
    if (this.tray || !this.shell.createTray) return;
    this.tray = this.shell.createTray({
      icon:
        platform === "win32" ? windowsAppIcon(this.shell) : dataUrl("image/svg+xml", trayIconSvg(platform)),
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
        enabled: !["disabled", "checking", "downloading"].includes(status.phase),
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
      return `Restart and install Velmora ${status.version}`;
    case "error":
      return "Update check failed — try again";
    case "idle":
    case "current":
      return "Check for updates…";
  }
}

const windowsAppIcon = (shell: Shell) =>
  dataUrl("image/png", readFileSync(join(shell.info.pageFolder, "brand", "velmora-mark-32.png")));

const dataUrl = (type: string, content: string | Buffer) =>
  `data:${type};base64,${Buffer.from(content).toString("base64")}`;

/** Two arrows that meet at the centre line; macOS tints the black one itself. */
const trayIconSvg = (platform: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="18" height="18" viewBox="0 0 18 18">
<path fill="${platform === "darwin" ? "#000" : "#fff"}" d="M8 1h2v3h2.2L9 7.2 5.8 4H8zM9 8.2 13 12h-3v5H8v-5H5z"/></svg>`;
