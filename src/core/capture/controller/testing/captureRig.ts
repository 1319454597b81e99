import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChartObservation } from "#contract/capture.ts";
import type { DesktopEvent, DesktopNotice, StartCaptureInput } from "#contract/desktopApi.ts";
import { SteadyClock } from "#contract/steadyClock.ts";
import { silentLogger } from "#core/common/index.ts";
import { ClipStore, ClipVault, defaultClipsRoot, defaultStatePath } from "#core/library/index.ts";
import { copyCamera } from "../../camera/index.ts";
import type { CameraCopier, WebcamCapture } from "../../camera/types.ts";
import { CaptureController } from "../captureController.ts";
import { captureCacheFolder } from "../captureFolders.ts";
import type { CaptureControllerOptions } from "../collaborators.ts";
import { ScriptedHelper } from "./scriptedHelper.ts";

export const SOURCE: StartCaptureInput = { source: { id: "window:7", kind: "window", name: "Chart" } };

const MARKET_OPEN = Date.UTC(2026, 0, 5, 14, 30);

/** A controller on a real library in a folder of its own, with a scripted helper and a clock that tests move. */
export class CaptureRig {
  readonly folder = mkdtempSync(join(tmpdir(), "velmora-capture-"));
  readonly vault: ClipVault;
  readonly events: DesktopEvent[] = [];
  now = MARKET_OPEN;
  /** By how much the system's clock was set, in milliseconds. */
  clockChange = 0;
  /** Copies simulated camera recordings, which are texts. */
  copier: CameraCopier = {
    cutCamera: async (recording, destination) => {
      copyFileSync(recording, destination);
      return 0;
    },
    joinCameras: async (parts, destination, fromMs) => {
      writeFileSync(destination, parts.map(({ path }) => readFileSync(path, "utf8")).join(""));
      return Math.max(fromMs, parts[0]!.startedAtMs);
    },
  };
  store = new ClipStore(defaultStatePath(this.folder));
  helper: ScriptedHelper;
  controller: CaptureController;
  private frames = 0;

  constructor(
    private readonly options: Partial<CaptureControllerOptions> = {},
    private readonly camera?: WebcamCapture,
    readonly videosFolder = join(this.folder, "Videos"),
  ) {
    this.vault = new ClipVault(defaultClipsRoot(videosFolder), {
      copyCamera: (...part) => copyCamera(this.copier, ...part),
    });
    this.helper = new ScriptedHelper(captureCacheFolder(videosFolder));
    this.controller = this.createController();
    // Nothing exports here, so the controller itself tells that a trade is recorded. Some tests let nothing be written.
    this.store.updateSettings({ autoExportEnabled: false }).catch(() => {});
  }

  /** A new start of the application on the same files. */
  async relaunch({ keepsStore = false } = {}): Promise<void> {
    await this.store.settled();
    if (!keepsStore) {
      this.store = new ClipStore(defaultStatePath(this.folder), { logger: silentLogger });
      await this.store.load();
    }
    this.helper = new ScriptedHelper(captureCacheFolder(this.videosFolder));
    this.controller = this.createController();
  }

  /** Seconds since the market opened. */
  at(seconds: number): this {
    this.now = MARKET_OPEN + seconds * 1000;
    return this;
  }

  position(position: number, more: Record<string, unknown> = {}): Promise<void> {
    this.helper.see("position", { symbol: "NQ1!", position, occurredAt: this.now, ...more });
    return this.handled();
  }

  scan(observation: ChartObservation, currentPosition?: number, more: object = {}): Promise<void> {
    const lastObservation = { observedAt: this.now, detected: true, ...observation };
    const positionOpen = currentPosition === undefined ? undefined : currentPosition !== 0;
    this.helper.see("chart-watcher-status", {
      phase: currentPosition === 0 ? "watching" : "trade-open",
      positionOpen,
      currentPosition,
      lastObservation,
      ...more,
    });
    return this.handled();
  }

  /** Resolves once the controller has handled every event sent so far: a frame is shown when its turn comes. */
  handled(): Promise<void> {
    const frameIndex = ++this.frames;
    return new Promise((resolve) => {
      const onEvent = (event: DesktopEvent) => {
        if (event.type !== "capture-preview" || event.payload.frameIndex !== frameIndex) return;
        this.controller.off("event", onEvent);
        resolve();
      };
      this.controller.on("event", onEvent);
      this.helper.see("capture-preview", { jpegBase64: "AA==", frameIndex });
    });
  }

  get notices(): DesktopNotice[] {
    return this.events.flatMap((event) => (event.type === "notice" ? event.payload : []));
  }

  commands(command: string): Record<string, unknown>[] {
    return this.helper.requests
      .filter((request) => request.command === command)
      .map(({ payload }) => payload);
  }

  async dispose(): Promise<void> {
    await this.controller.stop().catch(() => {});
    await this.controller.footageSettled();
    await this.store.settled();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }

  private createController(): CaptureController {
    const { helper } = this;
    const controller = new CaptureController(helper, this.store, this.camera, {
      videosFolder: this.videosFolder,
      vault: this.vault,
      clock: new SteadyClock(
        // Time stands still for an application that has ended.
        () => (this.helper === helper ? this.now : MARKET_OPEN),
        () => this.now + this.clockChange,
      ),
      ...this.options,
    });
    controller.on("event", (event) => {
      if (event.type !== "capture-preview") this.events.push(event);
    });
    return controller;
  }
}
