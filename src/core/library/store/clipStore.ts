import { join } from "node:path";
import {
  type ClipRecord,
  cameToBe,
  type OpenPosition,
  type OpenTradeSnapshot,
  openPositionSchema,
  openTradeSnapshotSchema,
} from "#model/clip.ts";
import type { GuideSettings } from "#model/guides.ts";
import { isRecord } from "#model/isRecord.ts";
import type { AppSettings } from "#model/settings.ts";
import { consoleLogger, describeError } from "../../common/index.ts";
import { settleInterruptedExport } from "../interruptedExport.ts";
import { copyJson } from "./copyJson.ts";
import {
  confirmClipIsGone,
  type DiskListing,
  looksGone,
  pathsToVerify,
  rootFolderName,
} from "./diskListing.ts";
import { type ClipIdMigration, migrateLegacyClipIds } from "./legacyClips.ts";
import { CLIP_STORE_SCHEMA_VERSION, type LibraryState, StateWriter } from "./stateText.ts";
import { normaliseClips, normaliseDeletedClipIds } from "./storedClips.ts";
import {
  freshSettings,
  normaliseSettings,
  patchSettings,
  type StoreSettingsPatch,
} from "./storedSettings.ts";
import { type FailedReading, StoreFile, type StoreFileOptions } from "./storeFile.ts";

export interface ClipStoreLoadReport {
  /** "recovered": the file could not be read; the store runs on defaults. */
  status: "empty" | "loaded" | "recovered";
  clipCount: number;
  error?: string;
  quarantinePath?: string;
  migratedFrom?: number;
  rejectedClipCount?: number;
  rejectedClipPath?: string;
  interruptedRenderCount?: number;
  clipIdMigration?: ClipIdMigration;
}

export const defaultStatePath = (userDataFolder: string): string =>
  join(userDataFolder, "velmora-state.json");

/**
 * The library: clips, settings, tombstones of deleted clips and the open trade. It lives in memory and writes
 * itself whole after every change. Stored records are never changed, only replaced.
 */
export class ClipStore {
  private readonly file: StoreFile;
  private readonly writer = new StateWriter();
  private state: LibraryState = { settings: freshSettings(), clips: [], deletedClipIds: [] };
  private committedGuides: GuideSettings = this.state.settings.guides;
  private loadReport: ClipStoreLoadReport = { status: "empty", clipCount: 0 };
  private lastWriteError: string | undefined;
  /** When the file was written from which the library was read. */
  private loadedFrom = 0;
  private isTimeNoted = false;
  private withoutEdit: string[] = [];

  constructor(path: string, options: StoreFileOptions = {}) {
    const logger = options.logger ?? consoleLogger("clips");
    this.file = new StoreFile(
      path,
      { file: "state file", content: "clips", entry: "clip record" },
      logger,
      options,
    );
  }

  /** Reads the library once, before anything else uses it. */
  async load(): Promise<ClipStoreLoadReport> {
    this.loadReport = await this.readLibrary();
    return this.getLoadReport();
  }

  /** The library's file could not be opened, so its clips are unknown. */
  get isUnread(): boolean {
    return this.file.isUnread;
  }

  getLoadReport(): ClipStoreLoadReport {
    return copyJson(this.loadReport);
  }

  /** Why the last write failed; nothing once one has succeeded since. */
  getLastWriteError(): string | undefined {
    return this.lastWriteError;
  }

  /** Guides are answered as last written to the disk: one whose dismissal could not be stored is shown again. */
  getSettings(): AppSettings {
    return copyJson({ ...this.state.settings, guides: this.committedGuides });
  }

  /** Completes when every write queued so far has ended, well or not. */
  async settled(): Promise<void> {
    await this.file.settled();
  }

  /** Tries once more to write what could not be written, for example because the disk was full. */
  async close(): Promise<void> {
    await this.settled();
    if (this.lastWriteError) await this.flush();
  }

  /** Newest first, by the time the clip came to be. Only those that are wanted are copied. */
  getClips(isWanted: (clip: ClipRecord) => boolean = () => true): ClipRecord[] {
    return copyJson(this.state.clips.filter(isWanted)).sort((a, b) => {
      const [timeA, timeB] = [cameToBe(a), cameToBe(b)];
      return timeA === timeB ? 0 : timeA < timeB ? 1 : -1;
    });
  }

  getClipIds(): string[] {
    return this.state.clips.map(({ id }) => id);
  }

  getClip(id: string): ClipRecord | undefined {
    return copyJson(this.state.clips.find((clip) => clip.id === id));
  }

  isClipDeleted(id: string): boolean {
    return this.state.deletedClipIds.includes(id);
  }

  /** Neither in the library nor deleted: the clip is back once its folder is found. */
  isClipMissing(id: string): boolean {
    return !this.state.clips.some((clip) => clip.id === id) && !this.isClipDeleted(id);
  }

  /** When the library was last written, in epoch milliseconds. */
  get writtenAt(): number {
    return this.writer.writtenAt || this.loadedFrom;
  }

