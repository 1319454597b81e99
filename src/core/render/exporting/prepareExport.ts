import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { type EditPlan, type EditSegment, validateEditSegments } from "#model/editing/editSegments.ts";
import { secondsIn, withoutLost } from "#model/editing/lostFootage.ts";
import { effectiveEdit, type SourceRange } from "#model/effectiveEdit.ts";
import { assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
import { groupSegmentsByInitialization } from "../recording/recordingGroups.ts";
import type { OpenedRecording } from "../recording/recordingJoin.ts";
import { RenderFailure } from "../renderFailure.ts";

export interface PreparedExport {
  plan: EditPlan;
  resolvedOutputPath: string;
}

/** Checks everything that can be checked before the footage is read. */
export function prepareExport(clip: ClipRecord, outputPath: string): PreparedExport {
  assertSafeAbsoluteMp4Path(outputPath, "Output path");
  const { segments = [], rawPath, webcamPath } = clip;
  const { plan } = effectiveEdit(clip);
  // A merged clip's recording is one file; it never had fragments.
  if (segments.length === 0 && !rawPath)
    throw new TypeError("ClipRecord must contain at least one media segment");
  if (!plan?.segments?.length) throw new TypeError("ClipRecord must contain a non-empty auto-edit plan");
  assertPositive(plan.sourceDurationSeconds, "Auto-edit source duration");
  assertPositive(plan.estimatedDurationSeconds, "Auto-edit estimated duration");
  validateEditSegments(
    plan.segments,
    plan.sourceDurationSeconds,
    clip.userEdit?.segments.length ? "user" : "automatic",
  );

  const resolvedOutputPath = resolve(outputPath);
  const fragments = segments.flatMap(({ path, initializationPath }) => [path, initializationPath]);
  const kept = [...fragments, rawPath, webcamPath].flatMap((path) => (path ? resolve(path) : []));
  if (kept.includes(resolvedOutputPath))
    throw new TypeError("Output path must not overwrite a source segment");
  return { plan, resolvedOutputPath };
}

function assertPositive(value: number, label: string): void {
  if (!(Number.isFinite(value) && value > 0)) throw new RangeError(`${label} must be greater than zero`);
}

/** How much of what an edit plays may be missing: seconds, or a share where that is more. */
const MISSING = { seconds: 3, share: 0.15 };

/** The plan without lost footage. Fails when too much of it is lost. */
export function segmentsWithFootage(
  { segments: recorded = [] }: ClipRecord,
  { segments }: EditPlan,
  lost: readonly SourceRange[],
): EditSegment[] {
  const shown = withoutLost(segments, lost);
  const [planned, retained] = [secondsIn(segments), secondsIn(shown)];
  const missing = planned - retained;
  const amounts = `The edit plan covers ${planned.toFixed(2)}s but only ${retained.toFixed(2)}s of footage was retained`;
  const refuse = (reason: string) => new RenderFailure("validate", `${amounts}${reason}`);
  if (missing > Math.max(MISSING.seconds, MISSING.share * planned)) {
    const groups = recorded.length > 0 ? groupSegmentsByInitialization(recorded).length : 1;
    throw refuse(
      ` (${missing.toFixed(2)}s missing across ${groups} recording group(s)). Refusing to export a clip cut from the wrong moments.`,
    );
  }
  if (shown.length === 0)
    throw refuse(", and no part of the plan falls inside it. There is nothing to export.");
  return shown;
}

/** Where footage ends too early, ffmpeg goes on with the last picture and calls that a success. */
export async function assertNotCutOff({ sources }: OpenedRecording): Promise<void> {
  for (const [path, size] of sources) {
    const file = await stat(path).catch(() => undefined);
    if (file && file.size < size)
      throw new RenderFailure("verify", `The recording was cut off while it was exported: ${path}`);
  }
}
