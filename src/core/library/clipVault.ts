import { mkdir, realpath, rm, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { ClipRecord, ClipVaultInfo, ListedClip, SegmentRef } from "#model/clip.ts";
import { holesIn } from "#model/editing/cameraClock.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import {
  consoleLogger,
  describeError,
  exists,
  flushToDisk,
  isFilledFile,
  isInside,
  type Logger,
  moveFile,
  SerialQueue,
} from "../common/index.ts";
import {
  type AdoptionCounts,
  describeAdoption,
  describeCopyFailure,
  describeUnreadableSource,
} from "./adoptionReport.ts";
import {
  copyWhole,
  directoryBytes,
  isForWantOfRoom,
  moveFolder,
  resolvesInside,
  takeFootage,
  uniqueName,
} from "./clipFiles.ts";
import { folderNameFor } from "./clipFolder.ts";
import { foldersOnceHere, isDeletedFromDisk, noteFolders, noteLibraryTime } from "./diskPresence.ts";
import { movedClip } from "./movedClip.ts";
import { assertOwnRecordings, ownFolder } from "./ownFiles.ts";
import { sidecarPath, writeSidecar } from "./sidecar.ts";

const EXPORTS_FOLDER = "exports";
/** What a clip stores of where its files are. */
const FIELDS_OF_PLACE = [
  ...(["cloudSource", "vault", "isFound", "segments", "holes", "rawPath", "webcamPath"] as const),
  ...(["exportPath", "lastExport", "thumbnailPath"] as const),
];
/** Before each attempt to move a folder to the trash. */
const TRASH_PAUSES_MS = [0, 1000, 2000];
/** What the folder is called for a moment after each that fails. */
const asideOf = (directory: string): string => `${directory}.deleted`;

export interface Adoption {
  clip: ClipRecord;
  adopted: boolean;
  /** Present when anything was adopted. */
  report?: string;
}

export interface RemovedFolder {
  removed: boolean;
  /** Where the folder's files are now: "nowhere" when there was no trash for them. Absent when it held none. */
  leftTo?: "trash" | "nowhere";
  directory: string;
  bytes: number;
  error?: string;
}

export interface BroughtCamera {
  /** The clip's new `webcamPath`. */
  path: string;
  offsetSeconds?: number;
  copied: boolean;
  alreadyPresent?: true;
  warning?: string;
}

export interface ClipVaultOptions {
  /** Whether the user deleted the clip: nothing is put into its folder any more. */
  isDeleted?: (clipId: string) => boolean;
  /** When the library was last written, in epoch milliseconds. */
  libraryTime?: () => number;
  /** Told when a deleted clip's folder has certainly left. */
  hasLeft?: (clipId: string) => Promise<void>;
  /** Moves a file or folder to the system's trash; fails where there is none for it. */
  moveToTrash?: (path: string) => Promise<void>;
  /** Copies what the camera saw, also where that is in others beside this recording. Answers at which second the copy begins. */
  copyCamera?: (recording: string, destination: string, from: number, until: number) => Promise<number>;
  logger?: Logger;
}

/**
 * The clips' own folders. A clip's footage is copied into its folder, never moved; the originals stay where
 * they are. Work on one clip's folder is done one job at a time.
 */
export class ClipVault {
  private readonly clipsRoot: string;
  private readonly isDeleted: (clipId: string) => boolean;
  private readonly libraryTime: ClipVaultOptions["libraryTime"];
  private readonly hasLeft: ClipVaultOptions["hasLeft"];
  private readonly moveToTrash: ClipVaultOptions["moveToTrash"];
  private readonly copyCamera: ClipVaultOptions["copyCamera"];
  private readonly logger: Logger;
  private readonly lanes = new Map<string, SerialQueue>();

  constructor(clipsRoot: string, options: ClipVaultOptions = {}) {
    this.clipsRoot = resolve(clipsRoot);
    this.isDeleted = options.isDeleted ?? (() => false);
    this.libraryTime = options.libraryTime;
    this.hasLeft = options.hasLeft;
    this.moveToTrash = options.moveToTrash;
    this.copyCamera = options.copyCamera;
    this.logger = options.logger ?? consoleLogger("clips");
  }

  root(): string {
    return this.clipsRoot;
  }