  /** Whether the clips' folders, or this clip's, know more than the file from which the library was read. */
  isOutdated(folderTime = 0, clipId?: string): boolean {
    const lacksEdit = clipId ? this.withoutEdit.includes(clipId) : this.withoutEdit.length > 0;
    return lacksEdit || folderTime > this.loadedFrom;
  }

  /**
   * Whether the settings folder comes from a backup, and knows nothing of what was done since. Clips on a drive that
   * another computer has used meanwhile look the same.
   */
  isFromBackup(folderTime: number): boolean {
    return this.isTimeNoted && folderTime > this.loadedFrom + CERTAINLY_LATER_MS;
  }

  /** The deleted clips whose folders may still be there. */
  getUnfinishedDeletions(): readonly string[] {
    return this.state.unfinishedDeletions ?? [];
  }

  /** The deleted clip's folder has left. When it is found again, the user has put it back. */
  async finishDeletion(id: string): Promise<void> {
    const deletions = this.getUnfinishedDeletions();
    if (!deletions.includes(id)) return;
    this.state = { ...this.state, unfinishedDeletions: deletions.filter((other) => other !== id) };
    await this.flush();
  }

  /** The trade that was open when the application last ended without closing it. */
  getOpenTrade(): OpenTradeSnapshot | undefined {
    return copyJson(this.state.openTrade);
  }

  /** `position` stays stored after the trade is cleared, until the next session has looked for it on the chart. */
  async setOpenTrade(snapshot: OpenTradeSnapshot, position?: OpenPosition): Promise<void> {
    this.state = { ...this.state, openTrade: copyJson(snapshot), openPosition: copyJson(position) };
    await this.flush();
  }

  async clearOpenTrade(): Promise<void> {
    if (!this.state.openTrade) return;
    const { openTrade: _closed, ...state } = this.state;
    this.state = state;
    await this.flush();
  }

  /** The position that the chart showed last. */
  getOpenPosition(): OpenPosition | undefined {
    return copyJson(this.state.openPosition);
  }

  /** Only the next write removes the position from the disk. */
  forgetOpenPosition(): void {
    const { openPosition: _seen, ...state } = this.state;
    this.state = state;
  }

  async updateSettings(patch: StoreSettingsPatch): Promise<AppSettings> {
    this.state = { ...this.state, settings: patchSettings(this.state.settings, copyJson(patch)) };
    try {
      await this.flush();
    } catch (error) {
      throw new Error(`Velmora could not save your settings: ${describeError(error)}`, { cause: error });
    }
    return this.getSettings();
  }

  /** Stores the record, unless the user deleted that clip. */
  async upsertClip(clip: ClipRecord): Promise<void> {
    if (this.isClipDeleted(clip.id)) return;
    const record = copyJson(clip);
    const { clips } = this.state;
    const index = clips.findIndex(({ id }) => id === record.id);
    this.state = { ...this.state, clips: index < 0 ? [record, ...clips] : clips.with(index, record) };
    await this.flush();
  }

  /** Stores the record of a clip whose folder was found, even if the user had deleted the clip. */
  restoreClip(clip: ClipRecord): Promise<void> {
    const deletedClipIds = this.state.deletedClipIds.filter((id) => id !== clip.id);
    this.state = { ...this.state, deletedClipIds };
    return this.upsertClip(clip);
  }

  /**
   * Removes the record. None with the same id is stored again, unless the clip's folder is put back after it has left,
   * which `finishDeletion` has to tell.
   */
  async removeClip(id: string): Promise<boolean> {
    const clip = this.state.clips.find((candidate) => candidate.id === id);
    if (!clip) return false;
    this.dropClips([id]);
    if (!clip.cloudSource)
      this.state = { ...this.state, unfinishedDeletions: [...this.getUnfinishedDeletions(), id] };
    await this.flush();
    return true;
  }

  /** Takes out the record of a clip that is not on this computer. It may come again from where it was. */
  async forgetClip(id: string): Promise<void> {
    this.state = { ...this.state, clips: this.state.clips.filter((clip) => clip.id !== id) };
    await this.flush();
  }

  /** The paths by which to judge whether clips without a folder directly in the Clips folder still have their media. */
  pathsToVerify(clipsRoot: string): string[] {
    return this.state.clips.flatMap((clip) => pathsToVerify(clip, clipsRoot));
  }

  /** The names of the folders directly in the Clips folder that belong to a clip. */
  vaultFolderNames(clipsRoot: string): Set<string> {
    const names = this.state.clips.flatMap(
      ({ vault }) => (vault && rootFolderName(vault.directory, clipsRoot)) ?? [],
    );
    return new Set(names);
  }

  /** Drops the clips whose media is gone: the listing proposes them, a fresh look at the disk decides. */
  async reconcileWithDisk(listing: DiskListing): Promise<{ removedIds: string[] }> {
    const gone: ClipRecord[] = [];
    for (const clip of this.state.clips.filter((candidate) => looksGone(candidate, listing)))
      if (await confirmClipIsGone(clip, listing)) gone.push(clip);
    // A record that was replaced during the checks may have media now.
    const current = new Set(this.state.clips);
    const removedIds = gone.filter((clip) => current.has(clip)).map(({ id }) => id);
    if (removedIds.length === 0) return { removedIds };
    this.dropClips(removedIds);
    await this.flush();
    return { removedIds };
  }

