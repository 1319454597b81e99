import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import { exists } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { type EditPlan, validateEditSegments } from "#model/editing/editSegments.ts";
import { assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
import { durationTolerance } from "../programs/mediaProbe.ts";
import { filesOf, groupSegmentsByInitialization, recordedSeconds } from "../recording/recordingGroups.ts";
import { clampPlanToMedia, type Footage } from "../recording/recordingJoin.ts";
import { RenderFailure } from "../renderFailure.ts";

export interface PreparedExport {
  plan: EditPlan;
  footage: Footage;
  resolvedOutputPath: string;
  /** By path, in bytes. */
  sourceSizes: ReadonlyMap<string, number>;
}

/** Checks everything that can be checked before a program runs. */
export async function prepareExport(clip: ClipRecord, outputPath: string): Promise<PreparedExport> {
  assertSafeAbsoluteMp4Path(outputPath, "Output path");
  const edited = Boolean(clip.userEdit?.segments?.length);
  const wholePlan = edited ? clip.userEdit : clip.autoEdit;
  // A merged clip's recording is one file; it never had fragments.
  const joinedPath = clip.segments?.length ? undefined : clip.rawPath;
  if (!clip.segments?.length && !joinedPath)
    throw new TypeError("ClipRecord must contain at least one media segment");
  if (!wholePlan?.segments?.length) throw new TypeError("ClipRecord must contain a non-empty auto-edit plan");
  assertPositive(wholePlan.sourceDurationSeconds, "Auto-edit source duration");
  assertPositive(wholePlan.estimatedDurationSeconds, "Auto-edit estimated duration");
  validateEditSegments(wholePlan.segments, wholePlan.sourceDurationSeconds, edited ? "user" : "automatic");

  const groups = joinedPath ? [] : groupSegmentsByInitialization(clip.segments);
  const resolvedOutputPath = resolve(outputPath);
  const fragments = groups.flatMap(filesOf);
  const sources = new Set([...fragments, ...(joinedPath ? [joinedPath] : [])].map((path) => resolve(path)));
  const kept = [clip.rawPath, clip.webcamPath].flatMap((path) => (path ? [resolve(path)] : []));
  if (sources.has(resolvedOutputPath) || kept.includes(resolvedOutputPath))
    throw new TypeError("Output path must not overwrite a source segment");
  const sourceSizes = new Map(
    await Promise.all([...sources].map(async (path) => [path, await sizeOfSource(path)] as const)),
  );

  const checked = { resolvedOutputPath, sourceSizes };
  if (joinedPath) return { plan: wholePlan, footage: { type: "file", path: joinedPath }, ...checked };
  const plan = planForFootage(wholePlan, recordedSeconds(groups), groups.length);
  return { plan, footage: { type: "fragments", groups }, ...checked };
}

/** Where footage ends too early, ffmpeg goes on with the last picture and calls that a success. */
export async function assertNotCutOff({ sourceSizes }: PreparedExport): Promise<void> {
  for (const [path, size] of sourceSizes) {
    const file = await stat(path).catch(() => undefined);
    if (file && file.size < size)
      throw new RenderFailure("verify", `The recording was cut off while it was exported: ${path}`);
  }
}

/** A recording that went away explains a failure better than ffmpeg does. */
export async function explainFailure(prepared: PreparedExport, failure: unknown): Promise<never> {
  await assertNotCutOff(prepared);
  for (const path of prepared.sourceSizes.keys())
    if (!(await exists(path)))
      throw new RenderFailure("verify", `The recording was moved or deleted while it was exported: ${path}`);
  throw failure;
}

function assertPositive(value: number, label: string): void {
  if (!(Number.isFinite(value) && value > 0)) throw new RangeError(`${label} must be greater than zero`);
}

async function sizeOfSource(path: string): Promise<number> {
  const file = await stat(path).catch(() => undefined);
  if (!file) throw new RenderFailure("validate", `Segment file does not exist: ${path}`);
  if (!file.isFile()) throw new RenderFailure("validate", `Segment path is not a file: ${path}`);
  if (file.size === 0) throw new RenderFailure("validate", `Segment file is empty: ${path}`);
  return file.size;
}

const CLAMP_SECONDS = 3;
const CLAMP_RATIO = 0.15;

/** A little footage missing at the end shortens the plan; more would cut the clip from the wrong moments. */
function planForFootage(plan: EditPlan, declared: number, groupCount: number): EditPlan {
  const planned = plan.sourceDurationSeconds;
  const shortfall = planned - declared;
  if (shortfall <= durationTolerance(planned)) return plan;
  const covers = `The edit plan covers ${planned.toFixed(2)}s but only ${declared.toFixed(2)}s of footage was retained`;
  if (groupCount > 1 || shortfall > Math.max(CLAMP_SECONDS, planned * CLAMP_RATIO))
    throw new RenderFailure(
      "validate",
      `${covers} (${shortfall.toFixed(2)}s missing across ${groupCount} recording group(s)). Refusing to export a clip cut from the wrong moments.`,
    );
  const clamped = clampPlanToMedia(plan, declared);
  if (clamped.segments.length === 0)
    throw new RenderFailure(
      "validate",
      `${covers}, and no part of the plan falls inside it. There is nothing to export.`,
    );
  return clamped;
}
