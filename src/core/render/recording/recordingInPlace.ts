import { type MediaFile, measureVideo, type Video } from "../playing/media.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import { whenAllEnded } from "../programs/runtime.ts";
import { examineFootage, type Footage, type IntactRun, openRun } from "./intactFootage.ts";
import { type RecordingGroup, splitAtHoles } from "./recordingGroups.ts";

/** Reads a recording where it lies, however long it is, and writes nothing but lists of its fragments. */

export interface OpenedFootage extends Footage {
  /** What of it is intact, if anything. Second 0 of the recording has the time stamp 0. */
  video?: Video;
}

export async function openFootage(
  tools: MediaTools,
  groups: readonly RecordingGroup[],
  workingDirectory: string,
): Promise<OpenedFootage> {
  // Mostly nothing is damaged, and then nobody waits for the measuring.
  const openingWhole = openRuns(tools, wholeRuns(groups), workingDirectory).catch(() => undefined);
  const footage = await examineFootage(tools, groups, workingDirectory).finally(() => openingWhole);
  const whole = footage.lost.length === 0 ? await openingWhole : undefined;
  return { ...footage, video: whole ?? (await openRuns(tools, footage.runs, workingDirectory)) };
}

type StartedRun = Pick<IntactRun, "initializationPath" | "media" | "start">;

/** The runs of a recording of which nothing is lost. */
function wholeRuns(groups: readonly RecordingGroup[]): StartedRun[] {
  let seconds = 0;
  return splitAtHoles(groups).map(({ initializationPath, segments, durationSeconds }) => {
    const start = seconds;
    seconds += durationSeconds;
    return { initializationPath, media: segments.map(({ path }) => ({ path })), start };
  });
}

/** ffmpeg keeps all files of a list open, which some systems allow for 256, and opens them again after every cut. */
const MOST_FRAGMENTS_IN_LIST = 120;
const LISTS_MEASURED_AT_ONCE = 4;

async function openRuns(
  tools: MediaTools,
  runs: readonly StartedRun[],
  workingDirectory: string,
): Promise<Video | undefined> {
  const lists = runs.flatMap((run) =>
    Array.from({ length: Math.ceil(run.media.length / MOST_FRAGMENTS_IN_LIST) }, (_, index) => {
      const first = index * MOST_FRAGMENTS_IN_LIST;
      return { run, media: run.media.slice(first, first + MOST_FRAGMENTS_IN_LIST) };
    }),
  );
  if (lists.length === 0) return undefined;
  const videos: Video[] = [];
  const untaken = lists.entries();
  const measure = async () => {
    for (const [index, { run, media }] of untaken) {
      const path = await openRun({ ...run, media }, workingDirectory);
      videos[index] = await measureVideo(tools, path, "The recording");
    }
  };
  await whenAllEnded(Array.from({ length: LISTS_MEASURED_AT_ONCE }, measure));
  let shift = 0;
  const parts = lists.map(({ run }, index) => {
    const video = videos[index]!;
    // The time stamps of a run begin anywhere, and go on through its lists.
    if (run !== lists[index - 1]?.run) shift = run.start - video.origin;
    return { video, shift };
  });
  return asOne(parts);
}

function asOne(parts: readonly { video: Video; shift: number }[]): Video {
  const files = parts.map(
    ({ video, shift }): MediaFile => ({ path: video.path, from: video.origin + shift, shift }),
  );
  const [first, last] = [parts[0]!.video, parts.at(-1)!.video];
  const pictures = parts.map(({ video }) => video.picture);
  const keyFrames = parts.flatMap(({ video: { picture }, shift }) =>
    picture.keyFrames.map(({ shown, decoded }) => ({ shown: shown + shift, decoded: decoded + shift })),
  );
  const frameRates = pictures.map(({ frameRate }) => frameRate).sort((a, b) => a - b);
  return {
    ...first,
    files,
    origin: 0,
    durationSeconds: files.at(-1)!.from + last.durationSeconds,
    picture: {
      ...first.picture,
      keyFrames,
      frameRate: frameRates[frameRates.length >> 1]!,
      openGroups: pictures.some(({ openGroups }) => openGroups),
    },
  };
}
