import { open } from "node:fs/promises";
import { describeError, isNodeError } from "#core/common/index.ts";
import type { SegmentRef } from "#model/clip.ts";
import type { SourceRange } from "../playing/pieces.ts";
import { damagedRecording, RenderFailure } from "../renderFailure.ts";
import { type RecordedTrack, readTrack, wholeFragments } from "./mp4Fragments.ts";
import { fragmentSeconds, type RecordingGroup, splitAtHoles } from "./recordingGroups.ts";

/**
 * Says which stretches of a recording are intact: whoever reads recorded files asks here. What is damaged or gone keeps
 * its seconds, so that every edit, marker and caption behind it stays in place.
 */

/** Some bytes of a file, or all of them. */
export interface FilePart {
  path: string;
  from?: number;
  to?: number;
}

/** Footage that plays without a break. */
export interface IntactRun extends SourceRange {
  initializationPath: string;
  media: FilePart[];
}

export interface Footage {
  runs: IntactRun[];
  lost: SourceRange[];
  /** Lost ones included. */
  seconds: number;
  /** Of the files that were read, in bytes. */
  sizes: Map<string, number>;
}

export async function examineFootage(groups: readonly RecordingGroup[]): Promise<Footage> {
  const reader = new FootageReader();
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
  if (runs.length === 0) throw reader.failure ?? new RenderFailure("validate", "This clip has no footage.");
  return { runs, lost: between(runs, seconds), seconds, sizes: reader.sizes };
}

/** The first of the segments of which something can be played, as a run of its own. */
export async function firstIntact(segments: readonly SegmentRef[]): Promise<IntactRun> {
  const reader = new FootageReader();
  for (const segment of segments) {
    const [first] = await reader.intactParts(segment);
    if (first) return { ...first, initializationPath: segment.initializationPath, media: [first] };
  }
  throw reader.failure ?? new RenderFailure("validate", "This clip has no footage.");
}

const SAME_MOMENT_SECONDS = 0.001;

function between(runs: readonly IntactRun[], seconds: number): SourceRange[] {
  const ends = [0, ...runs.map(({ end }) => end)];
  const starts = [...runs.map(({ start }) => start), seconds];
  return ends
    .map((start, index) => ({ start, end: starts[index]! }))
    .filter(({ start, end }) => end - start >= SAME_MOMENT_SECONDS);
}

class FootageReader {
  readonly sizes = new Map<string, number>();
  /** Of the first file of which nothing can be played. */
  failure: RenderFailure | undefined;
  private readonly tracks = new Map<string, Promise<RecordedTrack | undefined>>();

  /** What of a segment's file can be played, in seconds from the segment's start. */
  async intactParts(segment: SegmentRef): Promise<(FilePart & SourceRange)[]> {
    const { path, initializationPath } = segment;
    const track = await this.trackOf(initializationPath);
    const file = track && (await this.read(path));
    if (!file) return [];
    const seconds = fragmentSeconds(segment);
    const { fragments, beginsWell, endsWell, isWhole } = wholeFragments(file, track);
    const [first, last] = [fragments[0], fragments.at(-1)];
    if (isWhole && first) return [{ path, start: 0, end: seconds }];
    if (!first || !last || !(beginsWell || endsWell)) return this.fail(damagedRecording(path));
    const began = beginsWell ? first.start : last.end - seconds;
    return fragments.map(({ from, to, start, end }, index) => {
      const next = fragments[index + 1];
      const until = next?.from === to ? next.start - began : !next && endsWell ? seconds : end - began;
      return { path, from, to, start: start - began, end: Math.min(until, seconds) };
    });
  }

  private trackOf(path: string): Promise<RecordedTrack | undefined> {
    const track =
      this.tracks.get(path) ??
      this.read(path).then((file) => {
        const found = file && readTrack(file);
        if (file && !found) this.fail(damagedRecording(path));
        return found;
      });
    this.tracks.set(path, track);
    return track;
  }

  private async read(path: string): Promise<Buffer | undefined> {
    try {
      const file = await readAtOnce(path);
      this.sizes.set(path, file.length);
      return file;
    } catch (error) {
      const reason = isNodeError(error, "ENOENT")
        ? `Segment file does not exist: ${path}`
        : `Segment file could not be read: ${path} (${describeError(error)})`;
      this.fail(new RenderFailure("validate", reason));
      return undefined;
    }
  }

  private fail(failure: RenderFailure): [] {
    this.failure ??= failure;
    return [];
  }
}

/** "readFile" asks for half a megabyte at a time, and on a busy computer each piece has to wait for its turn. */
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
