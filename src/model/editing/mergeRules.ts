import {
  type ClipRecord,
  hasMedia,
  type ListedClip,
  type MergePart,
  remoteClipNeedsDownload,
} from "../clip.ts";
import { isEstimated } from "../positionResult.ts";
import { formatShortTimecode } from "../tradeFigures.ts";
import { recordedStretches } from "./mediaTimeline.ts";

/** What may be merged, and where a merged clip's footage came from. */

export const MERGE_MIN_PARTS = 2;
export const MERGE_MAX_PARTS = 12;
/** The largest hole between two recorded stretches that still counts as one stretch. */
const MERGE_TIMELINE_COALESCE_SECONDS = 0.5;

export type MergeEligibility = { ok: true } | { ok: false; reason: string };
export type RecordedStretch = MergePart["timeline"][number];

export function mergeEligibility(clip: ListedClip): MergeEligibility {
  if (clip.status === "rendering") return { ok: false, reason: "Wait for this clip to finish rendering" };
  if (remoteClipNeedsDownload(clip))
    return { ok: false, reason: "Open this clip once to download its footage before merging" };
  if (!hasMedia(clip)) return { ok: false, reason: "This clip has no footage on disk" };
  return { ok: true };
}

/** "4:05", or "1:00:00" from one hour on; an unknown length is none. */
export const formatMergeDuration = (seconds: number): string =>
  formatShortTimecode(Number.isFinite(seconds) ? seconds : 0);

export function coalesceTimeline(entries: readonly RecordedStretch[]): RecordedStretch[] {
  const stretches: RecordedStretch[] = [];
  for (const { startedAt, endedAt, durationSeconds } of entries.toSorted(
    (a, b) => a.startedAt - b.startedAt,
  )) {
    const last = stretches.at(-1);
    if (last && startedAt - last.endedAt <= MERGE_TIMELINE_COALESCE_SECONDS) {
      last.endedAt = Math.max(last.endedAt, endedAt);
      last.durationSeconds += durationSeconds;
    } else {
      stretches.push({ startedAt, endedAt, durationSeconds });
    }
  }
  return stretches;
}

const partTimelineOf = (clip: ClipRecord): RecordedStretch[] =>
  clip.segments.length > 0 ? coalesceTimeline(clip.segments) : recordedStretches(clip, clip.durationSeconds);

/** The parts a clip brings into a merge: its own, or those of the merge it came from, so parts never nest. */
export function mergePartsOf(clip: ClipRecord): MergePart[] {
  if (clip.merge?.parts.length) return structuredCloneOf(clip.merge.parts);
  const { symbol, symbolEditedAt, side, quantity, openedAt, closedAt, durationSeconds } = clip;
  const { pnl, pnlUnit, takeProfit, stopLoss, levels } = clip;
  const { detectedEntryPrice, detectedExitPrice, continuesClipId, heldSince } = clip;
  return [
    structuredCloneOf({
      clipId: continuesClipId ?? clip.id,
      offsetSeconds: 0,
      durationSeconds,
      timeline: partTimelineOf(clip),
      symbol,
      symbolEditedAt,
      heldSince,
      side,
      quantity,
      openedAt,
      closedAt,
      pnl,
      pnlUnit,
      isEstimated: isEstimated(clip) || undefined,
      takeProfit,
      stopLoss,
      levels,
      detectedEntryPrice,
      detectedExitPrice,
    } satisfies Record<keyof MergePart, unknown>),
  ];
}

export const partCountOf = (clip: ListedClip): number => clip.merge?.parts.length || 1;

/** Clip records are JSON by definition; fields that are undefined are left out. */
const structuredCloneOf = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T;
