import type { ClipRecord } from "../clip.ts";

/** A clip's recorded fragments laid end to end in media time, with the holes between them. */

export interface MediaFragment {
  /** Epoch seconds. */
  startedAt: number;
  endedAt: number;
  durationSeconds?: number;
}

interface MediaTimelineEntry {
  startedAt: number;
  endedAt: number;
  durationSeconds: number;
  /** Where the fragment begins in the joined media. */
  mediaOffsetSeconds: number;
}

export interface MediaGap {
  startedAt: number;
  endedAt: number;
  missingSeconds: number;
  /** Where the footage after the hole begins in the joined media. */
  mediaOffsetSeconds: number;
}

export interface MediaTimeline {
  entries: MediaTimelineEntry[];
  totalMediaSeconds: number;
  firstStartedAt: number;
  lastEndedAt: number;
  wallClockSeconds: number;
  gaps: MediaGap[];
  hasGaps: boolean;
  missingSeconds: number;
}

/** The largest hole between two fragments that still counts as one recording. */
const DEFAULT_GAP_TOLERANCE_SECONDS = 0.08;

export function buildMediaTimeline(
  fragments: readonly MediaFragment[],
  gapToleranceSeconds = DEFAULT_GAP_TOLERANCE_SECONDS,
): MediaTimeline {
  if (!Array.isArray(fragments)) throw new TypeError("Media segments must be an array");
  const ordered = fragments.map(measureFragment).sort((a, b) => a.startedAt - b.startedAt);

  const entries: MediaTimelineEntry[] = [];
  const gaps: MediaGap[] = [];
  let mediaOffsetSeconds = 0;
  let lastEndedAt = ordered[0]?.endedAt ?? 0;
  for (const [index, fragment] of ordered.entries()) {
    const missingSeconds = fragment.startedAt - lastEndedAt;
    if (index > 0 && missingSeconds > gapToleranceSeconds)
      gaps.push({
        startedAt: lastEndedAt,
        endedAt: fragment.startedAt,
        missingSeconds,
        mediaOffsetSeconds,
      });
    entries.push({ ...fragment, mediaOffsetSeconds });
    mediaOffsetSeconds += fragment.durationSeconds;
    lastEndedAt = Math.max(lastEndedAt, fragment.endedAt);
  }

  const firstStartedAt = ordered[0]?.startedAt ?? 0;
  return {
    entries,
    totalMediaSeconds: mediaOffsetSeconds,
    firstStartedAt,
    lastEndedAt,
    wallClockSeconds: Math.max(0, lastEndedAt - firstStartedAt),
    gaps,
    hasGaps: gaps.length > 0,
    missingSeconds: gaps.reduce((sum, gap) => sum + gap.missingSeconds, 0),
  };
}

/**
 * Where a moment, in epoch seconds, lies in the joined media. One that was not recorded lies where the footage goes
 * on after it, or at the end.
 */
export function mediaSecondsAt({ entries, totalMediaSeconds }: MediaTimeline, moment: number): number {
  const entry = entries.find(({ endedAt }) => moment < endedAt);
  if (!entry) return totalMediaSeconds;
  const { startedAt, endedAt, durationSeconds, mediaOffsetSeconds } = entry;
  if (moment <= startedAt) return mediaOffsetSeconds;
  return mediaOffsetSeconds + ((moment - startedAt) * durationSeconds) / (endedAt - startedAt);
}

/** When a second of the joined media was recorded, in epoch seconds. */
export function momentAt({ entries, firstStartedAt }: MediaTimeline, mediaSeconds: number): number {
  const entry = entries.findLast(({ mediaOffsetSeconds }) => mediaOffsetSeconds <= mediaSeconds);
  if (!entry) return firstStartedAt;
  const { startedAt, endedAt, durationSeconds, mediaOffsetSeconds } = entry;
  return (
    startedAt + Math.min(1, (mediaSeconds - mediaOffsetSeconds) / durationSeconds) * (endedAt - startedAt)
  );
}

/** When a recording without fragments began, in epoch seconds, as the trade's entry in it tells. */
export const recordingBeganAt = ({ openedAt, markers }: Pick<ClipRecord, "openedAt" | "markers">): number =>
  (Date.parse(openedAt) || 0) / 1000 - (markers.find(({ type }) => type === "entry")?.offsetSeconds ?? 0);

/** When such a recording was made, between its holes. */
export function recordedStretches(
  clip: Pick<ClipRecord, "openedAt" | "markers" | "holes">,
  totalSeconds: number,
): Required<MediaFragment>[] {
  const holes = (clip.holes ?? []).filter(({ mediaOffsetSeconds }) => mediaOffsetSeconds < totalSeconds);
  const [first] = holes;
  const beganAt = first ? first.startedAt - first.mediaOffsetSeconds : recordingBeganAt(clip);
  return [{ endedAt: beganAt, mediaOffsetSeconds: 0 }, ...holes].map((before, index) => {
    const until = holes[index]?.mediaOffsetSeconds ?? totalSeconds;
    const durationSeconds = until - before.mediaOffsetSeconds;
    return { startedAt: before.endedAt, endedAt: before.endedAt + durationSeconds, durationSeconds };
  });
}

function measureFragment({ startedAt, endedAt, durationSeconds }: MediaFragment, index: number) {
  if (!Number.isFinite(startedAt) || !Number.isFinite(endedAt))
    throw new RangeError(`Media segment ${index} has a non-finite start or end`);
  const declared = Number.isFinite(durationSeconds) && durationSeconds! > 0;
  const duration = declared ? durationSeconds! : endedAt - startedAt;
  if (!(Number.isFinite(duration) && duration > 0))
    throw new RangeError(`Media segment ${index} has a non-positive duration`);
  return { startedAt, endedAt, durationSeconds: duration };
}