  /** Queues one write of the state as it is when its turn comes. */
  async flush(): Promise<void> {
    let written = this.state;
    try {
      await this.file.write(() => {
        written = this.state;
        return this.writer.write(written);
      });
      this.committedGuides = written.settings.guides;
      this.lastWriteError = undefined;
    } catch (error) {
      this.lastWriteError = describeError(error);
      throw error;
    }
  }

  private dropClips(ids: readonly string[]): void {
    const dropped = new Set(ids);
    this.state = {
      ...this.state,
      clips: this.state.clips.filter(({ id }) => !dropped.has(id)),
      deletedClipIds: [...new Set([...this.state.deletedClipIds, ...ids])],
    };
  }

  private async readLibrary(): Promise<ClipStoreLoadReport> {
    const reading = await this.file.read();
    if (reading.type === "missing") return { status: "empty", clipCount: 0 };
    if (reading.type === "failed") return recovered(reading);
    const stored = reading.value;
    if (!isRecord(stored))
      return recovered(
        await this.file.quarantine(`${this.file.path} does not contain a Velmora state object.`),
      );

    const version = typeof stored.schemaVersion === "number" ? stored.schemaVersion : 1;
    const settings = normaliseSettings(stored.settings, version);
    const { clips: readable, rejected, withoutEdit } = normaliseClips(stored.clips);
    const {
      clips: moved,
      deletedClipIds,
      changed,
      ...clipIdMigration
    } = await migrateLegacyClipIds(readable, normaliseDeletedClipIds(stored.deletedClipIds));
    const clips = moved.map(settleInterruptedExport);
    const interruptedRenderCount = moved.filter(({ status }) => status === "rendering").length;
    const openTrade = this.readOpenTrade(stored.openTrade);
    const openPosition = openPositionSchema.safeParse(stored.openPosition).data;
    this.state = {
      settings,
      clips,
      deletedClipIds,
      unfinishedDeletions: normaliseDeletedClipIds(stored.unfinishedDeletions),
      ...(openTrade && { openTrade }),
      ...(openPosition && { openPosition }),
    };
    this.committedGuides = settings.guides;

    const report: ClipStoreLoadReport = { status: "loaded", clipCount: clips.length };
    if (interruptedRenderCount > 0) report.interruptedRenderCount = interruptedRenderCount;
    if (changed) {
      report.clipIdMigration = clipIdMigration;
      for (const failure of clipIdMigration.directoryFailures)
        this.file.report(
          `Velmora could not move a clip folder onto its new id (${failure}); the clip still plays from where it is.`,
        );
    }
    if (version !== CLIP_STORE_SCHEMA_VERSION) report.migratedFrom = version;
    // Rejected records must be copied elsewhere before the write below replaces the file that holds them.
    const rejection = rejected.length > 0 ? await this.keepRejected(rejected) : {};
    if (withoutEdit.length > 0) this.file.keepOriginal();
    this.withoutEdit = withoutEdit;
    this.isTimeNoted = stored.writtenAt !== undefined;
    this.loadedFrom = Date.parse(String(stored.writtenAt)) || latestTimeIn(clips) + FOLDER_DELAY_MS;
    if (changed || interruptedRenderCount > 0)
      await this.flush().catch((error) => {
        report.error = describeError(error);
      });
    void this.writer.prepare(clips);
    return { ...report, ...rejection };
  }

  private readOpenTrade(stored: unknown): OpenTradeSnapshot | undefined {
    if (stored === undefined || stored === null) return undefined;
    const snapshot = openTradeSnapshotSchema.safeParse(stored);
    if (!snapshot.success)
      this.file.report(
        `Velmora could not read the open-trade snapshot in ${this.file.path}; ` +
          "a trade recovered from this run will be rebuilt from its capture manifest alone.",
      );
    return snapshot.data;
  }

  private async keepRejected(entries: readonly unknown[]): Promise<Partial<ClipStoreLoadReport>> {
    const { error, path } = await this.file.preserveRejected(entries);
    if (!path) this.state = { ...this.state, unreadableClips: entries };
    return { rejectedClipCount: entries.length, rejectedClipPath: path, error };
  }
}

/** A power cut may have taken the library's last write, but not its folders'. */
const CERTAINLY_LATER_MS = 60_000;

/** Earlier builds wrote a clip's folder so long after the library, at most, but on the slowest disks. */
const FOLDER_DELAY_MS = 10_000;

/** Those builds have not noted when they wrote the library. It was not before the latest time that it tells. */
function latestTimeIn(clips: readonly ClipRecord[]): number {
  const times = clips.flatMap(({ vault, userEdit, lastExport }) => [
    vault?.adoptedAt ?? "",
    userEdit?.updatedAt ?? "",
    lastExport?.completedAt ?? "",
  ]);
  return Date.parse(times.sort().at(-1) || "1970");
}

const recovered = ({ error, quarantinePath }: FailedReading): ClipStoreLoadReport => ({
  status: "recovered",
  clipCount: 0,
  error,
  quarantinePath,
});
