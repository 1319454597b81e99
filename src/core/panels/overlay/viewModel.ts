import type { CaptureStatus, ChartWatcherStatus } from "#contract/capture.ts";
import type { OverlayGroup, OverlayLevels, OverlayViewModel, TypedLevels } from "#contract/panels.ts";
import { parseTime } from "#core/common/index.ts";
import type { ClipRecord, PnlUnit, ProtectiveLevel, Side, StoredInstrument } from "#model/clip.ts";
import { type ClipTrade, clipName, knownTicker, onlyTradeOf } from "#model/trades.ts";
import { formatDuration, formatPnl, formatQuantity } from "./amounts.ts";

/** What the status pill shows of a capture session. */

/** The live trade. `quantity` is negative for a short; `currentQuantity` has its side in `currentDirection`. */
export interface OverlayTradeState {
  /** Epoch milliseconds. */
  openedAt?: number;
  quantity?: number;
  side?: Side;
  symbol?: string;
  pnl?: number;
  pnlUnit?: PnlUnit;
  takeProfit?: ProtectiveLevel;
  stopLoss?: ProtectiveLevel;
  confirmed?: boolean;
  levelsSource?: "chart" | "manual";
  manualLevels?: TypedLevels;
  entryPrice?: number;
  currentDirection?: Side;
  currentQuantity?: number;
  instrument?: StoredInstrument;
}

/** What a notice about a finished trade's clip needs of it. */
export type OverlayClipState = Pick<
  ClipRecord,
  "id" | "symbol" | "status" | "durationSeconds" | "pnl" | "pnlUnit" | "failureReason"
> &
  Partial<Pick<ClipTrade, "side" | "quantity" | "takeProfit" | "stopLoss">>;

export interface OverlayState extends Partial<CaptureStatus> {
  /** Absent when clips have no pre-roll. */
  preRollSeconds?: number;
  postRollSeconds?: number;
  overlayEnabled?: boolean;
  overlayCaptureEnabled?: boolean;
  /** Null clears the notice, absent keeps it. */
  levelsNotice?: string | null;
  /** Null when there is no trade; an absent one leaves it as it was. */
  trade?: OverlayTradeState | null;
  clip?: OverlayClipState | null;
}

/** Several trades have a common result, but no common size or levels. */
export function clipStateFromRecord(clip: ClipRecord): OverlayClipState {
  const { id, status, durationSeconds, pnl, pnlUnit, failureReason } = clip;
  const { side, quantity, takeProfit, stopLoss }: Partial<ClipTrade> = onlyTradeOf(clip) ?? {};
  const symbol = clip.merge ? clipName(clip) : knownTicker(clip);
  const told = { id, symbol, status, durationSeconds, pnl, pnlUnit, failureReason };
  return { ...told, side, quantity, takeProfit, stopLoss };
}

export function overlayModel(state: OverlayState, now = Date.now()): OverlayViewModel {
  const { levelsNotice } = state;
  return { ...describeSession(state, now), ...(levelsNotice && { levelsNotice }) };
}

type Look = Omit<OverlayViewModel, "levels" | "controls">;

/** The clip's news come first, then failures, then the trade, then the waiting for one. */
function describeSession(state: OverlayState, now: number): OverlayViewModel {
  const { phase, message, stalled, chartWatcher: watcher } = state;
  const trade = state.trade ?? undefined;
  const clip = state.clip ?? undefined;
  const metrics = buildMetrics(trade, watcher, clip);
  const always = { levels: buildLevels(trade, clip), controls: buildControls(state) };
  const look = (look: Look): OverlayViewModel => ({ ...look, ...always });
  const capturing = elapsedFrom(parseTime(state.startedAt) ?? undefined, "Capturing");

  if (clip) return look({ ...describeClip(clip, message), metrics });
  if (phase === "error")
    return look({
      state: "error",
      title: "Capture needs attention",
      detail: message ?? watcherDetail(watcher),
      tone: "error",
    });
  if (phase === "stalled" || stalled)
    return look({
      state: "stalled",
      title: "Capture stalled",
      detail: message ?? stalledDetail(state.lastFrameAt, now),
      tone: "error",
    });
  if (phase === "post-roll")
    return look({
      state: "processing",
      title: "Processing clip",
      detail: "Holding the post-roll before the clip is written",
      tone: "active",
      metrics,
    });
  const confirmed = trade?.confirmed || watcher?.positionOpen === true || watcher?.phase === "trade-open";
  const watching = { state: "watching", title: "Watching", detail: watcherDetail(watcher) } as const;
  if (confirmed)
    return look({
      state: "in-trade",
      title: trade?.symbol || "In trade",
      ...(trade?.symbol && { fullTitle: `In trade · ${trade.symbol}` }),
      detail: watcher?.lastObservation?.positionOffScreen
        ? "Position off screen · still recording"
        : watcherDetail(watcher),
      tone: "success",
      metrics,
      ...elapsedFrom(trade?.openedAt, "In trade"),
      tradeStartedAtMs: trade?.openedAt,
    });
  if (phase === "in-trade") return look({ ...watching, tone: "active", ...capturing });
  if (phase !== "idle" && (watcher?.phase === "error" || watcher?.phase === "unsupported"))
    return look({
      state: "error",
      title: "Not detecting trades",
      detail: watcherDetail(watcher),
      tone: "error",
    });
  if (phase === "arming")
    return look({
      ...watching,
      title: "Preparing capture",
      detail: message ?? watching.detail,
      tone: "neutral",
    });
  if (phase === "buffering") return look({ ...watching, tone: "active", ...capturing });
  return look({ ...watching, tone: "neutral", hidden: true });
}

