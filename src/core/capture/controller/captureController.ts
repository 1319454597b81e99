import { EventEmitter } from "node:events";
import { isDeepStrictEqual } from "node:util";
import type { BackendUnavailable, CaptureOverlayState, CaptureStatus } from "#contract/capture.ts";
import type { DesktopEvent, StartCaptureInput } from "#contract/desktopApi.ts";
import { SteadyClock } from "#contract/steadyClock.ts";
import { resolveNativeCaptureSourceId } from "#model/captureSource.ts";
import type { AppSettings } from "#model/settings.ts";
import { describeMissingBackend } from "../backend/descriptors.ts";
import type { CaptureBackend, JsonObject, NativeEvent } from "../backend/types.ts";
import type { WebcamCapture } from "../camera/types.ts";
import { stringValue } from "../trades/fieldChecks.ts";
import { readManifest } from "../trades/footage.ts";
import type { ManualLevels } from "../trades/manualLevels.ts";
import { readChartPosition, readChartWatcherStatus } from "../trades/readings.ts";
import type { ManualLevelsAnswer } from "../trades/trade.ts";
import { Announcer } from "./announcer.ts";
import { CameraSession } from "./cameraSession.ts";
import { cameraFolder, captureCacheFolder } from "./captureFolders.ts";
import { CaptureSession } from "./captureSession.ts";
import { type CaptureFacts, describeOverlay, describeStatus } from "./captureStatus.ts";
import type { CaptureControllerOptions, CaptureLibrary } from "./collaborators.ts";
import { FootageKeeper } from "./footageKeeper.ts";
import { readHelperReport, readPreview } from "./helperReports.ts";
import { NativeSession } from "./nativeSession.ts";
import { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import { SessionSettings } from "./sessionSettings.ts";
import { isUnderWay, type SessionState } from "./sessionState.ts";
import { TradeClips } from "./tradeClips.ts";
import { TradeKeeper } from "./tradeKeeper.ts";

/** "event" goes to the page, "overlay" to the status pill, "session" to those who wait for its end. */
export interface CaptureControllerEvents {
  event: [DesktopEvent];
  overlay: [CaptureOverlayState];
  session: [SessionState["type"]];
}

/** Runs capture sessions and turns what the helper sees on the chart into clips. */
export class CaptureController extends EventEmitter<CaptureControllerEvents> {
  private readonly clock: SteadyClock;
  private readonly unavailable?: BackendUnavailable;
  private readonly announcer: Announcer;
  private readonly settings: SessionSettings;
  private readonly native: NativeSession;
  private readonly camera: CameraSession;
  private readonly footage: FootageKeeper;
  private readonly trades: TradeKeeper;
  private readonly session: CaptureSession;
  private told = {
    session: "idle" as SessionState["type"],
    overlay: { mode: "idle" } as CaptureOverlayState,
  };

  constructor(
    private readonly backend: CaptureBackend,
    library: CaptureLibrary,
    webcam: WebcamCapture | undefined,
    options: CaptureControllerOptions,
  ) {
    super();
    const { videosFolder } = options;
    const { clock = new SteadyClock(() => performance.now()) } = options;
    const { now } = clock;
    const { supportsCapture, platform } = backend.descriptor;
    if (!supportsCapture) this.unavailable = describeMissingBackend(platform);
    const announcer = new Announcer(
      (event) => this.emit("event", event),
      () => this.tellState(),
      now,
    );
    const settings = new SessionSettings(library);
    const snapshots = new OpenTradeSnapshots(library, announcer);
    this.clock = clock;
    this.announcer = announcer;
    this.settings = settings;
    this.native = new NativeSession(backend, captureCacheFolder(videosFolder), settings, library, announcer);
    this.camera = new CameraSession(webcam, cameraFolder(videosFolder), library, settings, announcer, now);
    const clips = new TradeClips(library, settings, this.camera, snapshots, announcer, options);
    const { native, camera } = this;
    this.footage = new FootageKeeper({
      videosFolder,
      native,
      camera,
      clips,
      snapshots,
      settings,
      announcer,
    });
    this.trades = new TradeKeeper(this.native, clips, this.footage, snapshots, announcer, {
      ...options,
      now,
    });
    const { trades, footage } = this;
    this.session = new CaptureSession({
      native,
      camera,
      trades,
      footage,
      settings,
      announcer,
      clock,
      makeRoom: options.makeRoom ?? (async () => {}),
    });

    backend.on("event", (event) => {
      const { isOn } = this.session;
      this.session.readings.run(() => this.take(event, isOn)).catch((error) => announcer.recordError(error));
    });
    backend.on("restarted", () => this.session.helperRestarted());
    backend.on("status", ({ health, message = "The native capture helper stopped." }) => {
      announcer.publish({ type: "native-status", payload: backend.getStatus() });
      if (health === "error" || health === "unavailable") this.session.helperLost(message);
    });
  }

  getStatus(): CaptureStatus {
    const webcam = this.camera.status;
    const { awaitedClipIds } = this.footage;
    return { ...describeStatus(this.facts()), ...(webcam && { webcam }), awaitedClipIds };
  }

  getOverlayState(): CaptureOverlayState {
    return describeOverlay(this.facts());
  }

  getRecentErrors(): string[] {
    return [...this.announcer.recentErrors];
  }

  /** A session that has failed is over, too, though the status goes on saying why it failed. */
  get isSessionOver(): boolean {
    return !isUnderWay(this.session.state);
  }

  /** False as soon as somebody ends the session, though saving it can take a while. */
  get isSessionOn(): boolean {
    return this.session.isOn;
  }

  setSettings(settings: AppSettings): void {
    this.settings.current = settings;
    this.camera.followSettings();
    void this.native.followSettings();
    this.tellState();
  }

  async start(input: StartCaptureInput): Promise<CaptureStatus> {
    if (this.unavailable) {
      this.announcer.notice(
        "warning",
        "Recording is not available on this platform yet",
        this.unavailable.message,
      );
      return this.getStatus();
    }
    const sourceId = resolveNativeCaptureSourceId(input.source, this.backend.descriptor.platform);
    const refusal = () =>
      new Error(
        `Capture is already ${this.getStatus().phase}. Stop the current session before choosing another source.`,
      );
    await this.session.start({ ...input, sourceId }, refusal);
    return this.getStatus();
  }

  async stop(): Promise<CaptureStatus> {
    await this.session.stop();
    return this.getStatus();
  }

  /** Lets the helper give up its own copy of what the user has deleted. Never fails: the next session tries again. */
  async releaseDeletedClips(): Promise<void> {
    await this.footage.releaseSettled().catch(() => {});
  }

  /** Brings in footage from a drive that may be connected again. Costs next to nothing when none is missing. */
  async recoverLeftovers(): Promise<void> {
    if (this.session.state.type === "idle" && this.footage.hasLeftovers) await this.footage.recover();
  }

  setManualLevels(levels: ManualLevels): ManualLevelsAnswer {
    if (this.getOverlayState().mode !== "in-trade")
      return {
        applied: false,
        reason: "Velmora is not recording a trade, so there is nothing to set levels on.",
      };
    return this.trades.typeLevels(levels);
  }

  clearManualLevels(): void {
    this.trades.clearTypedLevels();
  }

  /** Turns footage that an interrupted run left behind into clips; the number of clips that grew. */
  async recoverOrphanedCaptures(): Promise<number> {
    const recovered = await this.footage.recover({ isFirst: true });
    // What the camera has seen beside the trades must not wait for the next session.
    await this.footage.sweepCamera().catch((error) => this.announcer.recordError(error));
    return recovered;
  }

  /** Resolves once all footage so far is in its clips. */
  footageSettled(): Promise<void> {
    return this.footage.settled();
  }

  /** Takes in an event of the helper. One that cannot be handled does not stop those behind it. */
  private async take({ event, result = {} }: NativeEvent, wasOn: boolean): Promise<void> {
    const { session, announcer } = this;
    if (event === "trade-completed") return this.footage.delivered(readManifest(result));
    if (event === "capture-error")
      return announcer.warn(
        "Capture warning",
        announcer.recordError(stringValue(result.message) ?? "Native capture failed."),
      );
    if (event === "capture-preview") return this.showPreview(result);
    if (!wasOn) return;
    try {
      await this.takeReading(event, result);
    } catch (error) {
      const message = announcer.recordError(error);
      session.watcher = { phase: "error", message };
      announcer.notice("error", "Chart detector event failed", message);
    }
    this.tellState();
  }

  private async takeReading(event: string, result: JsonObject): Promise<void> {
    const { session, trades } = this;
    switch (event) {
      case "position": {
        const reading = readChartPosition(result);
        if (!reading) throw new Error("The selected-window chart watcher emitted an invalid position event.");
        return trades.onPosition(reading);
      }
      case "chart-watcher-status": {
        const status = readChartWatcherStatus(result);
        if (!status) throw new Error("The native helper emitted an invalid chart watcher status.");
        session.watcher = status;
        return trades.onScan(status);
      }
      case "chart-watcher-error": {
        const message = this.announcer.recordError(stringValue(result.message) ?? "Native chart OCR failed.");
        session.watcher = { ...session.watcher, phase: "error", message };
        return this.announcer.warn("Chart detector warning", message);
      }
      case "capture-status":
        session.report = readHelperReport(session.report, result);
        if (session.report.stalled) this.footage.noteTrouble(session.report.message);
    }
  }

  private showPreview(result: JsonObject): void {
    const { state } = this.session;
    const frame = readPreview(result, state.type === "idle" ? "" : state.request.sourceId, this.clock.now());
    if (frame) this.announcer.publish({ type: "capture-preview", payload: frame });
  }

  private tellState(): void {
    const last = this.told;
    const [session, overlay] = [this.session.state.type, this.getOverlayState()];
    this.told = { session, overlay };
    if (!isDeepStrictEqual(overlay, last.overlay)) this.emit("overlay", overlay);
    this.emit("event", { type: "capture-status", payload: this.getStatus() });
    if (session !== last.session) this.emit("session", session);
  }

  private facts(): CaptureFacts {
    const { state, watcher, report } = this.session;
    const { desk, latest } = this.trades;
    return {
      state,
      watcher,
      report,
      settings: this.settings.current,
      outputDirectory: this.native.cacheFolder,
      trade: latest,
      entryPrice: desk.entryPrice,
      exit:
        desk.goneSince === undefined
          ? undefined
          : { remainingSeconds: desk.remainingHoldSeconds(this.clock.now()) },
      unavailable: this.unavailable,
    };
  }
}