  /** The root as the user is told of it, with "~" for the home folder. */
  shownRoot(): string {
    const home = homedir();
    return isInside(this.clipsRoot, home) ? `~${this.clipsRoot.slice(home.length)}` : this.clipsRoot;
  }

  /** The clip's folder, whether or not it exists yet. */
  directoryFor(clipId: string): string {
    return join(this.clipsRoot, folderNameFor(clipId));
  }

  exportsDirectoryFor(clip: ListedClip): string {
    return join(clip.vault?.directory ?? this.directoryFor(clip.id), EXPORTS_FOLDER);
  }

  /** Whether the record's own folder holds all its footage, judged by its paths. */
  isAdopted(clip: ClipRecord): boolean {
    const directory = this.directoryFor(clip.id);
    return (
      clip.vault !== undefined &&
      resolve(clip.vault.directory) === directory &&
      clip.segments.every(
        ({ path, initializationPath }) =>
          isInside(path, directory) && isInside(initializationPath, directory),
      )
    );
  }

  /** Copies the clip's footage into its folder; a file that cannot be copied stays where it is, with a warning. */
  adopt(clip: ClipRecord): Promise<Adoption> {
    return this.inOrder(clip.id, async () => {
      const unchanged = { clip, adopted: false };
      const directory = this.directoryFor(clip.id);
      const isWhole = this.isAdopted(clip) && isInside(clip.webcamPath ?? directory, directory);
      if (isWhole || clip.segments.length === 0 || this.isDeleted(clip.id)) return unchanged;
      await assertOwnRecordings(clip);
      // Its drive is away: a new folder would take the place of the one that comes back with it.
      if (clip.vault && !(await exists(clip.vault.directory))) return unchanged;

      const footage = await this.bringFootage(clip, directory);
      const { counts, warnings } = footage;
      const camera = clip.webcamPath ? await this.bringCamera(directory, clip) : undefined;
      if (camera?.warning) warnings.push(camera.warning);
      if (this.isDeleted(clip.id)) return unchanged;

      const cameraIsNew = camera?.copied && !camera.alreadyPresent;
      const isNamed = clip.vault !== undefined && resolve(clip.vault.directory) === directory;
      if (counts.copiedFiles === 0 && !cameraIsNew && isNamed) return unchanged;

      const vault: ClipVaultInfo = {
        directory,
        adoptedAt: new Date().toISOString(),
        fileCount: counts.copiedFiles + counts.presentFiles,
        sourceBytes: counts.copiedBytes + counts.presentBytes,
        cameraCopied: camera?.copied ?? false,
        ...(warnings.length > 0 && { warnings }),
      };
      const adopted: ClipRecord = {
        ...clip,
        segments: footage.segments,
        ...(camera && { webcamPath: camera.path, webcamOffsetSeconds: camera.offsetSeconds }),
        vault,
      };
      await this.putSidecar(adopted);
      return { clip: adopted, adopted: true, report: describeAdoption(vault, clip.segments.length, counts) };
    });
  }

  /** Writes the folder's description of its clip. That never fails its caller: the clip is valid without one. */
  writeSidecar(clip: ClipRecord): Promise<void> {
    return this.inOrder(clip.id, () => this.putSidecar(clip));
  }

  /** Has the folders tell when the library was written last. */
  async noteTime(): Promise<void> {
    if (this.libraryTime) await noteLibraryTime(this.clipsRoot, this.libraryTime());
  }

  /**
   * Moves the clip's folder to the trash, or deletes it where there is none. The path comes from the id alone, whatever
   * the record says. A folder that is not found may be on a drive that is away, unless the clip never had one.
   */
  remove(clipId: string, { hadFolder = true } = {}): Promise<RemovedFolder> {
    return this.inOrder(clipId, async () => {
      const directory = this.directoryFor(clipId);
      const kept = { removed: false, directory };
      if (directory === this.clipsRoot || !isInside(directory, this.clipsRoot))
        return {
          ...kept,
          bytes: 0,
          error: `${directory} is not inside ${this.clipsRoot}, so it was left alone.`,
        };
      // Where a crash has left it.
      if (!(await exists(directory))) await moveFile(asideOf(directory), directory).catch(() => {});
      const bytes = await directoryBytes(directory);
      if (!(await exists(directory))) {
        const onceHere = await foldersOnceHere(this.clipsRoot);
        if (!hadFolder || (await isDeletedFromDisk(directory, this.clipsRoot, onceHere)))
          await this.hasLeft?.(clipId);
        return { ...kept, bytes: 0 };
      }
      try {
        const inTrash = await this.isTrashed(directory);
        if (!inTrash) await rm(directory, { recursive: true, maxRetries: 3 });
        await this.hasLeft?.(clipId);
        const leftTo = inTrash ? "trash" : "nowhere";
        return { removed: true, ...(bytes > 0 && { leftTo }), directory, bytes };
      } catch (error) {
        return { ...kept, bytes, error: describeError(error) };
      }
    });
  }

