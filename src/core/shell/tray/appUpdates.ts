import type { Updater } from "#desktop/shell.ts";

/** Finds updates and downloads them; installs one only when the user agreed and the application has ended. */

export type UpdateStatus =
  | { phase: "disabled" | "idle" | "checking" | "current" | "error" }
  | { phase: "downloading"; version: string; percent?: number }
  /** "restarting": the application ends, to be replaced. */
  | { phase: "ready" | "restarting"; version: string };

export interface AppUpdatesOptions {
  /** Absent where the application does not update itself. */
  updater: Updater | undefined;
  changed: (status: UpdateStatus) => void;
  requestQuit: () => void;
  /** Resolves when a restart would interrupt nothing. */
  workOver: () => Promise<void>;
  log: (error: unknown) => void;
  /** Whether to install as soon as the download is ready. */
  promptAtLaunch: (version: string) => Promise<boolean>;
  launchInstallFailed: () => void;
  installing: (version: string) => void;
  /** The system refused to install, after the application had ended its work. */
  installRefused: () => void;
}

const LAUNCH_CHECK_DELAY_MS = 3000;
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;

export class AppUpdates {
  status: UpdateStatus;
  private readonly timers: NodeJS.Timeout[] = [];
  private stopped = false;

  constructor(private readonly options: AppUpdatesOptions) {
    const { updater } = options;
    this.status = { phase: updater ? "idle" : "disabled" };
    updater?.on("not-available", () => this.set({ phase: "current" }));
    updater?.on("available", (version) => this.set({ phase: "downloading", version }));
    updater?.on("progress", (percent) => {
      if (this.status.phase === "downloading") this.set({ ...this.status, percent: Math.round(percent) });
    });
    updater?.on("downloaded", (version) => this.set({ phase: "ready", version }));
    updater?.on("error", (error) => this.fail(error));
  }

  start(): void {
    if (!this.options.updater || this.stopped || this.timers.length > 0) return;
    this.timers.push(
      setTimeout(() => void this.launchCheck(), LAUNCH_CHECK_DELAY_MS).unref(),
      setInterval(() => void this.check(), CHECK_INTERVAL_MS).unref(),
    );
  }

  /** Only the first check of a run asks the user, while the download goes on. */
  private async launchCheck(): Promise<void> {
    const { updater, promptAtLaunch, launchInstallFailed, workOver, log } = this.options;
    let agreed: Promise<boolean> | undefined;
    const stopAsking = updater!.on("available", (version) => {
      agreed ??= promptAtLaunch(version).catch((error) => {
        log(error);
        return false;
      });
    });
    const { phase } = await this.check();
    stopAsking();
    if (!(await agreed) || this.stopped) return;
    if (phase !== "ready") return launchInstallFailed();
    // The download may have taken until the middle of a trade.
    await workOver();
    this.requestRestart();
  }

  /** The status after the check and the download it started; a ready update waits to be installed first. */
  async check(): Promise<UpdateStatus> {
    const { updater } = this.options;
    if (!updater || this.stopped || !["idle", "current", "error"].includes(this.status.phase))
      return this.status;
    this.set({ phase: "checking" });
    try {
      await updater.check();
    } catch (error) {
      this.fail(error as Error);
    }
    return this.status;
  }

  /** Quits to install the update that is ready. */
  requestRestart(): void {
    if (this.status.phase !== "ready" || this.stopped) return;
    this.set({ ...this.status, phase: "restarting" });
    this.options.requestQuit();
  }

  /** No more checks and prompts; a restart that was asked for stands. */
  stop(): void {
    this.stopped = true;
    for (const timer of this.timers) clearTimeout(timer);
  }

  cancelInstall(): void {
    this.options.updater?.cancelInstall();
    if (this.status.phase === "restarting") this.set({ ...this.status, phase: "ready" });
  }

  /** Whether the update takes over from here: it ends the application, installs and starts the new version. */
  installAfterShutdown(): boolean {
    if (this.status.phase !== "restarting") return false;
    this.options.installing(this.status.version);
    this.options.updater?.installAndRestart();
    return true;
  }

  private set(status: UpdateStatus): void {
    this.status = status;
    this.options.changed(status);
  }

  private fail(error: Error): void {
    const wasRestarting = this.status.phase === "restarting";
    this.options.log(error);
    this.set({ phase: "error" });
    if (wasRestarting) this.options.installRefused();
  }
}
