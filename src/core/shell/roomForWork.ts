import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { FULL_DISK, isFullDisk } from "#core/common/index.ts";
import { fileBytes, freeBytes } from "#core/library/index.ts";
import { removeUnfinished } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { KEPT_FOR_SESSION, type SparePreviews } from "./sparePreviews.ts";

const MEGABYTE = 1024 ** 2;
/** The trade itself uses what is kept for it, and no work is stopped for that at once. */
const STOPPED_BELOW = KEPT_FOR_SESSION / 2;
const LOOK_AGAIN_MS = 250;

interface Parts {
  previews: Pick<SparePreviews, "makeRoomForWork">;
  /** Where footage is recorded and clips have their folders. */
  clipsFolder: string;
  /** Holds the library. */
  userFolder: string;
  /** Where exports and merges put together what they make. */
  workingFolder: string;
  isSessionOn: () => boolean;
}

type Work<T> = (signal: AbortSignal) => Promise<T>;

/**
 * Previews, exports, merges, uploads and downloads can be made at any time, but a trade is recorded only once. So they
 * leave a running session its room on each disk that it uses.
 */
export class RoomForWork {
  constructor(private readonly parts: Parts) {}

  /** For a preview, and for an upload. */
  async forCopy<T>(clip: ClipRecord, path: string, signal: AbortSignal, work: Work<T>): Promise<T> {
    // A killed run may have left most of the same copy.
    await removeUnfinished(dirname(path));
    return this.forFile(await footageBytes(clip), path, signal, work);
  }

  /** What would not fit is refused before it begins. */
  async forFile<T>(bytes: number, path: string, signal: AbortSignal, work: Work<T>): Promise<T> {
    const disk = await this.diskOf(dirname(path));
    const missing = await this.makeRoom(bytes, disk);
    if (missing <= 0) return this.besideSession([disk], signal, work);
    const [needed, freed] = [bytes, missing].map((size) => `${Math.ceil(size / MEGABYTE)} MB`);
    const next = (await this.isOfSession(disk)) ? "or wait for the end of the session" : "then try again";
    throw fullDisk(`This clip needs ${needed} on the disk of ${disk}. Free ${freed} there, ${next}.`);
  }

  /** For an export, and for a merge. An encoder may need far less than the footage, so nothing keeps it from trying. */
  async forVideo<T>(bytes: number, folder: string, signal: AbortSignal, work: Work<T>): Promise<T> {
    await this.makeRoom(bytes, await this.diskOf(folder));
    return this.besideSession([folder, this.parts.workingFolder], signal, work);
  }

  /** Stops the work once it takes the room of a session. */
  async besideSession<T>(folders: readonly string[], signal: AbortSignal, work: Work<T>): Promise<T> {
    const disks = await Promise.all(folders.map((folder) => this.diskOf(folder)));
    const stop = new AbortController();
    const look = async () => {
      for (const disk of disks)
        if ((await this.isOfSession(disk)) && (await freeBytes(disk)) < STOPPED_BELOW)
          stop.abort(
            fullDisk(
              `It was stopped, as the session needs the room that is left on the disk of ${disk}. Free some space there, or wait for the end of the session.`,
            ),
          );
    };
    const looking = setInterval(() => void look().catch(() => {}), LOOK_AGAIN_MS);
    try {
      return await work(AbortSignal.any([signal, stop.signal]));
    } catch (error) {
      if (stop.signal.aborted) throw stop.signal.reason;
      throw isFullDisk(error) ? await describeFullDisk(disks) : error;
    } finally {
      clearInterval(looking);
    }
  }

  /** Has previews deleted, which lie on the disk of the clips alone, and answers how much room is still missing. */
  private async makeRoom(bytes: number, disk: string): Promise<number> {
    const { previews, clipsFolder } = this.parts;
    const wanted = bytes + ((await this.isOfSession(disk)) ? KEPT_FOR_SESSION : 0);
    if (disk === (await this.diskOf(clipsFolder))) await previews.makeRoomForWork(wanted);
    return wanted - (await freeBytes(disk));
  }

  /** The folder by which the trader is told of the disk. */
  private async diskOf(folder: string): Promise<string> {
    const { clipsFolder } = this.parts;
    return existing((await areOnOneDisk(folder, clipsFolder)) ? clipsFolder : folder);
  }

  private async isOfSession(disk: string): Promise<boolean> {
    const { clipsFolder, userFolder, isSessionOn } = this.parts;
    return isSessionOn() && ((await areOnOneDisk(disk, clipsFolder)) || areOnOneDisk(disk, userFolder));
  }
}

async function describeFullDisk(disks: readonly string[]): Promise<Error> {
  const sizes = await Promise.all(disks.map(async (disk) => ({ disk, free: await freeBytes(disk) })));
  const [fullest] = sizes.sort((a, b) => a.free - b.free);
  return fullDisk(`The disk of ${fullest!.disk} is full. Free some space there, then try again.`);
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

async function areOnOneDisk(...folders: [string, string]): Promise<boolean> {
  const [one, other] = await Promise.all(folders.map(async (folder) => stat(await existing(folder))));
  return one!.dev === other!.dev;
}

/** How much there is of the clip's fragments, or of a merged clip's recording. */
export async function footageBytes({ segments, rawPath = "" }: ClipRecord): Promise<number> {
  const fragments = segments.flatMap(({ path, initializationPath }) => [path, initializationPath]);
  const paths = fragments.length > 0 ? new Set(fragments) : [rawPath];
  return (await Promise.all(Array.from(paths, fileBytes))).reduce((sum, bytes) => sum + bytes, 0);
}
