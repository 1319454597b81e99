import type { ClipRecord, ExportOutcome, ProtectiveLevel } from "#model/clip.ts";
import type { LevelChange, TradeSession } from "#model/trade.ts";
import { knownTicker } from "#model/trades.ts";

/** What an activity event says about a trade, a moved level and an export. */

export type ExportTrigger = "manual" | "automatic";

export const isoTime = (epochMs: number): string => new Date(epochMs).toISOString();
const numberOrNull = (value: number | null | undefined) => (Number.isFinite(value) ? value! : null);

/** The facts of an open trade leave its exit unknown. */
export function tradeFacts(clip: ClipRecord, phase: "open" | "closed", session?: TradeSession) {
  const closedAt = session?.closedAt ? isoTime(session.closedAt) : clip.closedAt;
  return {
    ticker: knownTicker(clip) || null,
    direction: session?.direction ?? clip.side,
    entry: numberOrNull(session?.entryPrice ?? clip.detectedEntryPrice ?? clip.levels?.entryPrice),
    exit: phase === "open" ? null : numberOrNull(session?.exitPrice ?? clip.detectedExitPrice),
    take_profit: protectiveLevel(clip, clip.takeProfit, clip.levels?.takeProfitPrice),
    stop_loss: protectiveLevel(clip, clip.stopLoss, clip.levels?.stopLossPrice),
    started_at: session ? isoTime(session.openedAt) : clip.openedAt,
    exited_at: phase === "open" ? null : closedAt,
    quantity: session?.maxQuantity ?? clip.quantity,
    initial_quantity: numberOrNull(session?.initialQuantity),
    pnl: numberOrNull(clip.pnl),
    pnl_unit: clip.pnlUnit ?? "unknown",
    close_reason: session?.closeReason ?? undefined,
    detection_source: clip.detection?.source ?? "unknown",
    detection_confidence: numberOrNull(clip.detection?.confidence),
    event_count: session?.events.length ?? clip.markers.filter(({ type }) => type !== "setup").length,
  };
}

export function levelChangeFacts(clip: ClipRecord, { level, kind, from, to }: LevelChange) {
  const price = level === "take_profit" ? clip.levels?.takeProfitPrice : clip.levels?.stopLossPrice;
  return { kind, from: protectiveLevel(clip, from), to: to ? protectiveLevel(clip, to, price) : null };
}

export function exportFacts(clip: ClipRecord, outcome: ExportOutcome, trigger: ExportTrigger) {
  const { verified, userEdit, autoEdit } = clip;
  const { resolution, settings } = outcome;
  const plan = userEdit ?? autoEdit;
  return {
    quality: outcome.quality,
    requested_resolution: resolution.requested,
    width: verified?.width ?? resolution.width,
    height: verified?.height ?? resolution.height,
    source_width: resolution.sourceWidth,
    source_height: resolution.sourceHeight,
    frame_rate: String(outcome.frameRate),
    file_bytes: outcome.fileBytes,
    encode_seconds: outcome.encodeSeconds,
    duration_seconds: verified?.durationSeconds ?? clip.durationSeconds,
    source_duration_seconds: plan?.sourceDurationSeconds ?? clip.durationSeconds,
    codec: verified?.codec ?? "unknown",
    template: clip.template,
    layout_id: outcome.layoutId ?? undefined,
    pipeline: outcome.pipeline ?? "unknown",
    include_camera_audio: settings.includeCameraAudio,
    has_camera: Boolean(clip.webcamPath),
    upscaled: resolution.upscaled,
    post_to_profile: settings.postToProfile,
    edited: userEdit !== undefined,
    segment_count: (plan ?? clip).segments.length,
    trigger,
  };
}

function protectiveLevel(clip: ClipRecord, level?: ProtectiveLevel, price?: number) {
  if (!level && price === undefined) return null;
  return {
    price: numberOrNull(price),
    amount: numberOrNull(level?.value),
    unit: level?.unit ?? "unknown",
    source: clip.levels?.source ?? "chart",
  };
}
