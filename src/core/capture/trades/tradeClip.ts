import type { ClipMarker, ClipRecord, SegmentRef, Side } from "#model/clip.ts";
import { createEditPlan, reversalMarkerLabel } from "#model/defaultEditPlan.ts";
import type { EditPlan } from "#model/editSegments.ts";
import type { Rect } from "#model/geometry.ts";
import type { TradeEvent, TradeSession } from "#model/trade.ts";
import { present } from "./fieldChecks.ts";
import { footageSpan, mediaDurationSeconds } from "./footage.ts";
import type { TradeMetadata } from "./tradeMetadata.ts";

/** The clip record of a trade: first from the trade's own timing, then from the footage that was really kept. */

export interface ProvisionalClipInput {
  id: string;
  session: TradeSession;
  metadata: TradeMetadata;
  preRollSeconds: number;
  postRollSeconds: number;
  template: ClipRecord["template"];
  region?: Rect;
  levels?: ClipRecord["levels"];
  pnlTimeline?: ClipRecord["pnlTimeline"];
  levelTimeline?: ClipRecord["levelTimeline"];
}

export function provisionalClip(input: ProvisionalClipInput): ClipRecord {
  const { session, metadata, preRollSeconds, postRollSeconds } = input;
  const closedAt = session.closedAt ?? session.openedAt;
  const tradeDurationSeconds = Math.max(0, (closedAt - session.openedAt) / 1000);
  const plan = createEditPlan({
    tradeDurationSeconds,
    preRollSeconds,
    postRollSeconds,
    events: session.events,
  });
  return present({
    id: input.id,
    detectedEntryPrice: session.entryPrice ?? undefined,
    detectedExitPrice: session.exitPrice ?? undefined,
    symbol: session.symbol,
    side: session.direction,
    quantity: session.maxQuantity,
    pnl: metadata.pnl,
    pnlUnit: metadata.pnlUnit,
    takeProfit: metadata.takeProfit,
    stopLoss: metadata.stopLoss,
    levels: input.levels,
    pnlTimeline: input.pnlTimeline,
    levelTimeline: input.levelTimeline,
    openedAt: isoTime(session.openedAt),
    closedAt: isoTime(closedAt),
    durationSeconds: preRollSeconds + tradeDurationSeconds + postRollSeconds,
    segments: [],
    hasGaps: false,
    template: input.template,
    region: input.region,
    markers: tradeMarkers(session, preRollSeconds),
    autoEdit: editPlanOf(plan),
    detection: present({
      source: "tradingview-position-label" as const,
      confidence: metadata.confidence,
      evidence: metadata.evidence,
    }),
    status: "raw",
  });
}

/** A setup marker at 0, then one marker for each of the trade's events. */
export function tradeMarkers(session: TradeSession, entryAtSeconds = 0): ClipMarker[] {
  return [
    { id: `${session.id}-setup`, type: "setup", offsetSeconds: 0, label: "Setup" },
    ...session.events.map((event) => ({
      id: event.id,
      type: markerType(event.type),
      offsetSeconds: entryAtSeconds + Math.max(0, (event.timestamp - session.openedAt) / 1000),
      label: eventLabel(event),
    })),
  ];
}

const markerType = (type: TradeEvent["type"]): ClipMarker["type"] => (type === "close" ? "exit" : type);

const eventLabel = (event: TradeEvent): string =>
  event.type === "reversal"
    ? reversalMarkerLabel(event)
    : { entry: "Entry", add: "Add", partial: "Partial", close: "Exit" }[event.type];

export type FootagePlan = Required<Pick<ClipRecord, "autoEdit" | "markers" | "durationSeconds">>;

/** The edit of a finished trade over its footage, which may begin late or end before the exit. */
export function planOverFootage(
  session: TradeSession,
  footage: SegmentRef[],
  preRollSeconds: number,
): FootagePlan {
  const span = footageSpan(footage);
  const entry = Math.max(session.openedAt / 1000, span.startedAt);
  const exit = Math.max(entry, Math.min((session.closedAt ?? session.openedAt) / 1000, span.endedAt));
  const plan = createEditPlan({
    tradeDurationSeconds: exit - entry,
    preRollSeconds,
    postRollSeconds: Math.max(0, span.endedAt - exit),
    events: session.events,
  });
  return {
    autoEdit: editPlanOf(plan),
    markers: plan.markers.map((marker) => ({ ...marker, type: markerType(marker.type) })),
    durationSeconds: plan.sourceDurationSeconds,
  };
}

/** The edit of a trade whose end nobody saw: all of its footage, which ends with the exit. */
export function planOfInterruptedTrade(
  sessionId: string,
  markers: ClipMarker[],
  footage: SegmentRef[],
): FootagePlan {
  const durationSeconds = mediaDurationSeconds(footage);
  const exit = markers.find(({ type }) => type === "exit");
  return {
    autoEdit: wholeRecording(durationSeconds),
    markers: [
      ...markers.filter(({ type, offsetSeconds }) => type !== "exit" && offsetSeconds <= durationSeconds),
      exitMarker(sessionId, durationSeconds, exit),
    ],
    durationSeconds,
  };
}

export const exitMarker = (sessionId: string, atSeconds: number, previous?: ClipMarker): ClipMarker => ({
  id: previous?.id ?? `${sessionId}-exit`,
  type: "exit",
  offsetSeconds: atSeconds,
  label: previous?.label ?? "Exit",
});

export const wholeRecording = (durationSeconds: number): EditPlan => ({
  sourceDurationSeconds: durationSeconds,
  estimatedDurationSeconds: durationSeconds,
  segments: durationSeconds > 0 ? [{ start: 0, end: durationSeconds, speed: 1, kind: "context" }] : [],
});

const editPlanOf = ({ sourceDurationSeconds, estimatedDurationSeconds, segments }: EditPlan): EditPlan => ({
  sourceDurationSeconds,
  estimatedDurationSeconds,
  segments,
});

/** Negative for a short. */
export const signedQuantity = (side: Side, quantity: number): number =>
  side === "short" ? -Math.abs(quantity) : Math.abs(quantity);

export const isoTime = (epochMs: number): string => new Date(epochMs).toISOString();
