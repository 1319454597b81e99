import { rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import type { EditPlan } from "#model/editSegments.ts";
import { filterNumber } from "../programs/filterText.ts";
import {
  assertSafeAbsoluteMediaPath,
  assertSafeAbsoluteMp4Path,
  assertSafeAbsolutePath,
} from "../programs/mediaPaths.ts";
import { durationTolerance, type MediaProbe } from "../programs/mediaProbe.ts";
import { inWorkingFolder, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import {
  groupSegmentsByInitialization,
  materializeSegmentGroups,
  type RecordingGroup,
  splitAtHoles,
} from "./recordingGroups.ts";

/** Turns recorded fragments into one file whose seconds are the clip's source seconds. */

export interface ConcatEntry {
  path: string;
  /** How long the file lasts on the joined clock. Without it the file's own time stamps decide. */
  durationSeconds?: number;
}

export function buildConcatManifest(entries: readonly ConcatEntry[]): string {
  if (!Array.isArray(entries) || entries.length === 0)
    throw new TypeError("At least one media segment path is required");
  const seen = new Set<string>();
  const lines = entries.map(({ path, durationSeconds }) => {
    assertSafeAbsoluteMediaPath(path, "Segment path");
    const resolved = resolve(path);
    if (seen.has(resolved)) throw new TypeError(`Duplicate segment path: ${path}`);
    seen.add(resolved);
    const duration = durationSeconds ? `\nduration ${filterNumber(durationSeconds)}` : "";
    return `file '${resolved.replaceAll("'", "'\\''")}'${duration}`;
  });
  return `ffconcat version 1.0\n${lines.join("\n")}\n`;
}

/** The input options of a join list. */
export const CONCAT_INPUT_ARGUMENTS = ["-f", "concat", "-safe", "0"] as const;

export function buildConcatArguments(manifestPath: string, outputPath: string): string[] {
  assertSafeAbsolutePath(manifestPath, "Manifest path");
  assertSafeAbsoluteMp4Path(outputPath, "Intermediate path");
  const copy = ["-map", "0:v:0", "-an", "-c:v", "copy", "-movflags", "+faststart"];
  return [...CONCAT_INPUT_ARGUMENTS, "-i", manifestPath, ...copy, outputPath];
}

/** Joins the fragments by copying; missing stretches close up, and nothing is encoded again. */
export async function joinRecording(
  { tools }: RenderRuntime,
  groups: readonly RecordingGroup[],
  workingDirectory: string,
  outputPath: string,
): Promise<void> {
  const parts = splitAtHoles(groups);
  const paths = await materializeSegmentGroups(parts, workingDirectory);
  const manifestPath = join(workingDirectory, "segments.ffconcat");
  // A restarted recorder's time stamps run on from its first start, so the length of each part must be told.
  const entries = paths.map((path, index) => ({ path, durationSeconds: parts[index]!.durationSeconds }));
  await writeFile(manifestPath, buildConcatManifest(entries));
  await tools.runFfmpeg(buildConcatArguments(manifestPath, outputPath), "concat");
  // A long recording need not lie on the disk twice while the work goes on.
  await Promise.all(paths.map((path) => rm(path, { force: true })));
}

export interface JoinedRecording {
  path: string;
  probe: MediaProbe;
  workingDirectory: string;
}

/** A clip's footage: recorded fragments, or a recording that is one file already, such as a merged clip's. */
export type Footage = { type: "fragments"; groups: RecordingGroup[] } | { type: "file"; path: string };

/** Hands the whole recording as one file to the work. A joined file of the clip's own is only ever read. */
export const withJoinedRecording = <T>(
  runtime: RenderRuntime,
  footage: Footage,
  requiredSeconds: number,
  work: (recording: JoinedRecording) => Promise<T>,
): Promise<T> =>
  inWorkingFolder(runtime, "render", async (workingDirectory) => {
    const path = footage.type === "file" ? footage.path : join(workingDirectory, "joined.mp4");
    if (footage.type === "fragments") await joinRecording(runtime, footage.groups, workingDirectory, path);
    const probe = await runtime.tools.probe(path, "The joined recording");
    assertCovers(probe.durationSeconds, requiredSeconds);
    return work({ path, probe, workingDirectory });
  });

function assertCovers(joined: number, required: number): void {
  if (joined + durationTolerance(required) >= required) return;
  throw new RenderFailure(
    "probe-concat",
    `The joined recording is ${joined.toFixed(2)}s but the edit plan needs ${required.toFixed(2)}s. ${(required - joined).toFixed(2)}s of footage is missing, so every cut after the hole would show the wrong moment.`,
  );
}

/** Measures the captured picture on the clip's first fragment alone. */
export async function probeClipSource(runtime: RenderRuntime, clip: ClipRecord): Promise<MediaProbe> {
  if (!clip.segments?.length)
    throw new RenderFailure("validate", "This clip has no recorded media to measure.");
  const [first] = groupSegmentsByInitialization(clip.segments);
  return inWorkingFolder(runtime, "probe", async (folder) => {
    const [path] = await materializeSegmentGroups(
      [{ ...first!, segments: first!.segments.slice(0, 1) }],
      folder,
    );
    return runtime.tools.probe(path!, "The recorded source");
  });
}

const SHORTEST_SEGMENT_SECONDS = 0.01;
const SLOWEST_SPEED = 0.01;

/** The part of a plan for which footage was kept; it may be empty. */
export function clampPlanToMedia(plan: EditPlan, mediaSeconds: number): EditPlan {
  const segments = plan.segments
    .filter((segment) => segment.start < mediaSeconds)
    .map((segment) => ({ ...segment, end: Math.min(segment.end, mediaSeconds) }))
    .filter((segment) => segment.end - segment.start > SHORTEST_SEGMENT_SECONDS);
  return {
    sourceDurationSeconds: Math.min(plan.sourceDurationSeconds, mediaSeconds),
    estimatedDurationSeconds: segments.reduce(
      (sum, { start, end, speed }) => sum + (end - start) / Math.max(SLOWEST_SPEED, speed),
      0,
    ),
    segments,
  };
}
