import { describeError, type Logger } from "#core/common/index.ts";
import type { MessageBoxOptions, Shell } from "#desktop/shell.ts";
import type { AppUpdates } from "./appUpdates.ts";

/** A box closed faster than anyone can read it is no consent. */
const CONSCIOUS_CLICK_MS = 250;

interface UpdateDialogsContext {
  shell: Pick<Shell, "showMessageBox" | "info">;
  logger: Logger;
  showMainWindow: () => void;
  isShuttingDown: () => boolean;
}

/** What the user is told and asked about updates. */
export class UpdateDialogs {
  constructor(private readonly context: UpdateDialogsContext) {}

  /** Answers a click on the tray's update item. */
  async check(updates: AppUpdates): Promise<void> {
    if (this.context.isShuttingDown()) return;
    if (updates.status.phase !== "ready") await updates.check();
    if (this.context.isShuttingDown()) return;
    const { status } = updates;
    if (status.phase === "ready") {
      const response = await this.ask({
        type: "info",
        title: "Velmora update ready",
        message: `Velmora ${status.version} is ready to install.`,
        detail:
          "Restarting will stop capture and finish saving your recordings. You can also keep working; Velmora will offer the update again the next time it starts.",
        buttons: ["Keep working", "Restart and install"],
      });
      if (response === 1) updates.requestRestart();
    } else if (status.phase === "current") {
      await this.ask({
        type: "info",
        title: "Velmora updates",
        message: `You're up to date (Velmora ${this.context.shell.info.version}).`,
        buttons: ["OK"],
      });
    } else if (status.phase === "error") {
      await this.ask({
        type: "warning",
        title: "Velmora updates",
        message: "Could not check for or download an update.",
        detail: "Your installed version will keep working. Check your connection and try again later.",
        buttons: ["OK"],
      });
    }
  }

  /** Whether to install the update that the first check found, as soon as it is ready. */
  async promptAtLaunch(version: string): Promise<boolean> {
    const { logger, showMainWindow, isShuttingDown } = this.context;
    if (isShuttingDown()) return false;
    try {
      showMainWindow();
    } catch (error) {
      logger.error("update_prompt_show_window_failed", { error: describeError(error) });
    }
    const shownAt = performance.now();
    logger.info("update_launch_prompt", { version });
    const response = await this.ask({
      type: "info",
      title: "Velmora update",
      message: "Velmora needs to update, we will handle everything.",
      detail: `Velmora ${version} is downloading now. As soon as it is ready, Velmora finishes saving any recording in progress, restarts and installs it by itself.`,
      buttons: ["Continue"],
    });
    const openForMs = Math.round(performance.now() - shownAt);
    const proceed = response === 0 && openForMs >= CONSCIOUS_CLICK_MS && !isShuttingDown();
    logger.info("update_launch_prompt_answered", { version, response, openForMs, proceed });
    return proceed;
  }

  launchInstallFailed(): void {
    this.ask({
      type: "warning",
      title: "Velmora update",
      message: "The update could not be downloaded.",
      detail:
        "Velmora keeps working on the installed version and will try again later. You can also use Check for updates from the tray icon.",
      buttons: ["OK"],
    }).catch((error) => this.context.logger.error("update_dialog_failed", { error: describeError(error) }));
  }

  private async ask(options: MessageBoxOptions): Promise<number> {
    const plain = { defaultId: 0, cancelId: 0, noLink: true };
    return (await this.context.shell.showMessageBox({ ...plain, ...options })).response;
  }
}
