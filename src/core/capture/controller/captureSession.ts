import type { ChartWatcherStatus } from "#contract/capture.ts";
import type { SteadyClock } from "#contract/steadyClock.ts";
import { describeError, SerialQueue, untilAborted } from "#core/common/index.ts";
import { ROOM_FOR_NEXT_TRADE } from "#core/library/index.ts";
import { isoTime } from "../trades/tradeClip.ts";
import type { Announcer } from "./announcer.ts";
import type { CameraSession } from "./cameraSession.ts";
import type { CaptureControllerOptions } from "./collaborators.ts";
import { describeLittleRoom } from "./diskRoom.ts";
import type { FootageKeeper } from "./footageKeeper.ts";
import type { HelperReport } from "./helperReports.ts";
import type { NativeSession } from "./nativeSession.ts";
import type { SessionSettings } from "./sessionSettings.ts";
import { isUnderWay, type SessionRequest, type SessionState } from "./sessionState.ts";
import type { TradeKeeper } from "./tradeKeeper.ts";

const TICK_MS = 1000;
/** How long the session waits for a lost helper to come back. */
const COMEBACK_MS = 60_000;
const WATCHER_STOPPED: ChartWatcherStatus = { phase: "stopped", message: "Chart detector is stopped" };

interface Collaborators {
  native: NativeSession;
  camera: CameraSession;
  trades: TradeKeeper;
  footage: FootageKeeper;
  settings: SessionSettings;
  announcer: Announcer;
  clock: SteadyClock;
  makeRoom: NonNullable<CaptureControllerOptions["makeRoom"]>;
}

/** Opens, reopens and closes a capture session: the helper's recording, the chart watcher and the camera. */
export class CaptureSession {
  state: SessionState = { type: "idle" };
  /** What the helper last said of its watcher and of its recording. */
  watcher = WATCHER_STOPPED;
  report: HelperReport = {};
  /** Whatever may change a trade runs here, one at a time and in the order it happened. */
  readonly readings = new SerialQueue();
  /** Opening, reopening and closing never overlap. */
  private readonly transitions = new SerialQueue();
  private stopping?: Promise<void>;
  /** Aborted by the next stop. */
  private wanted = new AbortController();
  private ticking?: NodeJS.Timeout;
  private hasMadeRoom = false;
  private knowsOfLittleRoom = false;
  private comeback?: NodeJS.Timeout;

  constructor(private readonly parts: Collaborators) {}

  /** False from the moment when somebody ends the session. Only while it is true, events count and the camera records. */
  get isOn(): boolean {
    return isUnderWay(this.state) && !this.stopping;
  }

  /** Throws the `refusal` when a session is running. */
  async start(request: SessionRequest, refusal: () => Error): Promise<void> {
    const { signal } = this.wanted;
    if (this.stopping)
      throw new Error("Velmora is still saving the last session. Start the next one when that is done.");
    if (this.isRunning) throw refusal();
    await this.transitions.run(async () => {
      signal.throwIfAborted();
      if (this.isRunning) throw refusal();
      // What a broken session still holds, above all an open trade, is saved first.
      if (isUnderWay(this.state)) await this.close();
      this.parts.clock.restart();
      this.parts.trades.begin();
      this.hasMadeRoom = false;
      this.knowsOfLittleRoom = false;
      await this.open(request, signal);
    });
  }

  /** Cancels a start that is still under way. Two stops at once share one transaction. */
  stop(): Promise<void> {
    this.wanted.abort(new Error("Capture was stopped before it had started."));
    this.wanted = new AbortController();
    this.stopping ??= this.transitions
      .run(() => this.close())
      .finally(() => {
        this.stopping = undefined;
      });
    this.followState();
    return this.stopping;
  }

  helperLost(reason: string): void {
    this.parts.native.isRecording = false;
    const { state } = this;
    if (state.type === "idle" || state.type === "failed") return;
    this.become({ ...state, type: "lost", reason: this.parts.announcer.recordError(reason) });
    this.comeback ??= setTimeout(() => this.giveUp(), COMEBACK_MS).unref();
  }

