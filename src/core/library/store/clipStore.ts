import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import {
  type ClipRecord,
  type ListedClip,
  type OpenPosition,
  type OpenTradeSnapshot,
  openPositionSchema,
  openTradeSnapshotSchema,
} from "#model/clip.ts";
import type { GuideSettings } from "#model/guides.ts";
import { isRecord } from "#model/isRecord.ts";
import type { AppSettings } from "#model/settings.ts";
import { consoleLogger, describeError } from "../../common/index.ts";
import { isLegacyId } from "../clipIds.ts";
import { settleInterruptedExport } from "../interruptedExport.ts";
import { ClipFile } from "./clipFile.ts";
import { copyJson } from "./copyJson.ts";
import {
  confirmClipIsGone,
  type DiskListing,
  looksGone,
  pathsToVerify,
  rootFolderName,
} from "./diskListing.ts";
import { type ClipIdMigration, migrateLegacyClipIds } from "./legacyClips.ts";
import { withNewerEdit } from "./newerEdit.ts";
import { normaliseDeletedClipIds, readListedClip, readStoredClip } from "./storedClips.ts";
import {
  freshSettings,
  normaliseSettings,
  patchSettings,
  type StoreSettingsPatch,
} from "./storedSettings.ts";
import { StoreFile, type StoreFileOptions } from "./storeFile.ts";

export interface ClipStoreLoadReport {
  /** "recovered": the state file could not be read; the store runs on default settings. */
  status: "empty" | "loaded" | "recovered";
  clipCount: number;
  error?: string;
  quarantinePath?: string;
  migratedFrom?: number;
  rejectedClipCount?: number;
  rejectedClipPath?: string;
  /** Known once the library is whole. */
  interruptedRenderCount?: number;
  clipIdMigration?: ClipIdMigration;
}

export const defaultStatePath = (userDataFolder: string): string =>
  join(userDataFolder, "velmora-state.json");

const pathBeside = (statePath: string, ending: string): string =>
  statePath.replace(/(-state)?(\.json)?$/, ending);

const TRADE_WORDING = { file: "trade file", content: "clips", entry: "open trade" };

/** Up to 4, the state file had the clips and the open trade, too. */
const CLIP_STORE_SCHEMA_VERSION = 5;
const CLIPS_PER_TURN = 20;
/** Without a page, the older clips are read after this time. */
const LONGEST_START_MS = 15_000;
/** What the page gets at first, which is more than any screen shows then. The start waits for no other clips. */
export const FIRST_CLIPS = 100;

/** The content of the state file: all that there is little of. */
interface LibraryState {
  settings: AppSettings;
  deletedClipIds: ReadonlySet<string>;
  /** Deleted clips whose folders may still be there. */
  unfinishedDeletions: readonly string[];
  /** Stored records that could be neither read nor preserved elsewhere; they stay in the file. */
  unreadableClips?: readonly unknown[];
}

/** Written every few seconds of a trade, so it has a file of its own: over the years, many clips are deleted. */
interface OpenTrade {
  openTrade?: OpenTradeSnapshot;
  openPosition?: OpenPosition;
  leftPositions?: readonly OpenPosition[];
}

/**
 * The library: clips, settings, tombstones of deleted clips and the open trade. What every screen needs of it lives in
 * memory, and each change is written at once. Stored records are never changed, only replaced.
 */
export class ClipStore {
  private readonly file: StoreFile;
  private readonly clips: ClipFile;
  private readonly tradeFile: StoreFile;
  private trade: OpenTrade = {};
  private state: LibraryState = {
    settings: freshSettings(),
    deletedClipIds: new Set(),
    unfinishedDeletions: [],
  };
  private committedGuides: GuideSettings = this.state.settings.guides;
  /** Settles when every clip has been read. Whoever asks for all clips sooner has the rest read on the spot. */
  whole: Promise<void> = Promise.resolve();
  isWhole = true;
  /** To be called once the page shows the newest clips: until then, the others would only hold it up. */
  readRest: () => void = () => {};
  private loadReport: ClipStoreLoadReport = { status: "empty", clipCount: 0 };
  private lastWriteError: string | undefined;
  /** When the library that was loaded had been written, in epoch milliseconds. */
  private loadedFrom = 0;
  /** The clips that were read without their edit or their footage, which their folders may tell. */
  private readonly incomplete: string[] = [];
  /** What the state file holds. One that has the clips, too, has to be replaced. */
  private writtenState: LibraryState | undefined = this.state;
  private writtenTrade = this.trade;

