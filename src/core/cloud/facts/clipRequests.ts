import type { CloudClipRecord, CreateClipRequest, Direction, PnlReading } from "#contract/service/clips.ts";
import { parseTime } from "#core/common/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { onlyTradeOf } from "#model/trades.ts";
import { cloudTickerOf } from "./cloudTicker.ts";
import { withoutLocalDetails } from "./localPathGuard.ts";
import { finiteOrNull, toPnl } from "./pnlReading.ts";

/** The requests that tell the cloud library the few facts of a clip's trade. */

export function toCreateClipRequest(clip: ClipRecord, appVersion: string): CreateClipRequest {
  const { pnl, ...facts } = tradeFacts(clip);
  const request = {
    id: clip.id,
    origin: "capture",
    origin_version: appVersion,
    ...facts,
    captured_at: clip.closedAt || clip.openedAt,
    pnl,
    duration_ms: finiteOrNull(Math.max(0, Math.round(clip.durationSeconds * 1000))),
    ...pictureFacts(clip),
    tags: [],
    edit_spec_version: null,
  };
  return withoutLocalDetails(request, clip);
}

/**
 * Without the ticker, which may have been chosen on another computer. `ifUpdatedAt` is the version of the cloud record on
 * which the decision to update rests.
 */
export function toUpdateClipRequest(clip: ClipRecord, ifUpdatedAt?: string | null) {
  const { symbol: _, ...facts } = tradeFacts(clip);
  return { ...facts, ...(ifUpdatedAt ? { if_updated_at: ifUpdatedAt } : {}) };
}

/** Whether the cloud holds the clip's facts. */
export function cloudFactsMatch(record: Partial<CloudClipRecord>, clip: ListedClip): boolean {
  const local = tradeFacts(clip);
  return (
    local.direction === record.direction &&
    sameInstant(local.opened_at, record.opened_at ?? null) &&
    sameInstant(local.closed_at, record.closed_at ?? null) &&
    samePnl(local.pnl, record.pnl ?? {})
  );
}

/** Changes whenever an update is owed. It is stored: keep its form. */
export function cloudFingerprint(clip: ClipRecord): string {
  const { symbol, side, openedAt, closedAt, pnl, pnlUnit, durationSeconds } = clip;
  const { width, height, codec } = pictureFacts(clip);
  return JSON.stringify([
    symbol,
    side,
    openedAt,
    closedAt,
    pnl,
    pnlUnit,
    durationSeconds,
    width,
    height,
    codec,
  ]);
}

export const tradeFacts = (clip: ListedClip) => ({
  symbol: cloudTickerOf(clip) || null,
  direction: directionOf(clip),
  opened_at: clip.openedAt || null,
  closed_at: clip.closedAt || null,
  pnl: toPnl(clip),
});

/** Several trades have no single side, whatever each of them was. */
export const directionOf = (clip: ListedClip): Direction => onlyTradeOf(clip)?.side ?? "unknown";

function pictureFacts({ verified, recordedSize }: ClipRecord) {
  const size = verified ?? recordedSize;
  return { width: size?.width ?? null, height: size?.height ?? null, codec: verified?.codec ?? null };
}

const trimmedOrNull = (text: string | null | undefined) => text?.trim() || null;

export const sameInstant = (one: string | null, other: string | null) =>
  one === other || (parseTime(one) !== null && parseTime(one) === parseTime(other));

const samePnl = (local: PnlReading, cloud: Partial<PnlReading>) =>
  sameAmount(local.amount, cloud.amount ?? null) &&
  local.unit === cloud.unit &&
  local.currency === trimmedOrNull(cloud.currency?.toUpperCase()) &&
  local.proven === cloud.proven;

const sameAmount = (one: number | null, other: number | null) =>
  one === null || other === null
    ? one === other
    : Math.abs(one - other) <= 1e-9 * Math.max(1, Math.abs(one), Math.abs(other));
