import type {
  BackendUnavailable,
  CaptureOverlayState,
  CaptureStatus,
  ChartWatcherStatus,
} from "#contract/capture.ts";
import type { Side } from "#model/clip.ts";
import type { AppSettings } from "#model/settings.ts";
import { knownTicker, tickerOf } from "#model/trades.ts";
import { present } from "../trades/fieldChecks.ts";
import type { Trade } from "../trades/trade.ts";
import type { HelperReport } from "./helperReports.ts";
import type { SessionState } from "./sessionState.ts";

/** What people are shown of capture: the status and the pill's trade. Both are derived, and steer nothing. */

export interface CaptureFacts {
  state: SessionState;
  settings: AppSettings;
  outputDirectory: string;
  watcher: ChartWatcherStatus;
  report: HelperReport;
  /** The session's newest trade. */
  trade?: Trade;
  /** The open trade's average entry price, as the chart showed it last. */
  entryPrice?: number;
  /** Present while the open trade's exit is being confirmed. */
  exit?: { remainingSeconds?: number };
  unavailable?: BackendUnavailable;
}

type Headline = Pick<CaptureStatus, "phase" | "message" | "activeTradeId">;

export function describeStatus(facts: CaptureFacts): CaptureStatus {
  const { state, settings, watcher, report, unavailable } = facts;
  const always = { bufferSeconds: settings.bufferSeconds, retainedSeconds: 0, chartWatcher: { ...watcher } };
  if (unavailable) {
    const { message } = unavailable;
    return {
      ...always,
      phase: "idle",
      unavailable,
      message,
      chartWatcher: { phase: "unsupported", message },
    };
  }
  if (state.type === "idle") return { ...always, phase: "idle" };
  const own = headline(facts);
  const startedAt = "startedAt" in state ? state.startedAt : undefined;
  // The helper's words are fresher than ours when it speaks of the same thing.
  const agrees = report.phase === own.phase && report.activeTradeId === own.activeTradeId;
  return present({
    ...always,
    sourceId: state.request.sourceId,
    sourceName: state.request.source.name,
    segmentSeconds: settings.segmentSeconds,
    fps: settings.captureFps,
    framesCaptured: 0,
    framesDropped: 0,
    measuredFps: 0,
    stalled: false,
    ...(startedAt && { startedAt, outputDirectory: facts.outputDirectory }),
    ...report,
    phase: own.phase,
    activeTradeId: own.activeTradeId,
    message: agrees && state.type === "recording" && !facts.exit ? report.message : own.message,
  });
}

export function describeOverlay(facts: CaptureFacts): CaptureOverlayState {
  const { trade, entryPrice } = facts;
  const { phase } = headline(facts);
  if (trade && phase === "in-trade") return { mode: "in-trade", entryPrice, ...liveFigures(trade) };
  if (!trade || phase !== "post-roll") return { mode: "idle" };
  const { symbol, direction: side, maxQuantity: quantity } = trade.session;
  return { mode: "processing", ...summary({ ...trade.outcome, symbol, side, quantity }) };
}

/** Failures come first, then the trade, then the waiting for one. */
function headline({ state, settings, watcher, report, trade, exit }: CaptureFacts): Headline {
  if (state.type === "idle") return { phase: "idle" };
  const isActive = trade !== undefined && trade.stage !== "landed" && trade.stage !== "missing";
  const activeTradeId = isActive ? trade.id : undefined;
  const say = (phase: Headline["phase"], message?: string) => ({ phase, message, activeTradeId });
  if (state.type === "lost" || state.type === "failed") return say("error", state.reason);
  if (report.phase === "error") return say("error", report.message);
  if (report.stalled || report.phase === "stalled") return say("stalled", report.message);
  const armingMessage =
    settings.recordMode === "on-trade" ? "Arming the chart watcher…" : "Preparing the rolling buffer…";
  // A restarted helper has still to take up the trade that is open.
  if (state.type === "arming" && watcher.phase === "starting") return say("arming", armingMessage);
  if (trade?.stage === "open") return say("in-trade", exit ? confirmingMessage(exit) : tradeMessage(trade));
  if (isActive) return say("post-roll", `Keeping ${settings.postRollSeconds}s after the exit`);
  if (state.type === "recording") return say("buffering", bufferingMessage(settings, watcher));
  return say("arming", armingMessage);
}

const tradeMessage = ({ session, wasResumed }: Trade): string =>
  wasResumed
    ? `${tickerOf(session)} is still recording after the capture helper restarted`
    : `${session.direction === "long" ? "Long" : "Short"} ${tickerOf(session)} detected`;

const confirmingMessage = ({ remainingSeconds: left }: { remainingSeconds?: number }): string =>
  `Confirming the exit before finishing this clip${left === undefined ? "" : ` — ${Math.ceil(left)}s`}`;

function bufferingMessage({ recordMode }: AppSettings, watcher: ChartWatcherStatus): string {
  const onTrade = recordMode === "on-trade";
  if (watcher.phase === "watching" || watcher.phase === "trade-open")
    return onTrade
      ? "Watching the selected TradingView window; recording starts when a trade is detected"
      : "Watching the selected TradingView window for your next trade";
  return onTrade
    ? "Watching, but the chart detector is not connected"
    : "Rolling buffer active; chart detector is not connected";
}

function liveFigures(trade: Trade): Partial<CaptureOverlayState> {
  const { session, metadata, typedLevels, storedInstrument } = trade;
  const { symbol, currentDirection, currentQuantity } = session;
  return {
    ...summary({ ...metadata, symbol, side: currentDirection, quantity: currentQuantity }),
    takeProfit: metadata.takeProfit,
    stopLoss: metadata.stopLoss,
    tradeStartedAt: trade.heldSince,
    levelsSource: typedLevels ? "manual" : "chart",
    manualLevels: typedLevels,
    currentDirection,
    currentQuantity,
    instrument: storedInstrument,
  };
}

function summary(
  trade: Pick<CaptureOverlayState, "pnl" | "pnlUnit"> & { symbol: string; side: Side; quantity: number },
) {
  const { side, quantity, pnl, pnlUnit } = trade;
  return {
    symbol: knownTicker(trade),
    side,
    quantity: side === "short" ? -quantity : quantity,
    pnl,
    pnlUnit,
  };
}