  /** A trade that was open stays the same trade, under the same clip. */
  helperRestarted(): void {
    const { signal } = this.wanted;
    const reopen = async () => {
      // A start that was under way has gone on with the new helper.
      if (this.state.type !== "lost") return;
      const { request, startedAt } = this.state;
      void this.tellRestart();
      if (this.parts.native.isReady) await this.open(request, signal, startedAt);
    };
    // The session's state tells why it could not be opened.
    this.transitions.run(reopen).catch(() => {});
  }

  private get isRunning(): boolean {
    return this.state.type === "arming" || (this.state.type === "recording" && this.report.phase !== "error");
  }

  private become(state: SessionState): void {
    this.state = state;
    this.followState();
  }

  private followState(): void {
    const { camera, footage, announcer } = this.parts;
    if (!this.isOn) void camera.stop();
    else if (this.state.type === "recording") void camera.start(() => footage.keepsCamera);
    announcer.stateChanged();
  }

  private giveUp(): void {
    this.comeback = undefined;
    if (this.state.type !== "lost") return;
    const { request, reason } = this.state;
    this.fail(request, `The session has ended: its capture helper did not come back. ${reason}`);
  }

  /** The session is over, though nobody has ended it. What it has recorded is saved all the same. */
  private fail(request: SessionRequest, reason: string): void {
    const failed = { type: "failed", request, reason } as const;
    this.report = {};
    this.become(failed);
    this.transitions.run(() => this.close(failed)).catch(() => {});
  }

  /** `startedAt` is that of a session which has recorded before, and goes on with another helper. */
  private async open(request: SessionRequest, signal: AbortSignal, startedAt?: string): Promise<void> {
    signal.throwIfAborted();
    const { sourceId } = request;
    this.parts.settings.apply(request.settings);
    this.parts.settings.picked = request.region;
    this.report = {};
    this.watcher = { phase: "starting", sourceId, message: "Starting the TradingView chart watcher…" };
    this.become({ type: "arming", request, startedAt });
    try {
      await this.arm(request, signal, startedAt !== undefined);
      clearTimeout(this.comeback);
      this.comeback = undefined;
      // The settings have been applied. A restart must not apply them again: the user may have changed some since.
      const reopened = { ...request, settings: undefined };
      // The status shows our own message until the helper reports again.
      this.report = { ...this.report, phase: undefined };
      this.become({
        type: "recording",
        request: reopened,
        startedAt: startedAt ?? isoTime(this.parts.clock.now()),
      });
    } catch (error) {
      signal.throwIfAborted();
      const reason = this.parts.announcer.recordError(this.parts.native.explainFailedStart(error));
      // A session that has recorded before waits for the next helper instead.
      if (!startedAt || this.state.type !== "lost") this.fail(request, reason);
      throw new Error(reason, { cause: error });
    }
  }

  private async arm(request: SessionRequest, signal: AbortSignal, goesOn: boolean): Promise<void> {
    const { native, trades, footage, settings, announcer, clock } = this.parts;
    const { sourceId } = request;
    /** A stop does not wait for a helper that takes its time. */
    const step = async <T>(work: () => Promise<T>): Promise<T> => {
      const result = await untilAborted(work, signal);
      if (this.state.type === "lost") throw new Error(this.state.reason);
      return result;
    };
    // As one step, so that a trade that is open cannot close before the helper keeps its footage again.
    await this.readings.run(async () => {
      await step(() => native.startHelper());
      await step(() => native.startCapture(request, clock.now(), goesOn));
      await step(() => trades.resume());
    });
    void footage.sweepCamera().catch((error) => announcer.recordError(error));
    this.watcher = await step(() => native.startWatcher(sourceId));
    this.ticking ??= setInterval(() => this.tick(), TICK_MS).unref();
    const nativeWindowId = Number(sourceId.slice(sourceId.indexOf(":") + 1));
    const selectedSource = { ...request.source, id: sourceId, nativeWindowId };
    await step(() =>
      settings
        .save({ ...request.settings, selectedSource })
        .catch((error) => announcer.warn("Capture started, but settings were not saved", error)),
    );
  }

