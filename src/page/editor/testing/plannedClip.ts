import type { ClipRecord } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { devClip } from "../../testing/clips.ts";

export const segment = (start: number, end: number, speed = 1): EditSegment => ({
  start,
  end,
  speed,
  kind: "context",
});

/** Forty seconds that were never edited, planned as 0 to 10 at 1x and 20 to 30 at 2x. */
export const plannedClip = (fields: Partial<ClipRecord> = {}): ClipRecord =>
  devClip(1, {
    durationSeconds: 40,
    autoEdit: {
      sourceDurationSeconds: 40,
      estimatedDurationSeconds: 15,
      segments: [segment(0, 10), segment(20, 30, 2)],
    },
    rawPath: "/clips/preview.mp4",
    webcamPath: undefined,
    userEdit: undefined,
    region: undefined,
    ...fields,
  });