  constructor(path: string, options: StoreFileOptions = {}) {
    const logger = options.logger ?? consoleLogger("clips");
    const wording = { file: "state file", content: "clips", entry: "clip record" };
    this.file = new StoreFile(path, wording, logger, options);
    this.clips = new ClipFile(pathBeside(path, "-clips.jsonl"), logger, options);
    this.tradeFile = new StoreFile(pathBeside(path, "-trade.json"), TRADE_WORDING, logger, options);
  }

  /** Reads the library once, before anything else uses it. */
  async load(): Promise<ClipStoreLoadReport> {
    this.loadReport = await this.readLibrary();
    return this.getLoadReport();
  }

  /** A file of the library could not be opened, so nobody knows all its clips. */
  get isUnread(): boolean {
    return this.file.isUnread || this.clips.isUnread;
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
    await Promise.all([this.clips, this.file, this.tradeFile].map((file) => file.settled()));
  }

  /** Tries once more to write what could not be written, for example because the disk was full. */
  async close(): Promise<void> {
    await this.settled();
    if (this.lastWriteError) await this.flush();
  }

  /** What every screen needs of the clips that are wanted, newest first. Callers never change it. */
  listClips(isWanted: (clip: ListedClip) => boolean = () => true): readonly ListedClip[] {
    return [...this.clips.newest()].filter(isWanted);
  }

  /** So many of the newest clips that are wanted. Only what is newer has to be read for that. */
  newestClips(most: number, isWanted: (clip: ListedClip) => boolean = () => true): ListedClip[] {
    const clips: ListedClip[] = [];
    for (const clip of this.clips.newest()) {
      if (isWanted(clip)) clips.push(clip);
      if (clips.length === most) break;
    }
    return clips;
  }

  /** The whole records of the clips that are wanted, newest first: for a few, since the disk is asked for each. */
  getClips(isWanted?: (clip: ListedClip) => boolean): ClipRecord[] {
    return this.listClips(isWanted).map(({ id }) => this.clips.whole(id)!);
  }

  get clipCount(): number {
    return this.clips.size;
  }

  getClipIds(): string[] {
    return this.listClips().map(({ id }) => id);
  }

  /** Callers never change it. */
  getListedClip(id: string): ListedClip | undefined {
    return this.clips.listed(id);
  }

  /** The whole record. Its long lists come from the disk. */
  getClip(id: string): ClipRecord | undefined {
    return this.clips.whole(id);
  }

  /** What grows with the clip's trade is damaged or gone here. The clip's own folder repeats it. */
  lacksLists(id: string): boolean {
    return this.clips.lacksLists(id);
  }

  isClipDeleted(id: string): boolean {
    return this.state.deletedClipIds.has(id);
  }

  /** Neither in the library nor deleted: the clip is back once its folder is found. */
  isClipMissing(id: string): boolean {
    return !this.clips.listed(id) && !this.isClipDeleted(id);
  }

  /** When the library was last written, in epoch milliseconds. */
  get writtenAt(): number {
    return Math.max(this.clips.writtenAt, this.loadedFrom);
  }

  /** Whether the clips' folders, or this clip's, know more than the file from which the library was read. */
  isOutdated(folderTime = 0, clipId?: string): boolean {
    const isIncomplete = clipId ? this.incomplete.includes(clipId) : this.incomplete.length > 0;
    return isIncomplete || folderTime > this.loadedFrom;
  }

  /**
   * Whether the settings folder comes from a backup, and knows nothing of what was done since. `folderTime` is that of
   * this computer's own library: another one that shares the clips is no backup.
   */
  isFromBackup(folderTime: number): boolean {
    return this.loadedFrom > 0 && folderTime > this.loadedFrom + CERTAINLY_LATER_MS;
  }

  /** The deleted clips whose folders may still be there. */
  getUnfinishedDeletions(): readonly string[] {
    return this.state.unfinishedDeletions;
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
    return copyJson(this.trade.openTrade);
  }

  /** `position` stays stored after the trade is cleared, until the next session has looked for it on the chart. */
  async setOpenTrade(
    snapshot: OpenTradeSnapshot,
    position?: OpenPosition,
    leftPositions?: readonly OpenPosition[],
  ): Promise<void> {
    this.trade = copyJson({ openTrade: snapshot, openPosition: position, leftPositions });
    await this.flush();
  }

