import type { SegmentRef } from "#model/clip.ts";
import { assertSafeAbsoluteMediaPath, assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";

/**
 * A recording is a series of media fragments. Each plays only behind the initialization segment that was written
 * when its recorder started.
 */

export interface RecordingGroup {
  initializationPath: string;
  /** In time order. */
  segments: SegmentRef[];
  /** Epoch seconds. */
  startedAt: number;
  endedAt: number;
  /** The sum of the fragments' lengths. */
  durationSeconds: number;
}

export function fragmentSeconds({ durationSeconds, startedAt, endedAt }: SegmentRef): number {
  return Number.isFinite(durationSeconds) && durationSeconds > 0
    ? durationSeconds
    : Math.max(0, endedAt - startedAt);
}

export function groupSegmentsByInitialization(segments: readonly SegmentRef[]): RecordingGroup[] {
  if (!Array.isArray(segments) || segments.length === 0)
    throw new TypeError("ClipRecord must contain at least one media segment");
  for (const [index, segment] of segments.entries()) {
    if (typeof segment !== "object" || segment === null)
      throw new TypeError(`Segment ${index} is not a segment record`);
    assertSafeAbsoluteMediaPath(segment.path, `Segment ${index} path`);
    assertSafeAbsoluteMp4Path(segment.initializationPath, `Segment ${index} initialization path`);
    if (!Number.isFinite(segment.startedAt) || !Number.isFinite(segment.endedAt))
      throw new TypeError(`Segment ${index} has a non-finite timestamp`);
  }
  const ordered = segments.toSorted((a, b) => a.startedAt - b.startedAt);
  return groupWhile(ordered, (group, next) => group.initializationPath === next.initializationPath);
}

/** The largest hole between two fragments that still counts as one recording. */
const CONTIGUITY_TOLERANCE_SECONDS = 0.25;

export const segmentGroupsAreContiguous = (groups: readonly RecordingGroup[]): boolean =>
  splitAtHoles(groups).length === groups.length;

/**
 * Splits the groups where fragments are missing. Their time stamps run on through such a hole, so the footage behind it
 * has to be joined as a part of its own.
 */
export const splitAtHoles = (groups: readonly RecordingGroup[]): RecordingGroup[] =>
  groups.flatMap(({ segments }) =>
    groupWhile(segments, (group, next) => {
      const previousEnd = group.segments.at(-1)!.endedAt;
      return next.startedAt <= previousEnd + CONTIGUITY_TOLERANCE_SECONDS;
    }),
  );

function groupWhile(
  segments: readonly SegmentRef[],
  belongs: (group: RecordingGroup, next: SegmentRef) => boolean,
): RecordingGroup[] {
  const groups: RecordingGroup[] = [];
  for (const segment of segments) {
    const group = groups.at(-1);
    if (group && belongs(group, segment)) {
      group.segments.push(segment);
      group.endedAt = Math.max(group.endedAt, segment.endedAt);
      group.durationSeconds += fragmentSeconds(segment);
    } else {
      const { initializationPath, startedAt, endedAt } = segment;
      const durationSeconds = fragmentSeconds(segment);
      groups.push({ initializationPath, segments: [segment], startedAt, endedAt, durationSeconds });
    }
  }
  return groups;
}
