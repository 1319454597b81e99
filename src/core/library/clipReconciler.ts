import { EventEmitter } from "node:events";
import { readdir } from "node:fs/promises";
import type { ReconcileReport } from "#contract/desktopApi.ts";
import { type Clock, isNodeError, isoNow, systemClock } from "../common/index.ts";
import { foldersOnceHere, isDeletedFromDisk, noteFolders } from "./diskPresence.ts";
import { followFoundFolders } from "./foundFolders.ts";
import type { ClipStore } from "./store/clipStore.ts";

export interface Reconciliation {
  removedIds: string[];
}

export interface ClipReconcilerOptions {
  listFolder?: (directory: string) => Promise<string[]>;
  clock?: Clock;
}

const FOCUS_INTERVAL_MS = 1500;

/**
 * Keeps the library in step with the Clips folder, where the user can rename or delete a clip's folder at any time. It
 * drops records whose media is gone; it imports nothing and deletes nothing on disk.
 */
export class ClipReconciler extends EventEmitter<{ removed: [ids: string[]] }> {
  private readonly listFolder: (directory: string) => Promise<string[]>;
  private readonly clock: Clock;
  private running: Promise<Reconciliation> | undefined;
  private lastStart = Number.NEGATIVE_INFINITY;
  private judgedSignature: string | undefined;
  private rootFound = false;
  private searchedClipIds: ReadonlySet<string> = new Set();
  private report: ReconcileReport | undefined;

  constructor(
    private readonly store: ClipStore,
    private readonly clipsRoot: string,
    options: ClipReconcilerOptions = {},
  ) {
    super();
    this.listFolder = options.listFolder ?? ((directory) => readdir(directory));
    this.clock = options.clock ?? systemClock;
  }

  /** Compares the library with the disk once; a caller that comes meanwhile gets the same result. */
  run(): Promise<Reconciliation> {
    this.running ??= this.reconcile().finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  /** Called when the main window comes forward. Does nothing when the last comparison began a moment ago. */
  async onFocus(): Promise<Reconciliation | undefined> {
    if (this.running) return this.running;
    return this.clock.now() - this.lastStart < FOCUS_INTERVAL_MS ? undefined : this.run();
  }

  /**
   * To be called once all interrupted recordings are recovered. From then on, records without media may be dropped, but
   * only those that exist now: the footage of later ones may still come, and a dropped clip is never recovered.
   */
  recoveryFinished(): void {
    // When the Clips folder was not found, the drive with the interrupted recordings may have been missing, too.
    if (!this.rootFound) return;
    this.searchedClipIds = new Set(this.store.getClipIds());
    this.judgedSignature = undefined;
  }

  /** What the last comparison found. One before which nothing had changed on the disk does not count. */
  lastReport(): ReconcileReport | undefined {
    return this.report;
  }

  private async reconcile(): Promise<Reconciliation> {
    this.lastStart = this.clock.now();
    const names = await this.listFolders();
    const onceHere = await foldersOnceHere(this.clipsRoot);
    /** True only for what was certainly deleted, and false for what merely cannot be reached now. */
    const confirmGone = (path: string) => isDeletedFromDisk(path, this.clipsRoot, onceHere);
    const paths = this.store.pathsToVerify(this.clipsRoot);
    const gone = await Promise.all(paths.map(confirmGone));
    const present = paths.filter((_, index) => !gone[index]);
    // A clip folder that was made and deleted since the last time shows only in the number of noted folders.
    const signature = JSON.stringify([names.toSorted(), present.toSorted(), onceHere.size]);
    if (signature === this.judgedSignature) return { removedIds: [] };

    const { removedIds } = await this.store.reconcileWithDisk({
      clipsRoot: this.clipsRoot,
      clipFolders: new Set(names),
      presentPaths: new Set(present),
      confirmGone,
      searchedClipIds: this.searchedClipIds,
    });
    this.judgedSignature = signature;

    const claimed = this.store.vaultFolders(this.clipsRoot);
    const unnoted = names.filter((name) => claimed.has(name) && !onceHere.has(name));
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

  /** The names in the Clips folder, after renamed clip folders have got theirs back. */
  private async listFolders(): Promise<string[]> {
    const names = await this.listRoot();
    const here = new Set(names);
    if ([...this.store.vaultFolders(this.clipsRoot).keys()].every((name) => here.has(name))) return names;
    await followFoundFolders(this.store, this.clipsRoot);
    return this.listRoot();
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