  async clearOpenTrade(): Promise<void> {
    if (!this.trade.openTrade) return;
    this.trade = { ...this.trade, openTrade: undefined };
    await this.flush();
  }

  /** The position that the chart showed last. */
  getOpenPosition(): OpenPosition | undefined {
    return copyJson(this.trade.openPosition);
  }

  /** The positions on other charts that were open when the trader turned to that one. */
  getLeftPositions(): readonly OpenPosition[] {
    return copyJson(this.trade.leftPositions ?? []);
  }

  /** Only the next write removes the position from the disk. */
  forgetOpenPosition(): void {
    this.trade = { ...this.trade, openPosition: undefined };
  }

  async updateSettings(patch: StoreSettingsPatch): Promise<AppSettings> {
    const settings = patchSettings(this.state.settings, copyJson(patch));
    // Each export tells its settings again.
    if (!isDeepStrictEqual(settings, this.state.settings)) this.state = { ...this.state, settings };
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
    this.clips.put(clip);
    await this.flush();
  }

  /** Takes in a clip whose folder was found, even if the user had deleted it. `flush` writes it. */
  restoreClip(clip: ClipRecord): void {
    if (this.isClipDeleted(clip.id)) {
      const deletedClipIds = new Set(this.state.deletedClipIds);
      deletedClipIds.delete(clip.id);
      this.state = { ...this.state, deletedClipIds };
    }
    this.clips.put(clip);
  }

  /**
   * Removes the record. None with the same id is stored again, unless the clip's folder is put back after it has left,
   * which `finishDeletion` has to tell.
   */
  async removeClip(id: string): Promise<boolean> {
    const clip = this.clips.listed(id);
    if (!clip) return false;
    this.dropClips([id]);
    // Also a download goes to the trash by way of the Clips folder.
    if (!clip.cloudSource || clip.cloudSource.isAway || clip.rawPath)
      this.state = { ...this.state, unfinishedDeletions: [...this.getUnfinishedDeletions(), id] };
    await this.flush();
    return true;
  }

  /** Takes out the record of a clip that is not on this computer. It may come again from where it was. */
  async forgetClip(id: string): Promise<void> {
    this.clips.drop(id);
    await this.flush();
  }

  /** The paths by which to judge whether clips without a folder directly in the Clips folder still have their media. */
  pathsToVerify(clipsRoot: string): string[] {
    return this.listClips().flatMap((clip) => pathsToVerify(this.withPaths(clip), clipsRoot));
  }

  /** The folders directly in the Clips folder that belong to a clip, by their names. */
  vaultFolders(clipsRoot: string): Map<string, ListedClip> {
    return new Map(
      this.listClips().flatMap((clip) => {
        const name = clip.vault && rootFolderName(clip.vault.directory, clipsRoot);
        return name ? [[name, clip]] : [];
      }),
    );
  }

  /** Drops the clips whose media is gone: the listing proposes them, a fresh look at the disk decides. */
  async reconcileWithDisk(listing: DiskListing): Promise<{ removedIds: string[] }> {
    const gone: ListedClip[] = [];
    for (const clip of this.listClips()) {
      const judged = this.withPaths(clip);
      if (looksGone(judged, listing) && (await confirmClipIsGone(judged, listing))) gone.push(clip);
    }
    // A record that was replaced during the checks may have media now.
    const removedIds = gone.filter((clip) => this.clips.listed(clip.id) === clip).map(({ id }) => id);
    if (removedIds.length === 0) return { removedIds };
    this.dropClips(removedIds);
    await this.flush();
    return { removedIds };
  }

  /** Writes what has changed. The clips come first: the state file may be the only one that has them yet. */
  async flush(): Promise<void> {
    try {
      await this.clips.save();
      if (this.trade !== this.writtenTrade) await this.writeTrade();
      if (this.state !== this.writtenState) await this.writeState();
      this.lastWriteError = undefined;
    } catch (error) {
      this.lastWriteError = describeError(error);
      throw error;
    }
  }

  private async writeTrade(): Promise<void> {
    let written = this.trade;
    await this.tradeFile.write(() => {
      written = this.trade;
      return `${JSON.stringify(written, null, 2)}\n`;
    });
    this.writtenTrade = written;
  }

