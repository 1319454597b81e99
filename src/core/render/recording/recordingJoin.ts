import { stat, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { secondsIn } from "#model/editing/lostFootage.ts";
import { measureVideo, type Video } from "../playing/media.ts";
import type { SourceRange } from "../playing/pieces.ts";
import {
  addressOf,
  buildConcatManifest,
  CONCAT_INPUT_ARGUMENTS,
  type ConcatEntry,
} from "../programs/concatList.ts";
import { assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
import type { MediaProbe } from "../programs/mediaProbe.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import { firstIntact, openRun } from "./intactFootage.ts";
import { groupSegmentsByInitialization } from "./recordingGroups.ts";
import { openFootage } from "./recordingInPlace.ts";

/** Turns recorded fragments into one file whose seconds are the clip's source seconds. */

/**
 * Joins the pictures of recordings without encoding them again. Where recorded footage is lost, the picture before it
 * stands still, so that the seconds behind it stay what they are.
 */
export async function joinByCopy(
  runtime: RenderRuntime,
  recordings: readonly Video[],
  outputPath: string,
  onProgress?: ProgressListener,
): Promise<void> {
  assertSafeAbsoluteMp4Path(outputPath, "Intermediate path");
  await inWorkingFolder(runtime, "render", async (folder) => {
    const entries: Required<ConcatEntry>[] = [];
    for (const recording of recordings) entries.push(...(await entriesOf(runtime, recording, folder)));
    const manifestPath = join(folder, "segments.ffconcat");
    await writeFile(manifestPath, buildConcatManifest(entries));
    // Moving the index to the front, where a player wants it, writes the whole file once more.
    const copy = ["-map", "0:v:0", "-c:v", "copy", "-movflags", "+faststart"];
    const seconds = recordings.reduce((sum, { durationSeconds }) => sum + durationSeconds, 0);
    const args = [...CONCAT_INPUT_ARGUMENTS, "-i", manifestPath, ...copy, outputPath];
    await runtime.tools.runFfmpeg(args, "concat", seconds, onProgress);
  });
}

async function entriesOf(
  { tools }: RenderRuntime,
  { path, files, durationSeconds }: Video,
  folder: string,
): Promise<Required<ConcatEntry>[]> {
  if (!files) return [{ path, durationSeconds }];
  // A restarted recorder's time stamps run on from its first start, so the length of each part must be told.
  const entries = files.map((file, index) => ({
    path: file.path,
    durationSeconds: (files[index + 1]?.from ?? durationSeconds) - file.from,
  }));
  const lostFirst = files[0]!.from;
  if (lostFirst <= 0) return entries;
  const still = join(folder, `first-frame-${basename(path)}.mp4`);
  const firstFrame = ["-map", "0:v:0", "-c", "copy", "-frames:v", "1"];
  await tools.runFfmpeg(["-i", addressOf(path), ...firstFrame, still], "concat");
  return [{ path: still, durationSeconds: lostFirst }, ...entries];
}

/** The whole recording as one measured file. */
export interface OpenedRecording {
  video: Video;
  seconds: number;
  /** Stretches of it that must not be shown. */
  lost: readonly SourceRange[];
  /** The files of the clip that it is read from, with their bytes. */
  sources: ReadonlyMap<string, number>;
}

/** Where a plan ends this little after its recording, the last picture stands still. Anything more counts as lost. */
const LONGEST_STANDING_SECONDS = 0.5;

export async function openRecording(
  runtime: RenderRuntime,
  clip: ClipRecord,
  plannedSeconds: number,
  workingDirectory: string,
): Promise<OpenedRecording> {
  const opened = await (clip.segments?.length
    ? openFragments(runtime, clip, workingDirectory)
    : openJoined(runtime, clip.rawPath!, clip.lostFootage));
  const { seconds, lost } = opened;
  if (plannedSeconds - seconds <= LONGEST_STANDING_SECONDS) return opened;
  return { ...opened, lost: [...lost, { start: seconds, end: plannedSeconds }] };
}

async function openFragments(
  runtime: RenderRuntime,
  clip: ClipRecord,
  workingDirectory: string,
): Promise<OpenedRecording> {
  const groups = groupSegmentsByInitialization(clip.segments);
  const footage = await openFootage(runtime.tools, groups, workingDirectory);
  const { video, lost, seconds, sizes: sources, failure } = footage;
  if (lost.length > 0 && clip.rawPath) {
    // The clip's preview is a second copy of the footage. It may have been made before these files were damaged.
    const copy = await openJoined(runtime, clip.rawPath, clip.lostFootage).catch(() => undefined);
    const isWhole = copy && copy.seconds >= seconds - LONGEST_STANDING_SECONDS;
    if (isWhole && secondsIn(copy.lost) < secondsIn(lost)) return copy;
  }
  if (!video) throw failure;
  // All footage behind one initialization segment has one picture size.
  const picture = { ...video.picture, oneSize: groups.length === 1 };
  return { video: { ...video, picture }, seconds, lost, sources };
}

/** A recording that is one file already, such as a merged clip's. It is only ever read. */
async function openJoined(
  runtime: RenderRuntime,
  path: string,
  lost: readonly SourceRange[] = [],
): Promise<OpenedRecording> {
  const video = await measureVideo(runtime.tools, path, "The joined recording");
  const { size } = await stat(path);
  return { video, seconds: video.durationSeconds, lost, sources: new Map([[path, size]]) };
}

/** Measures the captured picture on the clip's first intact fragment alone, or on what the clip is played from. */
export async function probeClipSource(runtime: RenderRuntime, clip: ClipRecord): Promise<MediaProbe> {
  const { segments = [], rawPath } = clip;
  const probe = (path: string) => runtime.tools.probe(path, "The recorded source");
  if (segments.length === 0) {
    if (rawPath) return probe(rawPath);
    throw new RenderFailure("validate", "This clip has no recorded media to measure.");
  }
  const ordered = groupSegmentsByInitialization(segments).flatMap((group) => group.segments);
  return inWorkingFolder(runtime, "probe", async (folder) => {
    const first = await firstIntact(runtime.tools, ordered, folder).catch((error) => {
      if (!rawPath) throw error;
    });
    return probe(first ? await openRun(first, folder) : rawPath!);
  });
}
