import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { FULL_DISK, isFullDisk, SerialQueue } from "#core/common/index.ts";
import { fileBytes, freeBytes } from "#core/library/index.ts";
import type { MergeWrites } from "#core/merge/index.ts";
import { removeUnfinished } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ProxySegment } from "#model/editing/segmentProxy.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { KEPT_FOR_SESSION, type SparePreviews } from "./sparePreviews.ts";

const MEGABYTE = 1024 ** 2;
/** The trade itself uses what is kept for it, and no work is stopped for that at once. */
const STOPPED_BELOW = KEPT_FOR_SESSION / 2;
const LOOK_AGAIN_MS = 250;
/** More than any camera is recorded with. */
const CAMERA_BYTES_PER_SECOND = 500_000;

interface Parts {
  previews: Pick<SparePreviews, "makeRoomForWork" | "spareBytes">;
  /** Where footage is recorded and clips have their folders. */
  clipsFolder: string;
  /** Holds the library. */
  userFolder: string;
  /** Where exports and merges put together what they make. */
  workingFolder: string;
  isSessionOn: () => boolean;
}

interface Writing {
  folder: string;
  bytes: number;
  /** An encoder may need far less. */
  isEstimate?: boolean;
}

interface Job {
  /** As the trader is told of it. */
  name: string;
  writes: readonly Writing[];
  /** No preview is deleted for it: it may be made from the very one. */
  keepsPreviews?: boolean;
}

/** All that a job has still to write on one disk. */
interface Need {
  disk: number;
  /** How the trader is told which disk it is. */
  folder: string;
  bytes: number;
  /** The bytes that it needs in any case. */
  copied: number;
}

type Work<T> = (signal: AbortSignal) => Promise<T>;
type Writes<T> = (signal: AbortSignal, hasWritten: (bytes: number) => void) => Promise<T>;

/**
 * Says how much previews, exports, merges, uploads and downloads write, and on which disks. They can be made at any
 * time, but a trade is recorded only once. So they leave a running session its room on each disk that it uses, or wait
 * for its end.
 */
export class RoomForWork {
  private readonly lane = new SerialQueue();
  private readonly running = new Set<readonly Need[]>();

  constructor(private readonly parts: Parts) {}

  /** For a preview, and for an upload. */
  async forCopy<T>(clip: ClipRecord, path: string, signal: AbortSignal, work: Work<T>): Promise<T> {
    // A killed run may have left most of the same copy.
    await removeUnfinished(dirname(path));
    return this.forFile(await footageBytes(clip), path, signal, work);
  }

  /** A download can take an hour. Other work waits only for the room of what has still to come. */
  forFile<T>(bytes: number, path: string, signal: AbortSignal, work: Writes<T>): Promise<T> {
    const writes = [{ folder: dirname(path), bytes }];
    return this.run({ name: "This clip", writes }, signal, (until, needs) =>
      work(until, (written) => {
        for (const need of needs) need.bytes = need.copied = Math.max(0, bytes - written);
      }),
    );
  }

  async forProxy<T>(
    clip: ClipRecord,
    { start, end, speed }: ProxySegment,
    path: string,
    signal: AbortSignal,
    work: Work<T>,
  ): Promise<T> {
    const share = (end - start) / speed / Math.max(1, clip.durationSeconds);
    const bytes = share * (await footageBytes(clip));
    const writes = [{ folder: dirname(path), bytes, isEstimate: true }];
    return this.run({ name: "This segment", writes, keepsPreviews: true }, signal, work);
  }

  /** A video is put together from its parts. */
  async forExport<T>(clip: ClipRecord, path: string, signal: AbortSignal, work: Work<T>): Promise<T> {
    const bytes = playedShare(clip) * ((await footageBytes(clip)) + (await cameraBytes(clip)));
    const writes = [this.parts.workingFolder, dirname(path)].map((folder) => ({
      folder,
      bytes,
      isEstimate: true,
    }));
    return this.run({ name: "This clip", writes }, signal, work);
  }

  /** Where the recordings are alike they are copied, and else encoded, as the cameras always are. */
  async forMerge<T>(
    { directory, clips, isCopied, filmedShare }: MergeWrites,
    signal: AbortSignal,
    work: Work<T>,
  ): Promise<T> {
    const sumOf = async (bytesOf: (clip: ClipRecord) => Promise<number>) =>
      (await Promise.all(clips.map(bytesOf))).reduce((sum, bytes) => sum + bytes, 0);
    const footage = await sumOf(footageBytes);
    const camera = filmedShare * (await sumOf(cameraBytes));
    const putTogether = Math.max(isCopied ? 0 : footage, camera);
    const writes = [
      { folder: directory, bytes: footage, isEstimate: !isCopied },
      { folder: directory, bytes: camera, isEstimate: true },
      { folder: this.parts.workingFolder, bytes: putTogether, isEstimate: true },
    ];
    return this.run({ name: "This merge", writes }, signal, work);
  }

  private async run<T>(
    job: Job,
    signal: AbortSignal,
    work: (signal: AbortSignal, needs: readonly Need[]) => Promise<T>,
  ): Promise<T> {
    const needs = await this.reserve(job, signal);
    const stop = new AbortController();
    const looking = setInterval(() => void this.look(needs, stop).catch(() => {}), LOOK_AGAIN_MS);
    try {
      return await work(AbortSignal.any([signal, stop.signal]), needs);
    } catch (error) {
      if (stop.signal.aborted) throw stop.signal.reason;
      throw isFullDisk(error) ? await this.describeFullDisk(needs) : error;
    } finally {
      clearInterval(looking);
      this.running.delete(needs);
    }
  }

