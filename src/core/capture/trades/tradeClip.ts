import type { ClipMarker, ClipRecord, OpenPosition, OpenTradeSnapshot } from "#model/clip.ts";
import { createEditPlan, reversalMarkerLabel } from "#model/editing/defaultEditPlan.ts";
import { ESTIMATE_EVIDENCE } from "#model/positionResult.ts";
import type { TradeEvent, TradeSession } from "#model/trade.ts";
import { present } from "./fieldChecks.ts";
import type { Sighting } from "./sameTrade.ts";
import type { Trade } from "./trade.ts";

/** What the library keeps of a trade until its footage arrives. Its seconds are worked out from the trade's own times. */

/** How the session records and frames its clips. */
export interface Framing extends Pick<ClipRecord, "template" | "region"> {
  preRollSeconds: number;
  postRollSeconds: number;
}

export function provisionalClip(id: string, trade: Trade, framing: Framing): ClipRecord {
  const { session, metadata, outcome, result } = trade;
  const { evidence = [], confidence } = metadata;
  const { preRollSeconds, postRollSeconds } = framing;
  const closedAt = session.closedAt ?? session.openedAt;
  const { markers: _, ...autoEdit } = createEditPlan({
    tradeDurationSeconds: Math.max(0, (closedAt - session.openedAt) / 1000),
    preRollSeconds,
    postRollSeconds,
    events: session.events,
  });
  return present({
    id,
    detectedEntryPrice: session.entryPrice ?? undefined,
    detectedExitPrice: session.exitPrice ?? undefined,
    ...tradeFacts(trade),
    continuesClipId: trade.continues?.clipId,
    heldSince: trade.continues?.heldSince,
    ...trade.timelines.describe(preRollSeconds),
    closedAt: isoTime(closedAt),
    durationSeconds: autoEdit.sourceDurationSeconds,
    segments: [],
    hasGaps: false,
    template: framing.template,
    region: framing.region,
    markers: tradeMarkers(session, preRollSeconds),
    autoEdit,
    detection: present({
      source: "tradingview-position-label" as const,
      confidence,
      evidence:
        outcome.pnl !== undefined && result.isEstimated
          ? [...evidence, ESTIMATE_EVIDENCE]
          : metadata.evidence,
    }),
    status: "raw",
  });
}

export function openTradeSnapshot(clipId: string, trade: Trade, now: number): OpenTradeSnapshot {
  const { session } = trade;
  return present({
    sessionId: session.id,
    clipId,
    ...tradeFacts(trade),
    entryPrice: session.entryPrice,
    markers: tradeMarkers(session, 0),
    updatedAt: isoTime(now),
  });
}

/** What the next session needs to recognise the position. */
export const openPosition = (
  clipId: string,
  { continues, heldSince, result }: Trade,
  seen: Sighting,
): OpenPosition =>
  present({
    clipId: continues?.clipId ?? clipId,
    ...seen,
    heldSince: isoTime(heldSince),
    banked: result.banked,
  });

const tradeFacts = ({ session, metadata, outcome, levels }: Trade) => ({
  symbol: session.symbol,
  side: session.direction,
  quantity: session.maxQuantity,
  openedAt: isoTime(session.openedAt),
  ...outcome,
  takeProfit: metadata.takeProfit,
  stopLoss: metadata.stopLoss,
  levels,
});

/** A setup marker at 0, then one marker for each of the trade's events. */
const tradeMarkers = (session: TradeSession, entrySeconds: number): ClipMarker[] => [
  { id: `${session.id}-setup`, type: "setup", offsetSeconds: 0, label: "Setup" },
  ...session.events.map((event) => ({
    id: event.id,
    type: markerType(event.type),
    offsetSeconds: entrySeconds + Math.max(0, (event.timestamp - session.openedAt) / 1000),
    label: eventLabel(event),
  })),
];

/** The exit of a trade whose close was never confirmed. */
export const exitMarker = (sessionId: string, offsetSeconds: number): ClipMarker => ({
  id: `${sessionId}-exit`,
  type: "exit",
  offsetSeconds,
  label: "Exit",
});

export const markerType = (type: TradeEvent["type"]): ClipMarker["type"] =>
  type === "close" ? "exit" : type;

const eventLabel = (event: TradeEvent): string =>
  event.type === "reversal"
    ? reversalMarkerLabel(event)
    : { entry: "Entry", add: "Add", partial: "Partial", close: "Exit" }[event.type];

export const isoTime = (epochMs: number): string => new Date(epochMs).toISOString();