  private async writeState(): Promise<void> {
    let written = this.state;
    await this.file.write(() => {
      written = this.state;
      const content = {
        schemaVersion: CLIP_STORE_SCHEMA_VERSION,
        ...written,
        deletedClipIds: [...written.deletedClipIds],
      };
      return `${JSON.stringify(content, null, 2)}\n`;
    });
    this.committedGuides = written.settings.guides;
    this.writtenState = written;
  }

  private dropClips(ids: readonly string[]): void {
    for (const id of ids) this.clips.drop(id);
    this.state = { ...this.state, deletedClipIds: new Set([...this.state.deletedClipIds, ...ids]) };
  }

  /** A clip in a folder of its own is judged by that, any other by its fragments. */
  private withPaths(clip: ListedClip): ClipRecord {
    return clip.vault || clip.cloudSource
      ? { ...clip, segments: [], markers: [] }
      : this.clips.whole(clip.id)!;
  }

  private async readLibrary(): Promise<ClipStoreLoadReport> {
    const rejected: unknown[] = [];
    const unread = await this.clips.load((stored) => {
      const clip = readListedClip(stored);
      if (!clip) rejected.push(stored);
      else if (isRecord(stored) && stored.userEdit && !clip.userEdit) {
        this.incomplete.push(clip.id);
        this.clips.keepOriginal();
      }
      return clip;
    });
    this.incomplete.push(...this.clips.withoutLists.filter((id) => this.clips.listed(id)?.vault));
    this.loadedFrom = this.clips.writtenAt;

    const trade = await this.tradeFile.readJson();
    if (trade.type === "read" && isRecord(trade.value))
      this.trade = this.writtenTrade = this.readTrade(trade.value, this.tradeFile);
    const report = await this.readState(rejected);
    if (this.clips.size > FIRST_CLIPS && this.state === this.writtenState) {
      const shown = this.newestClips(FIRST_CLIPS);
      this.settle(shown, report);
      this.isWhole = false;
      const begun = new Promise<void>((begin) => {
        this.readRest = begin;
        setTimeout(begin, LONGEST_START_MS);
      });
      this.whole = begun.then(async () => {
        await this.readOn(rejected, report, new Set(shown.map(({ id }) => id)));
        this.isWhole = true;
      });
    } else {
      await this.readOn(rejected, report);
    }
    report.clipCount = this.clips.size;
    if (report.status === "empty" && report.clipCount > 0) report.status = "loaded";
    return unread ? { ...report, error: unread.error } : report;
  }

  /** Reads the clips that nobody has asked for yet, and notes on the report what is wrong with them. */
  private async readOn(
    rejected: unknown[],
    report: ClipStoreLoadReport,
    /** They are on the screen already, and may be exported by now. */
    shown: ReadonlySet<string> = new Set(),
  ): Promise<void> {
    await this.clips.readAll();
    const older = this.listClips(({ id }) => !shown.has(id));
    this.settle(older, report);
    // No folder tells more of these, so the next start need not look for it.
    for (const clip of this.incomplete.map((id) => this.clips.whole(id)))
      if (clip && !clip.vault) this.clips.put(clip);
    // Rejected records must be copied elsewhere before the write below replaces the file that holds them.
    if (rejected.length > 0) Object.assign(report, await this.keepRejected(rejected));
    if (report.rejectedClipPath) this.clips.dropUnreadable();
    await this.flush().catch((error) => {
      report.error = describeError(error);
    });
  }

  private settle(clips: readonly ListedClip[], report: ClipStoreLoadReport): void {
    // A clip whose long lists are gone is settled once its folder has given them back.
    const interrupted = clips.filter(
      ({ id, status, vault }) => status === "rendering" && !(vault && this.lacksLists(id)),
    );
    for (const { id } of interrupted) this.clips.put(settleInterruptedExport(this.clips.whole(id)!));
    if (interrupted.length > 0)
      report.interruptedRenderCount = (report.interruptedRenderCount ?? 0) + interrupted.length;
  }

