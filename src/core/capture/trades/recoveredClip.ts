import type { CaptureOverlayState } from "#contract/capture.ts";
import type { ClipMarker, ClipRecord, OpenTradeSnapshot, SegmentRef } from "#model/clip.ts";
import type { Rect } from "#model/geometry.ts";
import { finiteNumber, type JsonRecord, present } from "./fieldChecks.ts";
import { detectGaps, footageSpan, mediaDurationSeconds } from "./footage.ts";
import type { ChartPosition } from "./readings.ts";
import { exitMarker, isoTime, wholeRecording } from "./tradeClip.ts";
import type { TradeMetadata } from "./tradeMetadata.ts";

/** The library knows a recovered clip by this sentence. */
export const RECOVERY_EVIDENCE =
  "Recovered from the native capture manifest after startup or capture shutdown.";
const SNAPSHOT_EVIDENCE =
  "Symbol, side, size and markers came from the open-trade snapshot Velmora wrote while the position was still open.";
const UNKNOWN_SYMBOL = "RECOVERED";

/** Everything that may still say what the trade was. */
export interface TradeWitnesses {
  snapshot?: OpenTradeSnapshot;
  /** The pill and the last reading, when the trade is still open. */
  overlay?: CaptureOverlayState;
  reading?: ChartPosition;
  metadata?: TradeMetadata;
}

/** The record of a trade that the library never heard of, from its manifest. Nothing about it is guessed. */
export function recoveredClip(
  id: string,
  sessionId: string,
  manifest: JsonRecord,
  footage: SegmentRef[],
  { snapshot, overlay, reading, metadata }: TradeWitnesses,
  framing: { template: ClipRecord["template"]; region?: Rect },
): ClipRecord {
  const span = footageSpan(footage);
  const durationSeconds = mediaDurationSeconds(footage);
  const signedSize = overlay?.quantity ?? reading?.position ?? 1;
  const openedAt = finiteNumber(manifest.occurredAt) ?? epochSeconds(snapshot?.openedAt) ?? span.startedAt;
  const closedAt = finiteNumber(manifest.exitOccurredAt) ?? span.endedAt;
  const evidence = [...(metadata?.evidence ?? []), RECOVERY_EVIDENCE];
  if (snapshot) evidence.push(SNAPSHOT_EVIDENCE);

  return present({
    id,
    symbol: snapshot?.symbol ?? overlay?.symbol ?? reading?.symbol ?? UNKNOWN_SYMBOL,
    side: snapshot?.side ?? overlay?.side ?? (signedSize < 0 ? "short" : "long"),
    quantity: snapshot?.quantity ?? (Math.abs(signedSize) || 1),
    pnl: overlay?.pnl ?? metadata?.pnl ?? reading?.pnl ?? snapshot?.pnl,
    pnlUnit: overlay?.pnlUnit ?? metadata?.pnlUnit ?? reading?.currency ?? snapshot?.pnlUnit,
    takeProfit: overlay?.takeProfit ?? metadata?.takeProfit ?? reading?.takeProfit ?? snapshot?.takeProfit,
    stopLoss: overlay?.stopLoss ?? metadata?.stopLoss ?? reading?.stopLoss ?? snapshot?.stopLoss,
    levels: snapshot?.levels,
    openedAt: isoTime(openedAt * 1000),
    closedAt: isoTime(closedAt * 1000),
    durationSeconds,
    segments: [],
    hasGaps: manifest.hasGaps === true || detectGaps(footage),
    template: framing.template,
    region: framing.region,
    markers: [
      ...openingMarkers(sessionId, snapshot, openedAt - span.startedAt, durationSeconds),
      exitMarker(sessionId, durationSeconds),
    ],
    autoEdit: wholeRecording(durationSeconds),
    manifestPath: typeof manifest.manifestPath === "string" ? manifest.manifestPath : undefined,
    detection: present({
      source: "tradingview-position-label" as const,
      confidence: metadata?.confidence ?? reading?.confidence,
      evidence,
    }),
    status: "raw",
  });
}

function openingMarkers(
  sessionId: string,
  snapshot: OpenTradeSnapshot | undefined,
  entryOffset: number,
  durationSeconds: number,
): ClipMarker[] {
  if (!snapshot) return [{ id: `${sessionId}-entry`, type: "entry", offsetSeconds: 0, label: "Entry" }];
  const onMedia = (seconds: number) => Math.min(durationSeconds, Math.max(0, seconds));
  const shift = onMedia(entryOffset);
  return snapshot.markers
    .filter(({ type }) => type !== "exit")
    .map((marker) => ({ ...marker, offsetSeconds: onMedia(marker.offsetSeconds + shift) }));
}

function epochSeconds(time: string | undefined): number | undefined {
  const milliseconds = Date.parse(time ?? "");
  return Number.isNaN(milliseconds) ? undefined : milliseconds / 1000;
}
