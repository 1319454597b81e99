import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import type { EditPlan } from "#model/editing/editSegments.ts";
import { planOutputSeconds } from "#model/editing/outputTime.ts";
import { hasPicture, measureMedia, measureVideo, type Video } from "../playing/media.ts";
import {
  BYTE_LIST_EXTENSION,
  buildConcatManifest,
  byteList,
  CONCAT_INPUT_ARGUMENTS,
  type ConcatEntry,
} from "../programs/concatList.ts";
import { assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
import { durationTolerance, type MediaProbe } from "../programs/mediaProbe.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import {
  filesOf,
  groupSegmentsByInitialization,
  materializeSegmentGroups,
  type RecordingGroup,
  splitAtHoles,
} from "./recordingGroups.ts";

/** Turns recorded fragments into one file whose seconds are the clip's source seconds. */

/** Joins the pictures of whole files without encoding them again. */
export async function joinByCopy(
  runtime: RenderRuntime,
  entries: readonly Required<ConcatEntry>[],
  outputPath: string,
  { forPlayers = true, onProgress }: { forPlayers?: boolean; onProgress?: ProgressListener } = {},
): Promise<void> {
  assertSafeAbsoluteMp4Path(outputPath, "Intermediate path");
  await inWorkingFolder(runtime, "render", async (folder) => {
    const manifestPath = join(folder, "segments.ffconcat");
    await writeFile(manifestPath, buildConcatManifest(entries));
    // Moving the index to the front, where a player wants it, writes the whole file once more.
    const copy = ["-map", "0:v:0", "-c:v", "copy", ...(forPlayers ? ["-movflags", "+faststart"] : [])];
    const seconds = entries.reduce((sum, { durationSeconds }) => sum + durationSeconds, 0);
    const args = [...CONCAT_INPUT_ARGUMENTS, "-i", manifestPath, ...copy, outputPath];
    await runtime.tools.runFfmpeg(args, "concat", seconds, onProgress);
  });
}

/** Joins the fragments by copying; missing stretches close up. */
export async function joinRecording(
  runtime: RenderRuntime,
  groups: readonly RecordingGroup[],
  workingDirectory: string,
  outputPath: string,
  options?: { forPlayers: boolean },
): Promise<void> {
  const parts = splitAtHoles(groups);
  const paths = await materializeSegmentGroups(parts, workingDirectory);
  // A restarted recorder's time stamps run on from its first start, so the length of each part must be told.
  const entries = paths.map((path, index) => ({ path, durationSeconds: parts[index]!.durationSeconds }));
  await joinByCopy(runtime, entries, outputPath, options);
  // A long recording need not lie on the disk twice while the work goes on.
  await Promise.all(paths.map((path) => rm(path, { force: true })));
}

/** A clip's footage: recorded fragments, or a recording that is one file already, such as a merged clip's. */
export type Footage = { type: "fragments"; groups: RecordingGroup[] } | { type: "file"; path: string };

/** The whole recording as one measured file. A joined file of the clip's own is only ever read. */
export async function openRecording(
  runtime: RenderRuntime,
  footage: Footage,
  requiredSeconds: number,
  workingDirectory: string,
): Promise<Video> {
  const measure = (path: string) => measureVideo(runtime.tools, path, "The joined recording");
  const joinAndMeasure = async (groups: readonly RecordingGroup[]) => {
    const path = join(workingDirectory, "joined.mp4");
    await joinRecording(runtime, groups, workingDirectory, path, { forPlayers: false });
    const video = await measure(path);
    return groups.length === 1 ? ofOneSize(video) : video;
  };
  const video =
    footage.type === "file"
      ? await measure(footage.path)
      : ((await openInPlace(runtime, footage.groups, workingDirectory)) ??
        (await joinAndMeasure(footage.groups)));
  assertCovers(video.durationSeconds, requiredSeconds);
  return video;
}

/** They are all open at once, and opened again behind every cut. */
const MOST_FRAGMENTS_IN_PLACE = 120;

/** Fragments that run on without a break need no joining, which writes all of them twice. Not every ffmpeg can read them so. */
async function openInPlace(
  { tools }: RenderRuntime,
  groups: readonly RecordingGroup[],
  workingDirectory: string,
): Promise<Video | undefined> {
  const [run, afterBreak] = splitAtHoles(groups);
  if (!run || afterBreak || run.segments.length > MOST_FRAGMENTS_IN_PLACE) return undefined;
  const path = join(workingDirectory, `recording${BYTE_LIST_EXTENSION}`);
  await writeFile(path, byteList(filesOf(run)));
  const media = await measureMedia(tools, path).catch(() => undefined);
  return media && hasPicture(media) ? ofOneSize(media) : undefined;
}

/** All that was recorded behind one initialization is. */
const ofOneSize = (video: Video): Video => ({ ...video, picture: { ...video.picture, oneSize: true } });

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

/** The part of a plan for which footage was kept; it may be empty. */
export function clampPlanToMedia(plan: EditPlan, mediaSeconds: number): EditPlan {
  const segments = plan.segments
    .filter((segment) => segment.start < mediaSeconds)
    .map((segment) => ({ ...segment, end: Math.min(segment.end, mediaSeconds) }))
    .filter((segment) => segment.end - segment.start > SHORTEST_SEGMENT_SECONDS);
  return {
    sourceDurationSeconds: Math.min(plan.sourceDurationSeconds, mediaSeconds),
    estimatedDurationSeconds: planOutputSeconds(segments),
    segments,
  };
}
