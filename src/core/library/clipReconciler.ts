import { EventEmitter } from "node:events";
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ReconcileReport } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import { type Clock, exists, isNodeError, isoNow, systemClock } from "../common/index.ts";
import { folderNameFor } from "./clipFolder.ts";
import { foldersOnceHere, isDeletedFromDisk, noteFolders } from "./diskPresence.ts";
import { settleInterruptedExport } from "./interruptedExport.ts";
import { type Move, wholeMove } from "./movedClip.ts";
import { giveBackDeleted, giveBackNames } from "./renamedFolders.ts";
import { readSidecar } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";

export interface Reconciliation {
  removedIds: string[];
}

export interface ClipReconcilerOptions {
  listFolder?: (directory: string) => Promise<string[]>;
  /** Deleted for certain; a path that cannot be reached is not. */
  isGone?: (path: string) => Promise<boolean>;
  clock?: Clock;
  minIntervalMs?: number;
}

const FOCUS_INTERVAL_MS = 1500;

/**
 * Keeps the library in step with the Clips folder: the user can move it, delete a clip's folder at any time and put it
 * back. It drops records whose media is gone, and takes in again the clips that the library had; it imports nothing
 * else and deletes nothing on disk.
 */
export class ClipReconciler extends EventEmitter<{ removed: [ids: string[]]; found: [clips: ClipRecord[]] }> {
  private readonly listFolder: (directory: string) => Promise<string[]>;
  private readonly isGone: (path: string) => Promise<boolean>;
  private readonly clock: Clock;
  private readonly minIntervalMs: number;
  private running: Promise<Reconciliation> | undefined;
  private lastStart = Number.NEGATIVE_INFINITY;
  private judgedSignature: string | undefined;
  private rootFound = false;
  private onceHere: ReadonlySet<string> = new Set();
  private searchedClipIds: ReadonlySet<string> = new Set();
  private readonly leavingFolders = new Set<string>();
  private report: ReconcileReport | undefined;

  constructor(
    private readonly store: ClipStore,
    private readonly clipsRoot: string,
    options: ClipReconcilerOptions = {},
  ) {
    super();
    this.listFolder = options.listFolder ?? ((directory) => readdir(directory));
    this.isGone = options.isGone ?? ((path) => isDeletedFromDisk(path, clipsRoot, this.onceHere));
    this.clock = options.clock ?? systemClock;
    this.minIntervalMs = options.minIntervalMs ?? FOCUS_INTERVAL_MS;
  }

  /** One pass; a caller that comes during a pass gets that pass's result. */
  run(): Promise<Reconciliation> {
    this.running ??= this.reconcile().finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  /** The main window came forward. Answers nothing when the last pass started a moment ago. */
  async onFocus(): Promise<Reconciliation | undefined> {
    if (this.running) return this.running;
    return this.clock.now() - this.lastStart < this.minIntervalMs ? undefined : this.run();
  }

  /**
   * Interrupted recordings have been brought back, without a failure. A record that names no media is kept until
   * then, and one made later until the next start: its footage may still come, and a dropped clip is never
   * recovered.
   */
  recoveryFinished(): void {
    // Without the root, the drive that holds the interrupted recordings may not have been there either.
    if (!this.rootFound) return;
    this.searchedClipIds = new Set(this.store.getClipIds());
    this.judgedSignature = undefined;
  }

  /** Runs the deletion of a clip, whose folder must not be taken for one that was put back. */
  async whileDeleting<T>(clipId: string, deletion: () => Promise<T>): Promise<T> {
    const name = folderNameFor(clipId);
    this.leavingFolders.add(name);
    try {
      return await deletion();
    } finally {
      this.leavingFolders.delete(name);
    }
  }

  /** What the last pass that judged anything found. */
  lastReport(): ReconcileReport | undefined {
    return this.report;
  }

  private async reconcile(): Promise<Reconciliation> {
    this.lastStart = this.clock.now();
    const deleted = this.store.deletedFolderNames();
    for (const name of this.leavingFolders) deleted.delete(name);
    const names = await giveBackNames(
      this.clipsRoot,
      await giveBackDeleted(this.clipsRoot, await this.listRoot(), deleted),
      this.store.vaultFolderNames(this.clipsRoot),
      this.store.lacksClips,
    );
    const found = [...(await this.findMoved(names)), ...(await this.findReturned(names))];
    if (found.length > 0) this.emit("found", found);
    this.onceHere = await foldersOnceHere(this.clipsRoot);
    const paths = this.store.pathsToVerify(this.clipsRoot);
    const gone = await Promise.all(paths.map((path) => this.isGone(path)));
    const present = paths.filter((_, index) => !gone[index]);
    // A folder that came and went since the last pass shows only in the list of those that have been here.
    const signature = JSON.stringify([names.toSorted(), present.toSorted(), this.onceHere.size]);
    if (signature === this.judgedSignature) return { removedIds: [] };

    const { removedIds } = await this.store.reconcileWithDisk({
      clipsRoot: this.clipsRoot,
      clipFolders: new Set(names),
      presentPaths: new Set(present),
      confirmGone: this.isGone,
      searchedClipIds: this.searchedClipIds,
    });
    this.judgedSignature = signature;

    const claimed = this.store.vaultFolderNames(this.clipsRoot);
    const unnoted = names.filter((name) => claimed.has(name) && !this.onceHere.has(name));
    await noteFolders(this.clipsRoot, unnoted);
    this.report = {
      at: isoNow(this.clock),
      folders: names.length,
      orphanFolders: names.filter((name) => !name.startsWith(".") && !claimed.has(name)).length,
      removed: removedIds.length,
    };
    if (removedIds.length > 0) this.emit("removed", removedIds);
    return { removedIds };
  }

  /** The whole Clips folder may lie elsewhere now, as after a move to another drive or under another user name. */
  private async findMoved(names: string[]): Promise<ClipRecord[]> {
    const here = new Set(names);
    const moves = new Map<string, Move>();
    for (const directory of this.store.foldersElsewhere(this.clipsRoot)) {
      const name = basename(directory);
      if (here.has(name) && !(await exists(directory)))
        moves.set(directory, await wholeMove(directory, join(this.clipsRoot, name)));
    }
    return moves.size > 0 ? this.store.followFolders(moves) : [];
  }

  /** Clips that were deleted and put back, and all whose records were lost. */
  private async findReturned(names: string[]): Promise<ClipRecord[]> {
    const { store, clipsRoot } = this;
    const claimed = store.vaultFolderNames(clipsRoot);
    const isLacking = store.lacksClips && names.some((name) => !name.startsWith("."));
    const deleted = store.deletedFolderNames();
    const candidates = names.filter(
      (name) => !claimed.has(name) && !this.leavingFolders.has(name) && (isLacking || deleted.has(name)),
    );
    const described = await Promise.all(
      candidates.map((name) => readSidecar(join(clipsRoot, name)).catch(() => undefined)),
    );
    const returned = described.filter(
      (clip, index): clip is ClipRecord =>
        clip !== undefined && clip !== "unreadable" && folderNameFor(clip.id) === candidates[index],
    );
    if (returned.length === 0 && !isLacking) return [];
    return store.takeBack(await Promise.all(returned.map(settleInterruptedExport)));
  }

  private async listRoot(): Promise<string[]> {
    this.rootFound = false;
    try {
      const names = await this.listFolder(this.clipsRoot);
      this.rootFound = true;
      return names;
    } catch (error) {
      if (isNodeError(error, "ENOENT")) return [];
      throw error;
    }
  }
}
