import type {
  BackendUnavailable,
  CapturePhase,
  CaptureStatus,
  ChartWatcherStatus,
} from "#contract/capture.ts";
import type { AppSettings } from "#model/settings.ts";
import { finiteNumber, type JsonRecord, present } from "../trades/fieldChecks.ts";

/** The sentences and states that the capture status takes on. */

export const POSITION_OFF_SCREEN_MESSAGE = "Position off screen · still recording";

const PHASES: readonly CapturePhase[] = [
  "idle",
  "arming",
  "buffering",
  "in-trade",
  "post-roll",
  "stalled",
  "error",
];

export const idleStatus = (bufferSeconds: number, unavailable?: BackendUnavailable): CaptureStatus => ({
  phase: "idle",
  bufferSeconds,
  retainedSeconds: 0,
  ...(unavailable && { unavailable, message: unavailable.message }),
  chartWatcher: unavailable
    ? { phase: "unsupported", message: unavailable.message }
    : { phase: "stopped", message: "Chart detector is stopped" },
});

export const armingMessage = (recordMode: AppSettings["recordMode"]): string =>
  recordMode === "on-trade" ? "Arming the chart watcher…" : "Preparing the rolling buffer…";

export function bufferingMessage(
  recordMode: AppSettings["recordMode"],
  autoMode: boolean,
  watcher: ChartWatcherStatus,
): string {
  const onTrade = recordMode === "on-trade";
  if (!autoMode)
    return onTrade
      ? "Auto detection is off, so no trade can start a recording."
      : "Rolling buffer active; auto detection is off.";
  if (watcher.phase === "watching" || watcher.phase === "trade-open")
    return onTrade
      ? "Watching the selected TradingView window; recording starts when a trade is detected"
      : "Watching the selected TradingView window for your next trade";
  return onTrade
    ? "Watching, but the chart detector is not connected"
    : "Rolling buffer active; chart detector is not connected";
}

export const watcherThatDidNotStart = (sourceId: string, message: string): ChartWatcherStatus => ({
  phase: /unknown command|unsupported|not eligible/i.test(message) ? "unsupported" : "error",
  sourceId,
  message,
});

/** The helper's snapshot is complete, so an optional text it does not carry means "none". */
export function readHelperStatus(status: CaptureStatus, snapshot: JsonRecord): Partial<CaptureStatus> {
  const text = (field: keyof CaptureStatus) => {
    const value = snapshot[field];
    return typeof value === "string" ? value : undefined;
  };
  const number = (field: keyof CaptureStatus) => finiteNumber(snapshot[field]);
  const lastFrameAt = finiteNumber(snapshot.lastFrameAt);
  return {
    phase: PHASES.find((known) => known === snapshot.phase) ?? status.phase,
    sourceId: text("sourceId") ?? status.sourceId,
    sourceName: text("sourceName") ?? status.sourceName,
    startedAt: text("startedAt") ?? status.startedAt,
    outputDirectory: text("outputDirectory") ?? status.outputDirectory,
    bufferSeconds: number("bufferSeconds") ?? status.bufferSeconds,
    retainedSeconds: number("retainedSeconds") ?? status.retainedSeconds,
    segmentSeconds: number("segmentSeconds") ?? status.segmentSeconds ?? 0,
    fps: number("fps") ?? status.fps ?? 0,
    segmentCount: number("segmentCount") ?? status.segmentCount ?? 0,
    framesCaptured: number("framesCaptured") ?? status.framesCaptured ?? 0,
    framesDropped: number("framesDropped") ?? status.framesDropped ?? 0,
    measuredFps: number("measuredFps") ?? status.measuredFps ?? 0,
    restartCount: number("restartCount") ?? status.restartCount ?? 0,
    lastFrameAt: lastFrameAt === undefined ? status.lastFrameAt : lastFrameAt * 1000,
    stalled: snapshot.stalled === true,
    activeTradeId: text("activeTradeId"),
    message: text("message"),
    captureBackendDetail: text("captureBackendDetail"),
    captureBackendReason: text("captureBackendReason"),
    encoder: text("encoder"),
    captureBackend: (["windows-graphics-capture", "desktop-duplication"] as const).find(
      (known) => known === snapshot.captureBackend,
    ),
    capturesWholeScreen:
      typeof snapshot.capturesWholeScreen === "boolean" ? snapshot.capturesWholeScreen : undefined,
  };
}

/** What the page and the tray show keeps no keys without a value. */
export const mergeStatus = (status: CaptureStatus, patch: Partial<CaptureStatus>): CaptureStatus =>
  present({ ...status, ...patch });
