import type { ClipRecord, SegmentRef } from "#model/clip.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import { present } from "./fieldChecks.ts";
import { type Delivery, detectGaps } from "./footage.ts";
import { layOnFootage, planOverFootage } from "./footagePlan.ts";
import { type LeftTrade, recoveredDetection, recoveredOnFootage } from "./recoveredClip.ts";
import type { Trade } from "./trade.ts";
import { type Framing, isoTime, provisionalClip } from "./tradeClip.ts";

/** Footage that begins more than this after the entry, or ends so long before the exit, lacks a part of the trade. */
const END_TOLERANCE_SECONDS = 2;

interface Known {
  /** Absent for a trade from before the application's start, and for one that has had footage already. */
  trade?: Trade;
  /** What was noted of the trade while it was open, when the application ended before the trade did. */
  left?: LeftTrade;
  framing: Framing;
}

/** The clip's record, brought up to date with all footage that there is of its trade now. */
export function landedClip(
  record: ClipRecord,
  delivery: Delivery,
  { trade, left, framing }: Known,
  footage: SegmentRef[],
): ClipRecord {
  const clip = trade
    ? withTrade(record, trade, framing, footage)
    : recoveredOnFootage(record, delivery, left, footage);
  const enteredAt = Date.parse(clip.openedAt) / 1000;
  const exitedAt = (trade?.session.closedAt ?? Date.parse(clip.closedAt)) / 1000;
  const lacksAnEnd = (segments: SegmentRef[]) => {
    const { firstStartedAt, lastEndedAt } = buildMediaTimeline(segments);
    return Math.max(firstStartedAt - enteredAt, exitedAt - lastEndedAt) > END_TOLERANCE_SECONDS;
  };
  // A missing end is no lasting gap: its footage may come later, from a helper that was behind.
  const hadGaps = record.hasGaps && !lacksAnEnd(record.segments);
  return {
    ...clip,
    hasGaps: hadGaps || delivery.hasGaps || lacksAnEnd(footage) || detectGaps(footage),
    manifestPath: delivery.manifestPath ?? record.manifestPath,
    detection: delivery.isOrphan ? recoveredDetection(clip) : clip.detection,
  };
}

/** The stored record with the trade's newest facts. Its framing stays, and so does a symbol that the user has changed. */
export function withTrade(
  stored: ClipRecord,
  trade: Trade,
  framing: Framing,
  footage: SegmentRef[],
): ClipRecord {
  const { template, region, hasGaps, symbol, levels } = stored;
  const kept = { template, region, hasGaps, ...(stored.symbolEditedAt && { symbol, levels }) };
  const unknown = { pnl: undefined, pnlUnit: undefined };
  const clip = present({ ...stored, ...unknown, ...provisionalClip(stored.id, trade, framing), ...kept });
  if (footage.length === 0) return clip;
  const isOpen = trade.stage === "open";
  if (isOpen) clip.closedAt = isoTime(buildMediaTimeline(footage).lastEndedAt * 1000);
  const laid = layOnFootage(trade.id, clip, footage);
  return isOpen ? laid : { ...laid, ...planOverFootage(trade.session, footage) };
}
