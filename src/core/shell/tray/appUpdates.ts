import type { Updater } from "#desktop/shell.ts";

/** Finds updates and downloads them; installs one only when the user agreed and the application has ended. */

export type UpdateStatus =
  | { phase: "disabled" | "idle" | "checking" | "current" | "error" }
  | { phase: "downloading"; version: string; percent?: number }
  | { phase: "ready"; version: string };

export interface AppUpdatesOptions {
  /** Absent where the application does not update itself. */
  updater: Updater | undefined;
  changed: (status: UpdateStatus) => void;
  requestQuit: () => void;
  /** Resolves when no capture session runs. */
  sessionOver: () => Promise<void>;
  log: (error: unknown) => void;
  /** Whether to install as soon as the download is ready. */
  promptAtLaunch: (version: string) => Promise<boolean>;
  launchInstallFailed: () => void;
}

const LAUNCH_CHECK_DELAY_MS = 3000;
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;

export class AppUpdates {
  status: UpdateStatus;
  private busy = false;
  private stopped = false;
  private restartRequested = false;
  /** Only the first check of a run may ask the user. */
  private mayPrompt = false;
  /** The user agreed to the launch prompt. */
  private installOnReady = false;
  private launchTimer: NodeJS.Timeout | undefined;
  private interval: NodeJS.Timeout | undefined;

  constructor(private readonly options: AppUpdatesOptions) {
    const { updater } = options;
    this.status = { phase: updater ? "idle" : "disabled" };
    updater?.on("checking", () => this.set({ phase: "checking" }));
    updater?.on("not-available", () => this.set({ phase: "current" }));
    updater?.on("available", (version) => {
      this.set({ phase: "downloading", version });
      if (!this.mayPrompt) return;
      this.mayPrompt = false;
      void this.promptThenInstall(version);
    });
    updater?.on("progress", (percent) => {
      if (this.status.phase === "downloading") this.set({ ...this.status, percent: Math.round(percent) });
    });
    updater?.on("downloaded", (version) => {
      this.set({ phase: "ready", version });
      if (this.installOnReady) void this.restartAfterSession();
    });
    updater?.on("error", (error) => this.fail(error));
  }

  start(): void {
    if (!this.options.updater || this.stopped || this.interval) return;
    this.launchTimer = setTimeout(() => void this.launchCheck(), LAUNCH_CHECK_DELAY_MS).unref();
    this.interval = setInterval(() => void this.check(), CHECK_INTERVAL_MS).unref();
  }

  private async launchCheck(): Promise<void> {
    this.mayPrompt = true;
    await this.check();
    this.mayPrompt = false;
  }

  /** The status after the check and the download it started; a ready update waits to be installed first. */
  async check(): Promise<UpdateStatus> {
    const { updater, log } = this.options;
    if (!updater || this.stopped || this.busy || this.status.phase === "ready") return this.status;
    this.busy = true;
    try {
      await updater.check();
    } catch (error) {
      log(error);
      this.set({ phase: "error" });
    } finally {
      this.busy = false;
    }
    return this.status;
  }

  private async promptThenInstall(version: string): Promise<void> {
    const agreed = await this.options.promptAtLaunch(version).catch((error) => {
      this.options.log(error);
      return false;
    });
    if (!agreed || this.stopped) return;
    // The download failed while the question stood: a later one must not restart the application unasked.
    if (this.status.phase === "error") {
      this.options.launchInstallFailed();
      return;
    }
    this.installOnReady = true;
    await this.restartAfterSession();
  }

  /** The download may have taken until the middle of a trade. */
  private async restartAfterSession(): Promise<void> {
    await this.options.sessionOver();
    this.requestRestart();
  }

  /** Quits to install the update that is ready. */
  requestRestart(): void {
    if (this.status.phase !== "ready" || this.stopped || this.restartRequested) return;
    this.restartRequested = true;
    this.options.requestQuit();
  }

  /** No more checks and prompts; a restart that was asked for stands. */
  stop(): void {
    this.stopped = true;
    clearTimeout(this.launchTimer);
    clearInterval(this.interval);
  }

  cancelInstall(): void {
    this.options.updater?.cancelInstall();
    this.restartRequested = false;
  }

  /** Whether the update takes over from here: it ends the application, installs and starts the new version. */
  installAfterShutdown(): boolean {
    if (!this.restartRequested || this.status.phase !== "ready") return false;
    this.options.updater?.installAndRestart();
    return true;
  }

  private set(status: UpdateStatus): void {
    this.status = status;
    this.options.changed(status);
  }

  private fail(error: Error): void {
    this.options.log(error);
    this.set({ phase: "error" });
    if (this.stopped) {
      if (this.restartRequested) this.options.requestQuit();
      return;
    }
    if (!this.installOnReady) return;
    this.installOnReady = false;
    this.options.launchInstallFailed();
  }
}
