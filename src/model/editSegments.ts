import { z } from "zod";

/** Why a stretch of the recording is in the edit. Stored records are read through this one list. */
export const CLIP_EDIT_SEGMENT_KINDS = [
  "setup",
  "entry",
  "add",
  "partial",
  "exit",
  "reversal",
  "context",
  "gap",
  "near-target",
  "near-stop",
  "quiet",
] as const;
export type ClipEditSegmentKind = (typeof CLIP_EDIT_SEGMENT_KINDS)[number];

export const editSegmentSchema = z.object({
  /** Source seconds. */
  start: z.number(),
  end: z.number(),
  speed: z.number(),
  kind: z.enum(CLIP_EDIT_SEGMENT_KINDS),
});
export type EditSegment = z.infer<typeof editSegmentSchema>;

export interface EditPlan {
  sourceDurationSeconds: number;
  estimatedDurationSeconds: number;
  segments: EditSegment[];
}
