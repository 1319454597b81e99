import { z } from "zod";

/** The stretches of a recording that play, each at its own speed. What lies between two segments is cut out. */

/** Why a stretch of the recording is in the edit. Stored records are read through this one list. */
const CLIP_EDIT_SEGMENT_KINDS = [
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

/** "user" plans may play at any speed above zero, "automatic" ones from 1x to 12x. */
export type EditMode = "automatic" | "user";

const MIN_AUTOMATIC_SPEED = 1;
export const MAX_AUTOMATIC_SPEED = 12;
const EPSILON = 1e-9;

export const isFiniteSeconds = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value);

/** Fails with the sentence that names the first fault of the plan. */
export function validateEditSegments(
  segments: readonly Pick<EditSegment, "start" | "end" | "speed">[] | undefined,
  sourceDurationSeconds?: number,
  mode: EditMode = "automatic",
): void {
  const user = mode === "user";
  const noun = user ? "Edit" : "Auto-edit";
  if (!segments?.length) throw new RangeError(`At least one ${noun.toLowerCase()} segment is required`);
  const sourceEnd = sourceDurationSeconds ?? Number.POSITIVE_INFINITY;
  if (sourceDurationSeconds !== undefined && !(isFiniteSeconds(sourceEnd) && sourceEnd > 0))
    throw new RangeError("Source duration must be greater than zero");

  let previousEnd = 0;
  for (const [index, { start, end, speed }] of segments.entries()) {
    const segment = `${noun} segment ${index}`;
    if (![start, end, speed].every(isFiniteSeconds))
      throw new RangeError(`${segment} contains a non-finite value`);
    if (start < 0 || end <= start) throw new RangeError(`${segment} has invalid bounds`);
    if (user && speed <= 0) throw new RangeError(`${segment} speed must be greater than zero`);
    if (!user && (speed < MIN_AUTOMATIC_SPEED || speed > MAX_AUTOMATIC_SPEED))
      throw new RangeError(`${segment} speed must be between 1x and 12x`);
    if (index > 0 && start < previousEnd - EPSILON)
      throw new RangeError(`${noun} segments must be ordered and non-overlapping`);
    if (end > sourceEnd + EPSILON) throw new RangeError(`${segment} exceeds the source duration`);
    previousEnd = end;
  }
}