  private async readState(rejected: unknown[]): Promise<ClipStoreLoadReport> {
    const reading = await this.file.readJson();
    if (reading.type === "missing") return { status: "empty", clipCount: 0 };
    const stored = reading.type === "read" ? reading.value : undefined;
    if (!isRecord(stored)) {
      const { error, quarantinePath } =
        reading.type === "failed"
          ? reading
          : await this.file.quarantine(`${this.file.path} does not contain a Velmora state object.`);
      return { status: "recovered", clipCount: 0, error, quarantinePath };
    }

    const report: ClipStoreLoadReport = { status: "loaded", clipCount: 0 };
    const version = typeof stored.schemaVersion === "number" ? stored.schemaVersion : 1;
    if (version !== CLIP_STORE_SCHEMA_VERSION) report.migratedFrom = version;
    const settings = normaliseSettings(stored.settings, version);
    const deletedClipIds = normaliseDeletedClipIds(stored.deletedClipIds);
    this.state = {
      settings,
      deletedClipIds: new Set(deletedClipIds),
      unfinishedDeletions: normaliseDeletedClipIds(stored.unfinishedDeletions),
    };
    this.committedGuides = settings.guides;
    if (stored.clips !== undefined) await this.takeOver(stored, report, rejected);
    else this.writtenState = this.state;
    for (const id of this.state.deletedClipIds) this.clips.drop(id);
    return report;
  }

  /** Takes the clips and the open trade over from a state file up to schema 4, which a backup may have brought back. */
  private async takeOver(
    stored: Record<string, unknown>,
    report: ClipStoreLoadReport,
    rejected: unknown[],
  ): Promise<void> {
    if (stored.openTrade) this.trade = this.readTrade(stored, this.file);
    const legacy: ClipRecord[] = [];
    let [count, latestTime] = [0, ""];
    // A value that is no list is kept with what cannot be read.
    for (const entry of [stored.clips ?? []].flat().reverse()) {
      const clip = readStoredClip(entry);
      if (clip) latestTime = [latestTime, ...timesOf(clip)].sort().at(-1)!;
      if (!clip) rejected.unshift(entry);
      else if (isLegacyId(clip.id)) legacy.unshift(clip);
      else this.clips.put(withNewerEdit(clip, this.clips.listed(clip.id)));
      if (clip && !clip.userEdit && isRecord(entry) && entry.userEdit) this.incomplete.push(clip.id);
      if (++count % CLIPS_PER_TURN === 0) await nextTurn();
    }
    const { clips, deletedClipIds, changed, ...migration } = await migrateLegacyClipIds(
      legacy,
      [...this.state.deletedClipIds],
      this.listClips(),
    );
    for (const clip of clips.reverse()) this.clips.put(clip);
    this.state = { ...this.state, deletedClipIds: new Set(deletedClipIds) };
    if (changed) {
      report.clipIdMigration = migration;
      for (const failure of migration.directoryFailures)
        this.file.report(
          `Velmora could not move a clip folder onto its new id (${failure}); the clip still plays from where it is.`,
        );
    }
    if (this.incomplete.length > 0) this.file.keepOriginal();
    // The file does not say when it was written. It may have been copied over a newer library, which is beside it.
    this.loadedFrom = Date.parse(latestTime || "1970") + FOLDER_DELAY_MS;
  }

  private readTrade(stored: Record<string, unknown>, file: StoreFile): OpenTrade {
    const snapshot = openTradeSnapshotSchema.nullish().safeParse(stored.openTrade);
    if (!snapshot.success)
      file.report(
        `Velmora could not read the open-trade snapshot in ${file.path}; ` +
          "a trade recovered from this run will be rebuilt from its capture manifest alone.",
      );
    return {
      openTrade: snapshot.data ?? undefined,
      openPosition: openPositionSchema.safeParse(stored.openPosition).data,
      leftPositions: openPositionSchema.array().safeParse(stored.leftPositions).data,
    };
  }

  private async keepRejected(entries: readonly unknown[]): Promise<Partial<ClipStoreLoadReport>> {
    const { error, path } = await this.file.preserveRejected(entries);
    if (!path) this.state = { ...this.state, unreadableClips: entries };
    return { rejectedClipCount: entries.length, rejectedClipPath: path, error };
  }
}

/** A power cut may have taken the library's last write, but not its folders'. */
const CERTAINLY_LATER_MS = 60_000;

/** A clip's folder was written at most this long after such a file, except on the slowest disks. */
const FOLDER_DELAY_MS = 10_000;

/** The library was not written before these. */
const timesOf = ({ vault, userEdit, lastExport }: ListedClip): string[] => [
  vault?.adoptedAt ?? "",
  userEdit?.updatedAt ?? "",
  lastExport?.completedAt ?? "",
];