  /**
   * Removes a downloaded clip as any other: what can be played goes to the trash, and can be put back from there. If its own
   * folder is away, that goes once it is back.
   */
  async removeDownload(clip: ClipRecord, download: string): Promise<RemovedFolder> {
    const { isAway = false } = clip.cloudSource ?? {};
    try {
      const isPlayable = await isFilledFile(clip.rawPath);
      if (isPlayable && !isAway) await this.takeIn(clip, download);
      else if (!isPlayable || !(await this.isTrashed(download)))
        await rm(download, { recursive: true, force: true });
    } catch (error) {
      return { removed: false, directory: download, bytes: 0, error: describeError(error) };
    }
    return this.remove(clip.id, { hadFolder: isAway });
  }

  /**
   * Moves a downloaded clip's folder among the others, or into the clip's own where that has been put there. Answers what
   * makes the clip one of this computer. The folder says so before it moves, and the next start goes by that if a quit comes
   * between.
   */
  takeIn(clip: ClipRecord, download: string): Promise<Partial<ClipRecord>> {
    return this.inOrder(clip.id, async () => {
      const directory = await ownFolder(this.directoryFor(clip.id));
      const vault = {
        directory: download,
        adoptedAt: new Date().toISOString(),
        fileCount: clip.webcamPath ? 2 : 1,
        sourceBytes: clip.cloudSource?.totalBytes ?? 0,
        cameraCopied: clip.webcamPath !== undefined,
      };
      // Its fragments are only in the cloud. Here they are joined. And what was deleted there returns only if it is chosen.
      const joined = { segments: [], holes: holesIn(clip) };
      const own: ClipRecord = { ...clip, cloudSource: undefined, isFound: true, ...joined, vault };
      await writeSidecar(download, own);
      await mkdir(this.clipsRoot, { recursive: true });
      const place = (await exists(directory)) ? join(directory, "download") : directory;
      await moveFolder(download, place);
      const moved: ClipRecord = { ...(await movedClip(own, place)), vault: { ...vault, directory } };
      if (place !== directory) await writeSidecar(directory, moved);
      await noteFolders(this.clipsRoot, [basename(directory)]);
      return Object.fromEntries(FIELDS_OF_PLACE.map((field) => [field, moved[field]]));
    });
  }

  /**
   * Answers false where there is no trash for the folder. A trash also refuses a folder while a program has one of its files
   * open, or where the disk has no room for the trash's own notes: then this fails, so that nothing is deleted for good.
   */
  private async isTrashed(directory: string): Promise<boolean> {
    const { moveToTrash } = this;
    if (!moveToTrash) return false;
    for (const pauseMs of TRASH_PAUSES_MS) {
      await pause(pauseMs);
      try {
        await moveToTrash(directory);
        return true;
      } catch (error) {
        if (await isForWantOfRoom(error, directory))
          throw new Error(
            "The disk is too full for the trash. Free some space, and the next start deletes it.",
          );
      }
      // Nor can a folder be renamed while one of its files is open. So the next attempt waits until that is closed.
      await moveFile(directory, asideOf(directory));
      await moveFile(asideOf(directory), directory);
    }
    return false;
  }

