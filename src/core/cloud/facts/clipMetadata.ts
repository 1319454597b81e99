/*
 * Builds the request that gives the cloud the observed facts of a clip together with its timed
 * events. The facts come from the clip's single trade where it has one, and from the clip as a
 * whole otherwise. Figures that are missing or not finite are sent as null, not as zero, so that
 * unknown stays distinct from nothing.
 */
import type { ClipRecord, ProtectiveLevel } from "#model/clip.ts";
import { classifyInstrument, describeInstrument } from "#model/instruments.ts";
import { seenMarkers } from "#model/seenMarkers.ts";
import { type ClipTrade, knownTicker, onlyTradeOf, tradesOf } from "#model/trades.ts";
import { deriveClipEvents } from "./clipEvents.ts";
import { directionOf } from "./clipRequests.ts";
import { cloudTickerOf } from "./cloudTicker.ts";
import { playedByExport } from "./exportedTrades.ts";
import { withoutLocalDetails } from "./localPathGuard.ts";
import { finiteOrNull, toPnl, toPnlReading, wasReadFromChart } from "./pnlReading.ts";

/** What was observed of a trade, and its events on the clock of the file that the cloud holds. */
export function toPutClipMetadataRequest(
  clip: ClipRecord,
  { appVersion, uploaded }: { appVersion: string; uploaded: "raw" | "export" },
) {
  // Has to come first: the tick size found here decides which level changes count as moves below.
  const observed = observe(clip);
  // A raw upload gets no segments, which leaves the events on the recording's own clock. Trades
  // are passed for a merged clip alone; any other has one timeline of levels.
  const events = deriveClipEvents({
    markers: seenMarkers(clip),
    levelTimeline: clip.levelTimeline,
    trades: clip.merge && tradesOf(clip),
    tickSize: observed.instrument?.tick_size ?? null,
    editSegments: uploaded === "export" ? playedByExport(clip) : undefined,
  });
  // Checked last, so that the check covers the finished request, with the labels of the events.
  return withoutLocalDetails({ observed, events, captured_with: appVersion }, clip);
}

function observe(clip: ClipRecord) {
  const { segments, verified, detection } = clip;
  // With several trades there is no single one to take these from, and size and levels become null
  // even if the clip itself carries some.
  const { quantity, takeProfit, stopLoss, levels }: Partial<ClipTrade> = onlyTradeOf(clip) ?? {};
  // Unlike the P&L, a level also counts as proven when the trader typed it.
  const areLevelsProven = levels?.source === "manual" || wasReadFromChart(clip);
  // A part of unknown length adds 0, since one NaN would spoil the sum. A clip without parts gets
  // null further down instead of a length of 0.
  const mediaSeconds = segments.reduce((sum, part) => sum + (finiteOrNull(part.durationSeconds) ?? 0), 0);
  return {
    symbol: cloudTickerOf(clip) || null,
    side: directionOf(clip),
    quantity: finiteOrNull(quantity),
    realised_pnl: toPnl(clip),
    take_profit: levelPnlOf(takeProfit, areLevelsProven),
    stop_loss: levelPnlOf(stopLoss, areLevelsProven),
    opened_at: clip.openedAt || null,
    closed_at: clip.closedAt || null,
    in_trade_seconds: toMilliseconds(clip.durationSeconds),
    media_parts: segments.length,
    media_seconds: segments.length > 0 ? toMilliseconds(mediaSeconds) : null,
    camera: !clip.webcamPath ? "none" : clip.webcamHasAudio ? "video_audio" : "video",
    pnl_samples: clip.pnlTimeline?.length ?? null,
    level_samples: clip.levelTimeline?.length ?? null,
    export: verified
      ? {
          width: verified.width,
          height: verified.height,
          codec: verified.codec || null,
          duration_seconds: toMilliseconds(verified.durationSeconds),
        }
      : null,
    detection: detection
      ? { source: detection.source, confidence: finiteOrNull(detection.confidence) }
      : null,
    instrument: instrumentOf(clip),
    levels_source: levels?.source ?? null,
  };
}

function levelPnlOf(level: ProtectiveLevel | undefined, isProven: boolean) {
  if (!level || !Number.isFinite(level.value)) return null;
  return toPnlReading(level.value, level.unit, isProven);
}

/** The one that all of the clip's trades were in. */
function instrumentOf(clip: ClipRecord) {
  // The set folds equal tickers into one: two trades in ES1! have an instrument, ES1! and NQ1!
  // together have none. A trade without a known ticker beside a known one also leads to null.
  const [symbol, ...others] = new Set(tradesOf(clip).map(knownTicker));
  if (!symbol || others.length > 0) return null;
  const instrument = classifyInstrument(symbol);
  // For a future that is not recognised, point value and currency stay null. Its tick size is null
  // as well, so its level changes are measured against the fixed noise floor.
  const priced = instrument.kind === "futures-unknown" ? null : instrument;
  return {
    kind: instrument.kind,
    root: "root" in instrument ? instrument.root : null,
    label: describeInstrument(instrument),
    point_value: priced?.pointValue ?? null,
    tick_size: instrument.kind === "futures" ? instrument.contract.tickSize : null,
    currency: priced?.currency ?? null,
  };
}

/** Seconds with three decimals. */
const toMilliseconds = (seconds: number) => finiteOrNull(Math.round(seconds * 1000) / 1000);
