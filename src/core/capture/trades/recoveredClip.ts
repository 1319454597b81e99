import type { ClipMarker, ClipRecord, OpenPosition, OpenTradeSnapshot, SegmentRef } from "#model/clip.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import { present } from "./fieldChecks.ts";
import type { Delivery } from "./footage.ts";
import { layOnFootage } from "./footagePlan.ts";
import { exitMarker, type Framing, isoTime } from "./tradeClip.ts";

/** Builds the clip of a trade from before the application's start out of what is left of it, and guesses nothing. */

const RECOVERY_EVIDENCE = "Recovered from the native capture manifest after startup or capture shutdown.";
const SNAPSHOT_EVIDENCE =
  "Symbol, side, size and markers came from the open-trade snapshot Velmora wrote while the position was still open.";

/** The trade that was open when the application died. */
export interface LeftTrade extends OpenTradeSnapshot, Pick<ClipRecord, "continuesClipId" | "heldSince"> {}

export function leftTrade(trade: OpenTradeSnapshot, position: OpenPosition | undefined): LeftTrade {
  // A position names the clip in which it began, which may be this trade's own.
  if (!position || position.clipId === trade.clipId) return trade;
  return { ...trade, continuesClipId: position.clipId, heldSince: position.heldSince };
}

/** The record, still without footage, of a trade that the library never heard of. */
export function rebuiltClip(
  id: string,
  delivery: Delivery,
  snapshot: LeftTrade | undefined,
  { template, region }: Pick<Framing, "template" | "region">,
): ClipRecord {
  const { firstStartedAt, totalMediaSeconds } = buildMediaTimeline(delivery.segments);
  const { enteredAt = snapshot ? Date.parse(snapshot.openedAt) / 1000 : firstStartedAt } = delivery;
  const entry: ClipMarker = {
    id: `${delivery.sessionId}-entry`,
    type: "entry",
    offsetSeconds: 0,
    label: "Entry",
  };
  return present({
    id,
    detectedEntryPrice: snapshot?.entryPrice ?? undefined,
    symbol: snapshot?.symbol ?? "RECOVERED",
    side: snapshot?.side ?? "long",
    quantity: 1,
    markers: [entry],
    ...(snapshot && latestFacts(snapshot)),
    openedAt: isoTime(enteredAt * 1000),
    closedAt: endOf(delivery, delivery.segments),
    durationSeconds: totalMediaSeconds,
    segments: [],
    hasGaps: false,
    template,
    region: delivery.region ?? region,
    detection: {
      source: "tradingview-position-label" as const,
      evidence: [RECOVERY_EVIDENCE, ...(snapshot ? [SNAPSHOT_EVIDENCE] : [])],
    },
    status: "raw",
  });
}

/** The stored record, laid on all of its footage. While a trade is open, its snapshot is newer than the record. */
export function recoveredOnFootage(
  record: ClipRecord,
  delivery: Delivery,
  snapshot: LeftTrade | undefined,
  footage: SegmentRef[],
): ClipRecord {
  const { sessionId } = delivery;
  if (hasConfirmedExit(record, sessionId)) return layOnFootage(sessionId, record, footage);
  const ended = { ...record, closedAt: endOf(delivery, footage) };
  const laid = layOnFootage(sessionId, ended, footage);
  if (!snapshot) return laid;
  const facts = latestFacts(snapshot);
  const { markers } = layOnFootage(sessionId, { ...ended, markers: facts.markers, segments: [] }, footage);
  return present({ ...laid, ...facts, markers });
}

export function hasConfirmedExit({ markers }: ClipRecord, sessionId: string): boolean {
  const unconfirmed = exitMarker(sessionId, 0).id;
  return markers.some(({ id, type }) => type === "exit" && id !== unconfirmed);
}

export function recoveredDetection({ detection }: ClipRecord): ClipRecord["detection"] {
  const evidence = new Set(detection?.evidence).add(RECOVERY_EVIDENCE);
  return { ...detection, source: "tradingview-position-label", evidence: [...evidence] };
}

function latestFacts(snapshot: LeftTrade) {
  const { quantity, pnl, pnlUnit, takeProfit, stopLoss, levels, markers } = snapshot;
  const { continuesClipId, heldSince } = snapshot;
  return { quantity, pnl, pnlUnit, takeProfit, stopLoss, levels, markers, continuesClipId, heldSince };
}

/** When the trade ended: at the exit that the helper was told, else with its footage. */
const endOf = ({ exitedAt }: Delivery, footage: SegmentRef[]): string =>
  isoTime((exitedAt ?? buildMediaTimeline(footage).lastEndedAt) * 1000);
