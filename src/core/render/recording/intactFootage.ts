import { open } from "node:fs/promises";
import { describeError } from "#core/common/index.ts";
import type { SegmentRef } from "#model/clip.ts";
import { measureVideo } from "../playing/media.ts";
import type { SourceRange } from "../playing/pieces.ts";
import { addressOf, type FilePart, openAsOne } from "../programs/concatList.ts";
import { MESSAGE_TAIL } from "../programs/mediaProcess.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import { RenderFailure } from "../renderFailure.ts";
import { type RecordedTrack, readTrack, wholeFragments } from "./mp4Fragments.ts";
import { fragmentSeconds, type RecordingGroup, splitAtHoles } from "./recordingGroups.ts";

/**
 * Says which stretches of a recording are intact: whoever reads recorded files asks here. What is damaged or gone keeps
 * its seconds, so that every edit, marker and caption behind it stays in place.
 */

/** Footage that plays without a break. */
export interface IntactRun extends SourceRange {
  initializationPath: string;
  media: FilePart[];
}

export interface Footage {
  runs: IntactRun[];
  lost: SourceRange[];
  /** The recording's length, with the lost stretches. */
  seconds: number;
  /** Path → size in bytes of each file that was read. */
  sizes: Map<string, number>;
  /** Why nothing can be played, where that is so. */
  failure: RenderFailure;
}

/** Without a working folder, what only playing it could show to be intact counts as lost. */
export async function examineFootage(
  tools: MediaTools,
  groups: readonly RecordingGroup[],
  workingDirectory?: string,
): Promise<Footage> {
  const reader = new FootageReader(tools, workingDirectory);
  const runs: IntactRun[] = [];
  let seconds = 0;
  for (const { initializationPath, segments } of splitAtHoles(groups)) {
    let run: IntactRun | undefined;
    for (const segment of segments) {
      for (const { start, end, ...part } of await reader.intactParts(segment)) {
        if (run && Math.abs(seconds + start - run.end) < SAME_MOMENT_SECONDS) {
          run.media.push(part);
          run.end = seconds + end;
        } else {
          run = { initializationPath, media: [part], start: seconds + start, end: seconds + end };
          runs.push(run);
        }
      }
      seconds += fragmentSeconds(segment);
    }
  }
  return { runs, lost: between(runs, seconds), seconds, sizes: reader.sizes, failure: reader.failure };
}

/** The first of the segments of which something can be played, as a run of its own. */
export async function firstIntact(
  tools: MediaTools,
  segments: readonly SegmentRef[],
  workingDirectory: string,
): Promise<IntactRun> {
  const reader = new FootageReader(tools, workingDirectory);
  for (const segment of segments) {
    const [first] = await reader.intactParts(segment);
    if (first) return { ...first, initializationPath: segment.initializationPath, media: [first] };
  }
  throw reader.failure;
}

/** The path of the run as one file, which lasts as long as the working folder. */
export const openRun = (
  { initializationPath, media }: Pick<IntactRun, "initializationPath" | "media">,
  workingDirectory: string,
): Promise<string> => openAsOne([{ path: initializationPath }, ...media], workingDirectory);

const SAME_MOMENT_SECONDS = 0.001;
/** A recorder rounds the length that it states, so a fragment may play this much shorter. */
const SHORTENED_SECONDS = 0.25;

function between(runs: readonly IntactRun[], seconds: number): SourceRange[] {
  const ends = [0, ...runs.map(({ end }) => end)];
  const starts = [...runs.map(({ start }) => start), seconds];
  return ends
    .map((start, index) => ({ start, end: starts[index]! }))
    .filter(({ start, end }) => end - start >= SAME_MOMENT_SECONDS);
}

class FootageReader {
  readonly sizes = new Map<string, number>();
  private firstFailure?: RenderFailure;
  private readonly tracks = new Map<string, Promise<RecordedTrack | undefined>>();

  constructor(
    private readonly tools: MediaTools,
    private readonly workingDirectory: string | undefined,
  ) {}

  /** What was wrong with the first file that could not be read whole. */
  get failure(): RenderFailure {
    return this.firstFailure ?? new RenderFailure("validate", "This clip has no footage.");
  }

  /** What of a segment's file can be played, in seconds from the segment's start. */
  async intactParts(segment: SegmentRef): Promise<(FilePart & SourceRange)[]> {
    const { path, initializationPath } = segment;
    const track = await this.trackOf(initializationPath);
    const file = await this.read(path);
    if (!file) return [];
    const seconds = fragmentSeconds(segment);
    const found = track && wholeFragments(file, track);
    const [first, last] = [found?.fragments[0], found?.fragments.at(-1)];
    if ((found?.isWhole && first) || (await this.playsWhole(segment)))
      return [{ path, start: 0, end: seconds }];
    if (!found || !first || !last || !(found.beginsWell || found.endsWell)) return [];
    const { fragments, beginsWell, endsWell } = found;
    const began = beginsWell ? first.start : last.end - seconds;
    return fragments.map(({ from, to, start, end }, index) => {
      const next = fragments[index + 1];
      const until = next?.from === to ? next.start - began : !next && endsWell ? seconds : end - began;
      return { path, from, to, start: start - began, end: Math.min(until, seconds) };
    });
  }

  private trackOf(path: string): Promise<RecordedTrack | undefined> {
    const track = this.tracks.get(path) ?? this.read(path).then((file) => file && readTrack(file));
    this.tracks.set(path, track);
    return track;
  }

  /** What plays to its end without a complaint is intact, however it was written. */
  private async playsWhole(segment: SegmentRef): Promise<boolean> {
    const { path, initializationPath } = segment;
    if (!this.workingDirectory) return false;
    try {
      const file = await openRun({ initializationPath, media: [{ path }] }, this.workingDirectory);
      const { durationSeconds } = await measureVideo(this.tools, file, "The joined recording");
      const decode = ["-v", "error", "-i", addressOf(file), "-f", "null", "-"];
      const { code, stderr } = await this.tools.runFfmpegCapture(decode, "verify");
      const complaint = stderr.trim().slice(-MESSAGE_TAIL);
      if (complaint) throw new RenderFailure("verify", `FFmpeg failed with exit code ${code}: ${complaint}`);
      return durationSeconds >= fragmentSeconds(segment) - SHORTENED_SECONDS;
    } catch (error) {
      if (!(error instanceof RenderFailure)) throw error;
      this.firstFailure ??= error;
      return false;
    }
  }

  private async read(path: string): Promise<Buffer | undefined> {
    try {
      const file = await readAtOnce(path);
      if (file.length === 0) throw new Error(`Segment file is empty: ${path}`);
      this.sizes.set(path, file.length);
      return file;
    } catch (error) {
      const reasons: Partial<Record<string, string>> = {
        ENOENT: `Segment file does not exist: ${path}`,
        EISDIR: `Segment path is not a file: ${path}`,
      };
      const { code = "" } = error as NodeJS.ErrnoException;
      this.firstFailure ??= new RenderFailure("validate", reasons[code] ?? describeError(error));
      return undefined;
    }
  }
}

/** `readFile` would read half a megabyte at a time, which takes much longer on a busy computer. */
async function readAtOnce(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const content = Buffer.allocUnsafe((await file.stat()).size);
    const { bytesRead } = await file.read(content, 0, content.length, 0);
    return content.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
