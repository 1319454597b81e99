import { EventEmitter } from "node:events";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { CLOUD_SYNC_STATES, type CloudClipView, type CloudSyncSummary } from "#contract/account/section.ts";
import {
  type Clock,
  describeError,
  isoNow,
  Lane,
  type Logger,
  quarantineFile,
  silentLogger,
  systemClock,
} from "#core/common/index.ts";
import type { SecretBox } from "../storage/secretBox.ts";
import {
  type EntryPatch,
  emptyEntry,
  entrySchema,
  forEarlierVersions,
  isRunning,
  type JournalEntry,
  type StoredUpload,
  storedEntrySchema,
} from "./entry.ts";
import { type Change, JournalFile } from "./journalFile.ts";
import { mayPass, stopped } from "./queueRules.ts";
import { viewOf } from "./view.ts";

export const CLOUD_SYNC_JOURNAL_FILE = "cloud-sync-journal.json";
const fileSchema = z.object({ version: z.literal(1), clips: z.record(z.string(), z.unknown()) });

export class JournalWriteError extends Error {
  override readonly name = "JournalWriteError";

  constructor(readonly reason: string) {
    super(`The upload queue could not be saved: ${reason}`);
  }
}

/**
 * The durable memory of the upload queue. A change replaces its entry with a new object at once, so that a reader can
 * tell by identity whether an entry is still the one it read; the promise of a change settles when it is on disk.
 */
export class CloudSyncJournal extends EventEmitter<{ view: [CloudClipView] }> {
  readonly filePath: string;
  private readonly secretBox: SecretBox | undefined;
  private readonly clock: Clock;
  private readonly logger: Logger;
  private readonly disk: JournalFile;
  private readonly entries = new Map<string, JournalEntry>();
  /** The entries as the disk has them. */
  private saved: ReadonlyMap<string, JournalEntry> = new Map();
  private readonly unsaved = new Set<string>();
  /** By upload id, for as long as the application runs. */
  private readonly unsealed = new Map<string, string>();
  private readonly writes = new Lane();
  private nextWrite: Promise<void> | undefined;
  private loading: Promise<void> | undefined;
  private file: "unread" | "unreadable" | "known" = "unread";
  private writeFailure: JournalWriteError | null = null;
  private isLost = false;

  constructor(options: { directory: string; secretBox?: SecretBox; clock?: Clock; logger?: Logger }) {
    super();
    this.filePath = join(options.directory, CLOUD_SYNC_JOURNAL_FILE);
    this.disk = new JournalFile(this.filePath);
    this.secretBox = options.secretBox;
    this.clock = options.clock ?? systemClock;
    this.logger = options.logger ?? silentLogger;
  }

  /** Reads the file once; never fails. */
  load(): Promise<void> {
    this.loading ??= this.read();
    return this.loading;
  }

  get(clipId: string): JournalEntry | undefined {
    return this.entries.get(clipId);
  }

  /** As `get`, with a new entry for a clip that has none. */
  of(clipId: string): JournalEntry {
    return this.entries.get(clipId) ?? emptyEntry(clipId, isoNow(this.clock));
  }

  all(): JournalEntry[] {
    return [...this.entries.values()];
  }

  summary(): CloudSyncSummary {
    const summary = Object.fromEntries(CLOUD_SYNC_STATES.map((state) => [state, 0])) as CloudSyncSummary;
    for (const { state } of this.entries.values()) summary[state]++;
    return { ...summary, total: this.entries.size };
  }

  /** For the diagnostics report. */
  lastError(): string | null {
    const failed = this.all().filter(({ error }) => error);
    const latest = failed.sort((one, other) => other.updated_at.localeCompare(one.updated_at))[0];
    return this.writeFailure?.message ?? latest?.error?.message ?? null;
  }

  /** Whether the file held entries that could not be read, which is answered once. */
  async takeLoss(): Promise<boolean> {
    await this.load();
    const { isLost } = this;
    this.isLost = false;
    return isLost;
  }

  async update(clipId: string, patch: EntryPatch): Promise<void> {
    if (this.file === "unread") await this.load();
    const before = this.of(clipId);
    const given = Object.entries(patch).filter(([, value]) => value !== undefined);
    // What the next start could not read is refused now, while it costs one change and not the whole file.
    const entry = entrySchema.parse({
      ...before,
      ...Object.fromEntries(given),
      updated_at: isoNow(this.clock),
    });
    this.entries.set(clipId, entry);
    await this.changed(before, entry);
  }

  /** Storage knows how far a transfer came, so the file is not written again for that alone. */
  noteProgress(clipId: string, bytes_sent: number, bytes_total: number): void {
    const before = this.of(clipId);
    const entry = { ...before, bytes_sent, bytes_total, updated_at: isoNow(this.clock) };
    this.entries.set(clipId, entry);
    this.tell(before, entry);
  }

