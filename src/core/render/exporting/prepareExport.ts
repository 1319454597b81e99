import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import { exists } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { type EditPlan, type EditSegment, validateEditSegments } from "#model/editing/editSegments.ts";
import { withoutLost } from "#model/editing/lostFootage.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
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
    plan === clip.userEdit ? "user" : "automatic",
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

/** What of the plan can be shown. Lost footage is left out like anything that was cut. */
export function segmentsWithFootage(
  { segments }: EditPlan,
  { seconds, lost }: OpenedRecording,
): EditSegment[] {
  const shown = withoutLost(segments, lost);
  if (shown.length > 0) return shown;
  throw new RenderFailure(
    "validate",
    `The recording is ${seconds.toFixed(2)}s, and no part of the plan falls inside what is left of it. There is nothing to export.`,
  );
}

/** Where footage ends too early, ffmpeg goes on with the last picture and calls that a success. */
export async function assertNotCutOff({ sources }: OpenedRecording): Promise<void> {
  for (const [path, size] of sources) {
    const file = await stat(path).catch(() => undefined);
    if (file && file.size < size)
      throw new RenderFailure("verify", `The recording was cut off while it was exported: ${path}`);
  }
}

/** A recording that went away explains a failure better than ffmpeg does. */
export async function explainFailure(recording: OpenedRecording, failure: unknown): Promise<never> {
  await assertNotCutOff(recording);
  for (const path of recording.sources.keys())
    if (!(await exists(path)))
      throw new RenderFailure("verify", `The recording was moved or deleted while it was exported: ${path}`);
  throw failure;
}