  /** Work for which there is room as long as other work has not written all of its own waits for that. */
  private async reserve(job: Job, signal: AbortSignal): Promise<readonly Need[]> {
    for (;;) {
      signal.throwIfAborted();
      const needs = await this.lane.run(() => this.takeRoom(job));
      if (needs) return needs;
      await pause(LOOK_AGAIN_MS);
    }
  }

  /** Answers nothing as long as other work needs the room. Only work that will be done has previews deleted. */
  private async takeRoom(job: Job): Promise<readonly Need[] | undefined> {
    const { name, writes, keepsPreviews } = job;
    const { previews, clipsFolder } = this.parts;
    const needs = await this.needsOf(writes);
    const clipsDisk = await diskOf(clipsFolder);
    let wanted = 0;
    for (const need of needs) {
      const { disk, folder, bytes } = need;
      const kept = await this.keptOn(disk);
      // Without a session an estimate keeps nobody from trying.
      const room = (need: Need) => (kept > 0 ? need.bytes : need.copied);
      const others = [...this.running].flat().filter((other) => other.disk === disk);
      const promised = others.reduce((sum, other) => sum + room(other), 0);
      const free = (await freeBytes(folder)) - kept;
      const isShort = disk === clipsDisk && free < promised + bytes;
      const spare = isShort && !keepsPreviews ? await previews.spareBytes() : 0;
      const left = free + spare;
      if (left < room(need)) throw noRoom(name, need, left, kept > 0);
      if (left < promised + room(need)) return undefined;
      if (spare > 0) wanted = kept + promised + bytes;
    }
    if (wanted > 0) {
      await previews.makeRoomForWork(wanted);
      // Some may have had to stay, and the others are no longer there.
      return this.takeRoom({ ...job, keepsPreviews: true });
    }
    this.running.add(needs);
    return needs;
  }

  private async look(needs: readonly Need[], stop: AbortController): Promise<void> {
    for (const { disk, folder } of needs)
      if ((await this.keptOn(disk)) > 0 && (await freeBytes(folder)) < STOPPED_BELOW)
        stop.abort(
          fullDisk(
            `It was stopped, as the session needs the room that is left on the disk of ${folder}. Free some space there, or wait for the end of the session.`,
          ),
        );
  }

  private async keptOn(disk: number): Promise<number> {
    const { clipsFolder, userFolder, isSessionOn } = this.parts;
    if (!isSessionOn()) return 0;
    const disks = await Promise.all([clipsFolder, userFolder].map(diskOf));
    return disks.includes(disk) ? KEPT_FOR_SESSION : 0;
  }

  private async needsOf(writes: readonly Writing[]): Promise<Need[]> {
    const { clipsFolder } = this.parts;
    const clipsDisk = await diskOf(clipsFolder);
    const needs = new Map<number, Need>();
    for (const { folder, bytes, isEstimate } of writes) {
      const disk = await diskOf(folder);
      const known = await existing(disk === clipsDisk ? clipsFolder : folder);
      const need = needs.get(disk) ?? { disk, folder: known, bytes: 0, copied: 0 };
      need.bytes += bytes;
      if (!isEstimate) need.copied += bytes;
      needs.set(disk, need);
    }
    return [...needs.values()];
  }

  private async describeFullDisk(needs: readonly Need[]): Promise<Error> {
    const disks = await Promise.all(
      needs.map(async ({ folder }) => ({ folder, free: await freeBytes(folder) })),
    );
    const [fullest] = disks.sort((a, b) => a.free - b.free);
    return fullDisk(`The disk of ${fullest!.folder} is full. Free some space there, then try again.`);
  }
}

function noRoom(name: string, { folder, bytes }: Need, left: number, isForSession: boolean): Error {
  const megabytes = (bytes: number) => `${Math.ceil(bytes / MEGABYTE)} MB`;
  const needed = `${name} needs ${megabytes(bytes)} on the disk of ${folder}`;
  const missing = `Free ${megabytes(bytes - left)} there`;
  return fullDisk(
    isForSession
      ? `${needed}, beside the room of the session. ${missing}, or wait for the end of the session.`
      : `${needed}. ${missing}, then try again.`,
  );
}

const fullDisk = (message: string) => Object.assign(new Error(message), { code: FULL_DISK });

/** The folder, or the one in which it will be made. */
async function existing(folder: string): Promise<string> {
  const isThere = await stat(folder).then(
    () => true,
    () => dirname(folder) === folder,
  );
  return isThere ? folder : existing(dirname(folder));
}

const diskOf = async (folder: string): Promise<number> => (await stat(await existing(folder))).dev;

/** How much there is of the clip's fragments, or of a merged clip's recording. */
export async function footageBytes({ segments, rawPath = "" }: ClipRecord): Promise<number> {
  const fragments = segments.flatMap(({ path, initializationPath }) => [path, initializationPath]);
  const paths = fragments.length > 0 ? new Set(fragments) : [rawPath];
  return (await Promise.all(Array.from(paths, fileBytes))).reduce((sum, bytes) => sum + bytes, 0);
}

/** It may still be the recording of the whole session. */
const cameraBytes = async ({ webcamPath, durationSeconds }: ClipRecord): Promise<number> =>
  webcamPath ? Math.min(await fileBytes(webcamPath), durationSeconds * CAMERA_BYTES_PER_SECOND) : 0;

function playedShare(clip: ClipRecord): number {
  const { plan } = effectiveEdit(clip);
  return plan ? Math.min(1, plan.estimatedDurationSeconds / plan.sourceDurationSeconds) : 1;
}