  async remove(clipId: string): Promise<void> {
    if (this.file === "unread") await this.load();
    const before = this.of(clipId);
    this.entries.delete(clipId);
    await this.changed(before, this.of(clipId));
  }

  /** The plain address never reaches the disk. */
  async rememberUpload(clipId: string, upload: Omit<StoredUpload, "sealed_session_uri">, sessionUri: string) {
    const sealed_session_uri = (await this.secretBox?.seal(sessionUri)) ?? null;
    if (sealed_session_uri === null) this.unsealed.set(upload.upload_id, sessionUri);
    await this.update(clipId, { upload: { ...upload, sealed_session_uri } });
  }

  /** Null when the session cannot be resumed. */
  async sessionUri({ upload_id, sealed_session_uri }: StoredUpload): Promise<string | null> {
    if (sealed_session_uri === null) return this.unsealed.get(upload_id) ?? null;
    return (await this.secretBox?.open(sealed_session_uri)) ?? null;
  }

  /** The application ends: resolves when every change so far has been written, or has failed to be. */
  close(): Promise<void> {
    return this.writes.run(() => this.disk.close(() => contentOf(this.entries)).catch(() => {}));
  }

  private changed(before: JournalEntry, entry: JournalEntry): Promise<void> {
    if (before.upload && before.upload.upload_id !== entry.upload?.upload_id)
      this.unsealed.delete(before.upload.upload_id);
    this.unsaved.add(entry.clip_id);
    // Changes that arrive during a write share the next one.
    this.nextWrite ??= this.writes.run(() => this.write());
    const written = this.nextWrite;
    this.tell(before, entry);
    return written;
  }

  private tell(before: JournalEntry, entry: JournalEntry): void {
    const view = viewOf(entry);
    if (!isDeepStrictEqual(view, { ...viewOf(before), updated_at: view.updated_at })) this.emit("view", view);
  }

  private async read(): Promise<void> {
    try {
      const { clips } = fileSchema.parse((await this.disk.read()) ?? { version: 1, clips: {} });
      const unreadable: string[] = [];
      for (const [clip_id, stored] of Object.entries(clips)) {
        const entry = storedEntrySchema.safeParse(stored).data;
        if (entry) this.entries.set(clip_id, { ...afterStart(entry), clip_id });
        else unreadable.push(clip_id);
      }
      this.saved = new Map(this.entries);
      if (unreadable.length > 0) {
        this.isLost = true;
        this.logger.warn("cloud_sync_journal_unreadable", { clip_ids: unreadable });
        // The first write moves the file aside, which holds them still.
        this.disk.startAnew();
        this.file = "unreadable";
        return;
      }
    } catch (thrown) {
      this.isLost = true;
      const error = describeError(thrown);
      if (!(thrown instanceof SyntaxError || thrown instanceof z.ZodError)) {
        this.logger.warn("cloud_sync_journal_unreadable", { error });
        this.file = "unreadable";
        return;
      }
      const quarantined = (await quarantineFile(this.filePath, this.clock)) !== null;
      this.logger.warn("cloud_sync_journal_corrupt", { error, quarantined });
    }
    this.file = "known";
  }

  private async write(): Promise<void> {
    this.nextWrite = undefined;
    const entries = new Map(this.entries);
    const changes = [...this.unsaved].map((clipId): Change => [clipId, this.changesOf(clipId)]);
    this.unsaved.clear();
    try {
      if (this.file === "unreadable") await quarantineFile(this.filePath, this.clock);
      this.file = "known";
      await this.disk.write(changes, () => contentOf(entries));
      this.saved = entries;
      this.writeFailure = null;
    } catch (error) {
      this.writeFailure = new JournalWriteError(describeError(error));
      this.logger.warn("cloud_sync_journal_write_failed", { error: this.writeFailure.reason });
      throw this.writeFailure;
    }
  }

  private changesOf(clipId: string): object | undefined {
    const entry = this.entries.get(clipId);
    const saved: Partial<JournalEntry> = this.saved.get(clipId) ?? {};
    const isChanged = ([name, value]: [string, unknown]) =>
      !isDeepStrictEqual(value, saved[name as keyof JournalEntry]);
    return entry && Object.fromEntries(Object.entries(entry).filter(isChanged));
  }
}

const contentOf = (entries: ReadonlyMap<string, JournalEntry>) =>
  Object.fromEntries([...entries].map(([clipId, entry]) => [clipId, forEarlierVersions(entry)]));

/** Nothing is in flight now. What was given up although it can pass, such as a full account, has another chance. */
const afterStart = (entry: JournalEntry): JournalEntry => ({
  ...entry,
  ...(isRunning(entry) && stopped(entry)),
  ...(entry.error && mayPass(entry.error) && { attempts: 0 }),
});
