import { EventEmitter } from "node:events";
import type {
  CaptureOverlayState,
  CapturePreviewFrame,
  CaptureStatus,
  NativeEngineStatus,
} from "#contract/capture.ts";
import type { DesktopEvent, StartCaptureInput } from "#contract/desktopApi.ts";
import { Lane } from "#core/common/index.ts";
import { resolveNativeCaptureSourceId } from "#model/captureSource.ts";
import type { AppSettings } from "#model/settings.ts";
import { describeMissingBackend } from "../backend/descriptors.ts";
import type { CaptureBackend } from "../backend/types.ts";
import type { ManualLevels } from "../trades/manualLevels.ts";
import { CameraSession, describeCamera } from "./cameraSession.ts";
import { CaptureBoard } from "./captureBoard.ts";
import { cameraFolder, manifestFolder } from "./captureFolders.ts";
import { CaptureSession, type SessionRequest, StartCancelled, type StillWanted } from "./captureSession.ts";
import { bufferingMessage, idleStatus } from "./captureStatus.ts";
import type { CaptureControllerOptions, CaptureLibrary, WebcamCapture } from "./collaborators.ts";
import { HelperEvents } from "./helperEvents.ts";
import { InterruptedRecordings } from "./interruptedRecordings.ts";
import { LevelWatch } from "./levelWatch.ts";
import { NativeSession } from "./nativeSession.ts";
import { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import { RestartRestore } from "./restartRestore.ts";
import { SessionSettings } from "./sessionSettings.ts";
import { TradeBook } from "./tradeBook.ts";
import { TradeClips } from "./tradeClips.ts";
import { TradeDesk } from "./tradeDesk.ts";
import { type ManualLevelsAnswer, TradeLevels } from "./tradeLevels.ts";
import { TradeLife } from "./tradeLife.ts";
import { TradeView } from "./tradeView.ts";

/** "event" goes to the page; "overlay" to the status pill. */
export interface CaptureControllerEvents {
  event: [DesktopEvent];
  overlay: [CaptureOverlayState];
}

/** Runs capture sessions and turns what the helper sees on the chart into clips. */
export class CaptureController extends EventEmitter<CaptureControllerEvents> {
  private readonly board: CaptureBoard;
  private readonly settings: SessionSettings;
  private readonly native: NativeSession;
  private readonly session: CaptureSession;
  private readonly desk: TradeDesk;
  private readonly levelWatch: LevelWatch;
  private readonly helperEvents: HelperEvents;
  private readonly recordings: InterruptedRecordings;
  private readonly restore: RestartRestore;

  /** Readings, one at a time and in the order they were made. */
  private readonly events = new Lane();
  /** Opening, reopening and closing a session never overlap. */
  private readonly transitions = new Lane();
  /** Of the session that runs or failed to start; a restarted helper opens it again. */
  private lastStart?: SessionRequest;
  private stopping?: Promise<CaptureStatus>;
  private stopsAsked = 0;

  constructor(
    private readonly backend: CaptureBackend,
    private readonly library: CaptureLibrary,
    camera: WebcamCapture | undefined,
    private readonly options: CaptureControllerOptions,
  ) {
    super();
    const now = options.now ?? Date.now;
    this.settings = new SessionSettings(library.getSettings());
    const { supportsCapture, platform } = backend.descriptor;
    const unavailable = supportsCapture ? undefined : describeMissingBackend(platform);
    this.board = new CaptureBoard(idleStatus(this.settings.current.bufferSeconds, unavailable), {
      now,
      cameraStatus: () => describeCamera(camera),
      publish: (event) => this.emit("event", event),
      publishOverlay: (overlay) => this.emit("overlay", overlay),
    });

    const adoption = new Lane();
    const lanes = { events: this.events, adoption };
    const [book, levels] = [new TradeBook(), new TradeLevels()];
    const base = {
      options,
      backend,
      library,
      camera,
      now,
      board: this.board,
      session: this.settings,
      book,
      levels,
    };
    const withView = { ...base, view: new TradeView(base), snapshots: new OpenTradeSnapshots(base) };
    const parts = { ...withView, clips: new TradeClips(withView) };
    this.levelWatch = new LevelWatch(parts);
    const life = new TradeLife(parts, this.levelWatch);
    this.desk = new TradeDesk(parts, life, this.levelWatch);
    this.native = new NativeSession(parts);
    const cameraSession = new CameraSession(parts, cameraFolder(options.videosFolder));
    this.session = new CaptureSession(parts, this.native, cameraSession, this.desk, lanes);
    this.helperEvents = new HelperEvents(parts, this.desk, adoption);
    this.recordings = new InterruptedRecordings(parts, adoption);
    this.restore = new RestartRestore(parts, this.desk, life, this.recordings, this.events);

    backend.on("event", (event) => {
      this.events
        .run(() => this.helperEvents.handle(event))
        .catch((error) => this.board.reportFailedEvent(error));
    });
    backend.on("status", (status) => this.onBackendStatus(status));
    backend.on("restarted", () => this.onHelperRestarted());
  }

  getStatus(): CaptureStatus {
    return this.board.describeStatus();
  }

  getOverlayState(): CaptureOverlayState {
    return { ...this.board.overlay };
  }

  getLatestPreview(): CapturePreviewFrame | undefined {
    return this.helperEvents.latestPreview;
  }

  getRecentErrors(): string[] {
    return this.board.recentErrors;
  }

  isAutoMode(): boolean {
    return this.settings.autoMode;
  }

  isRecordingTrade(): boolean {
    return this.desk.isTradeOpen;
  }

  setSettings(settings: AppSettings): void {
    this.settings.current = settings;
    this.settings.autoMode = settings.autoModeEnabled;
    this.board.updateStatus({ bufferSeconds: settings.bufferSeconds });
  }

  async start(input: StartCaptureInput): Promise<CaptureStatus> {
    const { unavailable } = this.board.status;
    if (unavailable) {
      this.board.notice("warning", "Recording is not available on this platform yet", unavailable.message);
      this.board.updateStatus({ phase: "idle", message: unavailable.message });
      return this.getStatus();
    }
    // A session that is just ending makes room first.
    if (!this.stopping) this.refuseWhileCapturing();
    const sourceId = resolveNativeCaptureSourceId(input.source, this.backend.descriptor.platform);
    const stillWanted = this.untilNextStop();
    return this.transitions.run(async () => {
      stillWanted();
      this.refuseWhileCapturing();
      // What a broken session still holds, an open trade above all, is brought home first.
      if (this.board.status.phase === "error") await this.closeSession();
      this.session.resetTrades();
      this.lastStart = { input, sourceId };
      const status = await this.session.open(this.lastStart, stillWanted);
      // They are the session's own now, and the user may change them before a restart opens it again.
      const { settings: _applied, ...reopened } = input;
      this.lastStart = { input: reopened, sourceId };
      return status;
    });
  }

  /** Cancels a start that is still under way. Two stops at once share one transaction. */
  stop(): Promise<CaptureStatus> {
    if (this.stopping) return this.stopping;
    this.stopsAsked += 1;
    const stopping = this.transitions.run(() => this.closeSession());
    const forget = () => {
      this.stopping = undefined;
    };
    this.stopping = stopping;
    stopping.then(forget, forget);
    return stopping;
  }

  async setAutoMode(enabled: boolean): Promise<CaptureStatus> {
    this.settings.autoMode = enabled;
    try {
      this.settings.current = await this.library.updateSettings({ autoModeEnabled: enabled });
      this.board.publish({ type: "settings-changed", payload: this.settings.current });
    } catch (error) {
      this.board.warn("Auto mode not saved", error);
    }
    const { phase, sourceId, unavailable } = this.board.status;
    if (unavailable || phase === "idle" || !this.native.isReady) {
      this.board.updateStatus({});
    } else if (!enabled) {
      await this.native.stopWatcher("Chart detector warning");
      const chartWatcher = { phase: "stopped" as const, sourceId, message: "Auto mode is off." };
      const { recordMode } = this.settings.current;
      this.board.updateStatus({ chartWatcher, message: bufferingMessage(recordMode, false, chartWatcher) });
      this.board.setOverlay({ mode: "watching", message: "Auto mode off" });
    } else if (sourceId) {
      this.board.updateStatus({ chartWatcher: await this.native.startWatcher(sourceId) });
      this.session.showArmed();
    }
    return this.getStatus();
  }

  /** Ends the trade being recorded; false when there was none. */
  stopTradeRecording(): Promise<boolean> {
    return this.events.run(() => this.desk.stopTrade());
  }

  /** Lets the helper reuse the footage it kept for a finished trade. */
  releaseTrade(sessionId: string): Promise<void> {
    return this.native.releaseTrade(sessionId);
  }

  setManualLevels(levels: ManualLevels): ManualLevelsAnswer {
    return this.levelWatch.type(levels);
  }

  clearManualLevels(): void {
    this.levelWatch.clearTyped();
  }

  /** Turns footage that an interrupted run left behind into clips; the number of clips that grew. */
  recoverOrphanedCaptures(folder = manifestFolder(this.options.videosFolder)): Promise<number> {
    return this.recordings.recover(folder);
  }

  private async closeSession(): Promise<CaptureStatus> {
    this.lastStart = undefined;
    try {
      return await this.session.close();
    } finally {
      this.helperEvents.latestPreview = undefined;
    }
  }

  private refuseWhileCapturing(): void {
    const { phase } = this.board.status;
    if (phase !== "idle" && phase !== "error")
      throw new Error(
        `Capture is already ${phase}. Stop the current session before choosing another source.`,
      );
  }

  private untilNextStop(): StillWanted {
    const asked = this.stopsAsked;
    return () => {
      if (this.stopsAsked !== asked) throw new StartCancelled();
    };
  }

  private onBackendStatus({ health, message }: NativeEngineStatus): void {
    this.board.publish({ type: "native-status", payload: this.backend.getStatus() });
    const isGone = health === "error" || health === "unavailable";
    if (isGone && this.board.status.phase !== "idle")
      this.session.cutOff(message ?? "The native capture helper stopped.");
  }

  private onHelperRestarted(): void {
    const stillWanted = this.untilNextStop();
    const reopen = async () => {
      const request = this.lastStart;
      // A start that went on with the new helper needs no other.
      if (!request || !this.session.isCutOff) return;
      await this.restore.run(() => this.session.open(request, stillWanted), stillWanted);
    };
    this.transitions.run(reopen).catch((error) => this.board.recordError(error));
  }
}
