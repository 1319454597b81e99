import { mkdtemp, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { secondsIn } from "#model/editing/lostFootage.ts";
import { hasPicture, measureMedia, measureVideo, type Video } from "../playing/media.ts";
import type { SourceRange } from "../playing/pieces.ts";
import {
  addressOf,
  BYTE_LIST_EXTENSION,
  buildConcatManifest,
  byteList,
  CONCAT_INPUT_ARGUMENTS,
  type ConcatEntry,
} from "../programs/concatList.ts";
import { assertSafeAbsoluteMp4Path } from "../programs/mediaPaths.ts";
import type { MediaProbe } from "../programs/mediaProbe.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import { examineFootage, type Footage, firstIntact } from "./intactFootage.ts";
import { type RecordedFile, writeRuns } from "./recordingFiles.ts";
import { groupSegmentsByInitialization, type RecordingGroup, splitAtHoles } from "./recordingGroups.ts";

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

/**
 * Joins the footage by copying. Where nothing was recorded, its parts follow one another at once. Where recorded footage
 * is lost, the picture before it stands still, so that the seconds behind it stay what they are.
 */
export async function joinRecording(
  runtime: RenderRuntime,
  { runs, seconds, failure }: Footage,
  workingDirectory: string,
  outputPath: string,
  options?: { forPlayers: boolean },
): Promise<void> {
  if (runs.length === 0) throw failure;
  const inPlace = await listInPlace(runtime, runs, workingDirectory, MOST_FRAGMENTS_IN_JOIN);
  const paths = inPlace?.paths ?? (await writeRuns(runs, workingDirectory));
  // A restarted recorder's time stamps run on from its first start, so the length of each part must be told.
  const entries = paths.map((path, index) => ({
    path,
    durationSeconds: (runs[index + 1]?.start ?? seconds) - runs[index]!.start,
  }));
  const lostFirst = runs[0]!.start;
  if (lostFirst > 0) {
    const still = join(workingDirectory, "first-frame.mp4");
    const firstFrame = ["-map", "0:v:0", "-c", "copy", "-frames:v", "1"];
    await runtime.tools.runFfmpeg(["-i", addressOf(paths[0]!), ...firstFrame, still], "concat");
    entries.unshift({ path: still, durationSeconds: lostFirst });
  }
  await joinByCopy(runtime, entries, outputPath, options);
  // A long recording is large: its parts are deleted as soon as they are joined.
  await Promise.all(paths.map((path) => rm(path, { force: true })));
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
  const openingInPlace = openInPlace(runtime, groups, workingDirectory);
  const footage = await examineFootage(runtime.tools, groups, workingDirectory).finally(() => openingInPlace);
  const inPlace = await openingInPlace;
  const { lost, seconds, sizes: sources } = footage;
  if (lost.length === 0 && inPlace) return { video: inPlace, seconds, lost, sources };
  if (lost.length > 0 && clip.rawPath) {
    // The clip's preview is a second copy of the footage. It may have been made before these files were damaged.
    const copy = await openJoined(runtime, clip.rawPath, clip.lostFootage).catch(() => undefined);
    const isWhole = copy && copy.seconds >= seconds - LONGEST_STANDING_SECONDS;
    if (isWhole && secondsIn(copy.lost) < secondsIn(lost)) return copy;
  }
  const path = join(workingDirectory, "joined.mp4");
  await joinRecording(runtime, footage, workingDirectory, path, { forPlayers: false });
  const video = await measureVideo(runtime.tools, path, "The joined recording");
  return { video: groups.length === 1 ? ofOneSize(video) : video, seconds, lost, sources: new Map() };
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

/** ffmpeg keeps all of them open, which some systems allow for 256 files. */
const MOST_FRAGMENTS_IN_JOIN = 240;
/** ffmpeg opens all of them again after every cut. */
const MOST_FRAGMENTS_IN_PLACE = 120;

/** Reads fragments without a break between them straight from their files. */
async function openInPlace(
  runtime: RenderRuntime,
  groups: readonly RecordingGroup[],
  workingDirectory: string,
): Promise<Video | undefined> {
  const [run, afterBreak] = splitAtHoles(groups);
  if (!run || afterBreak) return undefined;
  const runs = [{ initializationPath: run.initializationPath, media: run.segments }];
  const listed = await listInPlace(runtime, runs, workingDirectory, MOST_FRAGMENTS_IN_PLACE);
  return listed && ofOneSize(listed.first);
}

/**
 * Names the files of each run in a list that ffmpeg reads as one file, which saves writing them twice. Answers nothing
 * where this ffmpeg cannot do so.
 */
async function listInPlace(
  { tools }: RenderRuntime,
  runs: readonly RecordedFile[],
  workingDirectory: string,
  mostFragments: number,
): Promise<{ paths: string[]; first: Video } | undefined> {
  const isListable = ({ media }: RecordedFile) =>
    media.length <= mostFragments && media.every(({ from, to }) => from === undefined && to === undefined);
  if (!runs.every(isListable)) return undefined;
  const folder = await mkdtemp(join(workingDirectory, "lists-"));
  const paths = runs.map((_, index) => join(folder, `${index}${BYTE_LIST_EXTENSION}`));
  for (const [index, { initializationPath, media }] of runs.entries())
    await writeFile(paths[index]!, byteList([initializationPath, ...media.map(({ path }) => path)]));
  const first = await measureMedia(tools, paths[0]!).catch(() => undefined);
  return first && hasPicture(first) ? { paths, first } : undefined;
}

/** All footage behind one initialization segment has one picture size. */
const ofOneSize = (video: Video): Video => ({ ...video, picture: { ...video.picture, oneSize: true } });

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
    return probe(first ? (await writeRuns([first], folder))[0]! : rawPath!);
  });
}
