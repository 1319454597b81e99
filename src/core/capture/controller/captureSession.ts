import type { CaptureStatus } from "#contract/capture.ts";
import type { StartCaptureInput } from "#contract/desktopApi.ts";
import { describeError, type Lane } from "#core/common/index.ts";
import type { AppSettings } from "#model/settings.ts";
import { isoTime } from "../trades/tradeClip.ts";
import type { CameraSession } from "./cameraSession.ts";
import { captureCacheFolder } from "./captureFolders.ts";
import { armingMessage, bufferingMessage, idleStatus } from "./captureStatus.ts";
import type { NativeSession } from "./nativeSession.ts";
import type { Parts } from "./parts.ts";
import type { TradeDesk } from "./tradeDesk.ts";

const CLOSE_GUARD_TICK_MS = 1000;

export interface SessionRequest {
  input: StartCaptureInput;
  /** The source as the helper knows it. */
  sourceId: string;
}

/** Throws `StartCancelled` when the user has stopped the session that is being opened. */
export type StillWanted = () => void;

export class StartCancelled extends Error {
  constructor() {
    super("Capture was stopped before it had started.");
  }
}

/** Opens and closes a capture session: the helper's recording, the chart watcher and the camera. */
export class CaptureSession {
  /** The helper that recorded this session is gone. */
  isCutOff = false;
  private closeGuardTimer?: NodeJS.Timeout;

  constructor(
    private readonly parts: Parts<
      "options" | "library" | "board" | "session" | "book" | "levels" | "snapshots" | "now"
    >,
    private readonly native: NativeSession,
    private readonly camera: CameraSession,
    private readonly desk: TradeDesk,
    private readonly lanes: { events: Lane; adoption: Lane },
  ) {}

  async open(request: SessionRequest, stillWanted: StillWanted): Promise<CaptureStatus> {
    const { board, session } = this.parts;
    this.isCutOff = false;
    const { input, sourceId } = request;
    const settings = { ...session.current, ...input.settings };
    session.region = input.region;
    session.autoMode = session.current.autoModeEnabled;
    board.updateStatus({
      phase: "arming",
      sourceId,
      sourceName: input.source.name,
      message: armingMessage(settings.recordMode),
      bufferSeconds: settings.bufferSeconds,
      segmentSeconds: settings.segmentSeconds,
      fps: settings.captureFps,
      retainedSeconds: 0,
      framesCaptured: 0,
      framesDropped: 0,
      measuredFps: 0,
      stalled: false,
      chartWatcher: { phase: "starting", sourceId, message: "Starting the TradingView chart watcher…" },
    });
    try {
      await this.arm(request, settings, stillWanted);
      return board.describeStatus();
    } catch (error) {
      stillWanted();
      const message = this.native.explainFailedStart(error);
      board.recordError(message);
      board.showError(message);
      throw new Error(message, { cause: error });
    }
  }

  private async arm(request: SessionRequest, settings: AppSettings, stillWanted: StillWanted): Promise<void> {
    const { options, board, session, now } = this.parts;
    const { sourceId } = request;
    const outputDirectory = captureCacheFolder(options.videosFolder);
    const checkSession = () => {
      stillWanted();
      // The helper can be lost at any moment; its restart opens the session again.
      if (this.isCutOff) throw new Error(board.status.message);
    };
    await this.native.startHelper();
    stillWanted();
    await this.native.startCapture(sourceId, outputDirectory, settings);
    checkSession();
    // From here on trades are seen, while the camera still opens.
    board.updateStatus({
      chartWatcher: session.autoMode
        ? await this.native.startWatcher(sourceId)
        : {
            phase: "stopped",
            sourceId,
            message: "Auto mode is off. Enable it to detect trades from the chart.",
          },
    });
    checkSession();
    this.startCloseGuardTimer();
    await this.camera.start(settings);
    checkSession();
    await this.saveSettings(request, settings);
    checkSession();
    board.updateStatus({ startedAt: isoTime(now()), outputDirectory });
    this.showArmed();
  }

  cutOff(reason: string): void {
    this.isCutOff = true;
    this.parts.board.recordError(reason);
    this.parts.board.showError(reason);
  }

  /** A trade that has begun meanwhile keeps its status. */
  showArmed(): void {
    const { board, session } = this.parts;
    const { phase, chartWatcher } = board.status;
    if (this.desk.openTrade || phase === "in-trade" || phase === "post-roll") return;
    const message = bufferingMessage(session.current.recordMode, session.autoMode, chartWatcher);
    board.updateStatus({ phase: "buffering", message });
    if (chartWatcher.phase === "error" || chartWatcher.phase === "unsupported")
      board.setOverlay({
        mode: "error",
        message: chartWatcher.message ?? "The chart detector did not start, so no trade can be detected.",
      });
    else board.setOverlay({ mode: "watching", message });
  }

  /** Ends idle whatever fails on the way; then the first failure is thrown. */
  async close(): Promise<CaptureStatus> {
    const { board, session } = this.parts;
    const { events, adoption } = this.lanes;
    const failures: unknown[] = [];
    const attempt = (step: () => Promise<unknown>) =>
      step().catch((error) => {
        failures.push(error);
        board.notice(
          "error",
          "Capture stopped with a warning",
          `Velmora finished its local cleanup, but part of the native stop did not confirm: ${board.recordError(error)}`,
        );
      });

    clearInterval(this.closeGuardTimer);
    this.closeGuardTimer = undefined;
    await this.native.stopWatcher("Chart detector stopped with a warning");
    await attempt(() => events.run(() => this.desk.stopTrade()));
    await attempt(() => this.native.stopCapture());
    await events.run(async () => {});
    await adoption.run(async () => {});
    await this.camera.stop();

    session.region = undefined;
    this.resetTrades();
    board.setOverlay({ mode: "idle" });
    board.replaceStatus(idleStatus(session.current.bufferSeconds, board.status.unavailable));
    if (failures.length > 0) throw new Error(describeError(failures[0]), { cause: failures[0] });
    return board.describeStatus();
  }

  resetTrades(): void {
    this.parts.book.reset();
    this.parts.levels.reset();
    this.parts.snapshots.reset();
    this.desk.reset();
  }

  private async saveSettings({ input, sourceId }: SessionRequest, settings: AppSettings): Promise<void> {
    const { library, board, session } = this.parts;
    const selectedSource = {
      ...input.source,
      id: sourceId,
      nativeWindowId: Number(sourceId.slice(sourceId.indexOf(":") + 1)),
    };
    session.current = { ...settings, selectedSource };
    try {
      session.current = await library.updateSettings({
        ...input.settings,
        autoModeEnabled: session.autoMode,
        selectedSource,
      });
    } catch (error) {
      board.warn("Capture started, but settings were not saved", error);
    }
  }

  /** A held close expires even when the chart watcher reports nothing more. */
  private startCloseGuardTimer(): void {
    this.closeGuardTimer ??= setInterval(() => {
      if (!this.desk.isHoldingClose) return;
      this.lanes.events
        .run(() => this.desk.expireHeldClose())
        .catch((error) => this.parts.board.recordError(error));
    }, CLOSE_GUARD_TICK_MS).unref();
  }
}
