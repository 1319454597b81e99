import { clamp } from "../clamp.ts";
import type { ClipRecord } from "../clip.ts";
import { buildMediaTimeline, type MediaGap } from "./mediaTimeline.ts";

/** The camera films on through a recording's holes. The joined recording leaves them out, so the seconds of the two differ. */

export const holesIn = ({ segments, holes = [] }: Pick<ClipRecord, "segments" | "holes">): MediaGap[] =>
  segments.length > 0 ? buildMediaTimeline(segments).gaps : holes;

/** Seconds since the recording began, holes included, at a second of the joined media. */
export const withHoles = (holes: readonly MediaGap[], mediaSeconds: number): number =>
  holes.reduce(
    (seconds, { mediaOffsetSeconds, missingSeconds }) =>
      mediaOffsetSeconds <= mediaSeconds ? seconds + missingSeconds : seconds,
    mediaSeconds,
  );

/** The reverse of `withHoles`. A moment inside a hole becomes the one at which the footage goes on. */
export const withoutHoles = (holes: readonly MediaGap[], seconds: number): number =>
  holes.reduce(
    (left, { mediaOffsetSeconds, missingSeconds }) =>
      left - clamp(left - mediaOffsetSeconds, 0, missingSeconds),
    seconds,
  );

/** Where the camera's file stands at a second of the clip's recording; below 0 before it ran. */
export const cameraSecondAt = (clip: ClipRecord, sourceSeconds: number): number =>
  withHoles(holesIn(clip), sourceSeconds) - (clip.webcamOffsetSeconds ?? 0);