  /** Goes through all steps whatever fails on the way, and throws the first failure then. */
  private async close(end: SessionState = { type: "idle" }): Promise<void> {
    const { native, trades, announcer } = this.parts;
    const failures: unknown[] = [];
    const attempt = (step: () => Promise<unknown>) =>
      step().catch((error) => {
        failures.push(error);
        announcer.notice(
          "error",
          "Capture stopped with a warning",
          `Velmora finished its local cleanup, but part of the native stop did not confirm: ${announcer.recordError(error)}`,
        );
      });

    clearInterval(this.ticking);
    clearTimeout(this.comeback);
    this.ticking = undefined;
    this.comeback = undefined;
    await native.stopWatcher();
    await attempt(() => this.readings.run(() => trades.stop()));
    await attempt(() => native.stopCapture());
    await this.readings.run(async () => trades.finish());
    await this.parts.camera.stop();
    // Every trade is in its clip before the session is over, also what a lost helper has left on disk.
    await this.recover("the session ended");
    await this.parts.footage.sweepCamera().catch((error) => announcer.recordError(error));
    this.parts.settings.picked = undefined;
    this.watcher = WATCHER_STOPPED;
    this.report = {};
    this.become(end);
    if (failures.length > 0) throw new Error(describeError(failures[0]), { cause: failures[0] });
  }

  private recover(occasion: string): Promise<number> {
    const { announcer } = this.parts;
    return this.parts.footage.recover().catch((error) => {
      announcer.notice(
        "warning",
        "Interrupted recordings will be checked again later",
        `Velmora could not scan the capture cache after ${occasion}: ${announcer.recordError(error)}`,
      );
      return 0;
    });
  }

  private async tellRestart(): Promise<void> {
    const { open } = this.parts.trades;
    const recovered = await this.recover("the helper restarted");
    // The session has ended meanwhile, or could not go on with the new helper.
    if (!this.isOn) return;
    const message = describeRestart(open && { hasFootage: this.parts.footage.isOnClip(open) }, recovered);
    this.parts.announcer.notice("warning", "Capture helper restarted", message);
  }

  private tick(): void {
    const { camera, footage, announcer } = this.parts;
    this.expireHeldClose();
    camera.tellChanges();
    for (const work of [footage.shortenCamera(), this.keepRoom()])
      work.catch((error) => announcer.recordError(error));
  }

  private async keepRoom(): Promise<void> {
    const { cacheFolder } = this.parts.native;
    if (!(await describeLittleRoom(cacheFolder))) return;
    // Later only enough for some minutes, so that somebody can open a clip meanwhile.
    const bytes = this.hasMadeRoom ? undefined : ROOM_FOR_NEXT_TRADE;
    this.hasMadeRoom = true;
    await this.parts.makeRoom(bytes);
    const littleRoom = await describeLittleRoom(cacheFolder);
    if (!littleRoom || this.knowsOfLittleRoom) return;
    this.knowsOfLittleRoom = true;
    this.parts.announcer.notice("warning", "Your disk is almost full", littleRoom);
  }

  /** An exit is confirmed by the passing of time, even when the chart watcher reports nothing more. */
  private expireHeldClose(): void {
    if (this.parts.trades.desk.goneSince === undefined) return;
    this.readings
      .run(() => this.parts.trades.expireHeldClose())
      .catch((error) => this.parts.announcer.recordError(error))
      .finally(this.parts.announcer.stateChanged);
  }
}

function describeRestart(openTrade: { hasFootage: boolean } | undefined, recovered: number): string {
  if (openTrade) {
    const fate = openTrade.hasFootage
      ? "and the footage from before the restart is already in its clip."
      : "but the footage from before the restart could not be recovered.";
    return `The native capture helper was restarted while a trade was open. The trade is still recording, ${fate}`;
  }
  return recovered > 0
    ? `The native capture helper was restarted. ${recovered} interrupted recording(s) were preserved in the library before capture resumed.`
    : "The native capture helper was restarted; reopening capture now.";
}