  /**
   * Takes the clip's part of the camera recording, which covers a whole capture session and may still be growing; every
   * second of the clip is already in it.
   */
  async bringCamera(directory: string, clip: ClipRecord): Promise<BroughtCamera> {
    const { webcamPath = "", webcamOffsetSeconds: offsetSeconds = 0 } = clip;
    try {
      await stat(webcamPath);
      const folder = await ownFolder(join(directory, "camera"));
      await mkdir(folder, { recursive: true });
      if (await resolvesInside(webcamPath, await realpath(folder)))
        return { path: webcamPath, offsetSeconds, copied: true, alreadyPresent: true };
      const path = join(folder, basename(webcamPath));
      const until = buildMediaTimeline(clip.segments).wallClockSeconds - offsetSeconds;
      const begin = await this.takeCamera(webcamPath, path, -offsetSeconds, until);
      return { path, offsetSeconds: Math.round((offsetSeconds + begin) * 1000) / 1000, copied: true };
    } catch (error) {
      const warning =
        `Velmora could not copy the camera recording ${webcamPath} into the clip's folder, ` +
        `so the clip still points at the original: ${describeError(error)}`;
      return { path: webcamPath, offsetSeconds, copied: false, warning };
    }
  }

  /** Answers at which second of the recording the file begins. */
  private async takeCamera(recording: string, path: string, from: number, until: number): Promise<number> {
    const { copyCamera } = this;
    if (!copyCamera) return copyWhole(recording, path).then(() => 0);
    try {
      const begin = await copyCamera(recording, path, from, until);
      await flushToDisk(path);
      return begin;
    } catch (error) {
      await rm(path, { force: true }).catch(() => {});
      throw error;
    }
  }

  private async bringFootage(clip: ClipRecord, directory: string) {
    const source = await ownFolder(join(directory, "source"));
    await mkdir(source, { recursive: true });
    const realSource = await realpath(source);
    // Whatever else is there was left by a copying that a quit has cut off, and is written over.
    const owned = clip.segments.flatMap(({ path, initializationPath }) => [path, initializationPath]);
    const taken = new Set(owned.filter((path) => dirname(path) === source).map((path) => basename(path)));
    const counts: AdoptionCounts = { copiedFiles: 0, copiedBytes: 0, presentFiles: 0, presentBytes: 0 };
    const warnings: string[] = [];

    const bring = async (path: string): Promise<string> => {
      if (this.isDeleted(clip.id)) return path;
      let original: Awaited<ReturnType<typeof stat>>;
      try {
        original = await stat(path);
      } catch (error) {
        warnings.push(describeUnreadableSource(path, error));
        return path;
      }
      const { size } = original;
      if (await resolvesInside(path, realSource)) {
        counts.presentFiles += 1;
        counts.presentBytes += size;
        return path;
      }
      const destination = join(source, uniqueName(basename(path), taken));
      try {
        await takeFootage(path, destination);
      } catch (error) {
        warnings.push(await describeCopyFailure(path, error));
        return path;
      }
      counts.copiedFiles += 1;
      counts.copiedBytes += size;
      return destination;
    };

    const brought = new Map<string, string>();
    const bringOnce = async (path: string): Promise<string> => {
      const result = brought.get(path) ?? (await bring(path));
      brought.set(path, result);
      return result;
    };
    const segments: SegmentRef[] = [];
    for (const segment of clip.segments) {
      const initializationPath = await bringOnce(segment.initializationPath);
      segments.push({ ...segment, initializationPath, path: await bringOnce(segment.path) });
    }
    return { segments, counts, warnings };
  }

  private async putSidecar(clip: ClipRecord): Promise<void> {
    if (!clip.vault || this.isDeleted(clip.id)) return;
    // A folder that the user has renamed or deleted must not come back with nothing but this in it.
    if (!(await exists(clip.vault.directory))) return;
    const path = sidecarPath(clip.vault.directory);
    try {
      const isFirst = !(await exists(path));
      await writeSidecar(clip.vault.directory, clip);
      if (isFirst) await noteFolders(this.clipsRoot, [basename(clip.vault.directory)]);
      await this.noteTime();
    } catch (error) {
      this.logger.error(`Velmora could not write ${path}: ${describeError(error)}`);
    }
  }

  private inOrder<T>(clipId: string, job: () => Promise<T>): Promise<T> {
    const lane = this.lanes.get(clipId) ?? new SerialQueue();
    this.lanes.set(clipId, lane);
    return lane.run(job);
  }
}

/** What "show in folder" selects for a clip. A folder is never opened itself: a system may take it for a program. */
export const revealTargetFor = ({ vault, rawPath, exportPath, manifestPath, segments }: ClipRecord) =>
  vault ? sidecarPath(vault.directory) : rawPath || exportPath || manifestPath || segments[0]?.path;