function describeClip(clip: OverlayClipState, message: string | undefined): Look {
  switch (clip.status) {
    case "failed":
      return {
        state: "error",
        title: "Clip failed",
        detail:
          clip.failureReason ??
          message ??
          "The clip could not be written. Open Diagnostics for the exact error.",
        tone: "error",
      };
    case "rendering":
      return {
        state: "processing",
        title: "Processing clip",
        detail: clip.symbol ? `Rendering ${clip.symbol}` : "Rendering your clip",
        tone: "active",
        clipId: clip.id,
      };
    default:
      return {
        state: "saved",
        title: "Clip saved",
        detail: clipSavedDetail(clip),
        tone: "success",
        clipId: clip.id,
      };
  }
}

function buildMetrics(
  trade: OverlayTradeState | undefined,
  watcher: ChartWatcherStatus | undefined,
  clip: OverlayClipState | undefined,
): OverlayViewModel["metrics"] {
  const seen = watcher?.lastObservation;
  const quantity = trade?.quantity ?? (clip ? clip.quantity : watcher?.currentPosition);
  const pnl = trade?.pnl ?? clip?.pnl ?? seen?.pnl;
  if (quantity === undefined && pnl === undefined) return undefined;
  return {
    ...(quantity !== undefined && { quantity: formatQuantity(quantity, trade?.side ?? clip?.side) }),
    ...(pnl !== undefined && {
      pnl: formatPnl(pnl, trade?.pnlUnit ?? clip?.pnlUnit ?? seen?.currency),
      pnlDirection: pnl > 0 ? "up" : pnl < 0 ? "down" : "flat",
    }),
  };
}

function buildLevels(
  trade: OverlayTradeState | undefined,
  clip: OverlayClipState | undefined,
): OverlayLevels {
  const { instrument, manualLevels: manual } = trade ?? {};
  const quantity = trade?.currentQuantity ?? Math.abs(trade?.quantity ?? 0);
  return {
    takeProfit: levelText(trade?.takeProfit ?? clip?.takeProfit),
    stopLoss: levelText(trade?.stopLoss ?? clip?.stopLoss),
    source: trade?.levelsSource ?? "chart",
    canEdit: trade?.confirmed === true,
    entryPrice: manual?.entryPrice ?? trade?.entryPrice,
    direction: trade?.currentDirection ?? trade?.side,
    quantity: quantity || undefined,
    ...(instrument && {
      instrumentLabel: instrument.label,
      computable: Boolean(instrument.pointValue && instrument.currency),
      pointValue: instrument.pointValue,
      tickSize: instrument.tickSize,
      currency: instrument.currency,
    }),
    manual,
  };
}

const levelText = (level: ProtectiveLevel | undefined): string | undefined =>
  level && formatPnl(level.value, level.unit);

function buildControls(state: OverlayState): OverlayViewModel["controls"] {
  const seconds = (value: number | undefined) => (value === undefined ? undefined : Math.round(value));
  return {
    canStop: state.phase !== undefined && state.phase !== "idle",
    preRollSeconds: seconds(state.preRollSeconds),
    postRollSeconds: seconds(state.postRollSeconds),
  };
}

function watcherDetail(watcher: ChartWatcherStatus | undefined): string {
  switch (watcher?.phase) {
    case "watching":
      return "Chart watcher active";
    case "trade-open":
      return "Visible position label detected";
    case "starting":
      return "Chart detector is starting";
    case "unsupported":
      return watcher.message ?? "Chart detector is not supported for this source";
    case "error":
      return watcher.message ?? "Chart detector is not connected";
    default:
      return "Chart detector is not connected";
  }
}

const stalledDetail = (lastFrameAt: number | undefined, now: number): string =>
  lastFrameAt !== undefined
    ? `No new frames for ${Math.max(0, Math.round((now - lastFrameAt) / 1000))}s`
    : "The capture stream stopped delivering frames";

const clipSavedDetail = ({ symbol, durationSeconds }: OverlayClipState): string =>
  [symbol, Number.isFinite(durationSeconds) && `${formatDuration(durationSeconds)} of footage`]
    .filter(Boolean)
    .join(" · ") || "Saved to your clip library";

const elapsedFrom = (elapsedSinceMs: number | undefined, elapsedLabel: OverlayViewModel["elapsedLabel"]) =>
  elapsedSinceMs === undefined ? {} : { elapsedSinceMs, elapsedLabel };

/** The parts of the pill's row, in their order. */
export function overlayRowGroups({ elapsedSinceMs, metrics, levels }: OverlayViewModel): OverlayGroup[] {
  return [
    {
      id: "status",
      items: [
        "dot",
        ...(elapsedSinceMs === undefined ? [] : (["clock"] as const)),
        "title",
        ...(metrics?.quantity ? (["quantity"] as const) : []),
        ...(metrics?.pnl ? (["pnl"] as const) : []),
      ],
    },
    ...(levels.takeProfit || levels.stopLoss || levels.canEdit
      ? [{ id: "levels", items: ["tp", "sl"] } satisfies OverlayGroup]
      : []),
    { id: "controls", items: ["stop", "gear", "collapse"] },
  ];
}
