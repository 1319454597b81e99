import { EventEmitter } from "node:events";
import { mkdir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { CLOUD_SYNC_STATES, type CloudClipView, type CloudSyncSummary } from "#contract/account/section.ts";
import {
  type Clock,
  describeError,
  isNodeError,
  isoNow,
  type Logger,
  moveFile,
  quarantineFile,
  readFileOrNull,
  SerialQueue,
  sha256Of,
  silentLogger,
  systemClock,
  writeFileAtomic,
} from "#core/common/index.ts";
import { fileBytes } from "#core/library/index.ts";
import type { SecretBox } from "../storage/secretBox.ts";
import { ChangesFile } from "./changesFile.ts";
import {
  type EntryPatch,
  entrySchema,
  flat,
  isRunning,
  type JournalEntry,
  patched,
  type StoredUpload,
  storedEntrySchema,
} from "./entry.ts";
import { journalText, parseJournal } from "./journalText.ts";
import { broughtBack, triedAgain } from "./queueRules.ts";
import { viewOf } from "./view.ts";

const fileSchema = z.object({
  version: z.literal(1),
  /** The account that the journal belongs to. Where none is named, it is that of whoever was signed in last. */
  account_id: z.string().nullish(),
  clips: z.record(z.string(), z.unknown()),
  /** Names this writing to the file of changes. */
  writing: z.string().optional(),
});

const FILE_NAME = "cloud-sync-journal.json";
/** The folder for the journals of other accounts. */
const ASIDE = "cloud-sync";
/** Reading pauses after this many entries, so that the page's requests are not held up. */
const ENTRIES_PER_TURN = 200;

export class JournalWriteError extends Error {
  override readonly name = "JournalWriteError";

  constructor(readonly reason: string) {
    super(`The upload queue could not be saved: ${reason}`);
  }
}

interface Options {
  directory: string;
  /** Whose clips these are; null until somebody has signed in. */
  accountId?: string | null;
  /** Who used the folder before, in case its journal does not say so, and when their queue has stopped writing it. */
  before?: { accountId: string | null; closed: Promise<unknown> };
  secretBox?: SecretBox;
  clock?: Clock;
  logger?: Logger;
}

/**
 * The durable memory of the upload queue. A change replaces its entry with a new object at once, so that a reader can
 * tell by identity whether an entry is still the one it read; the promise of a change settles when it is on disk. The
 * file is that of whoever used this computer last. Those of other accounts are put aside, and wait for their owners.
 */
export class CloudSyncJournal extends EventEmitter<{
  change: [];
  view: [CloudClipView];
  /** What is public of the clip has changed, or is to. */
  post: [clipId: string];
  /** The clip's cloud copy was deleted. */
  gone: [clipId: string];
}> {
  readonly filePath: string;
  private readonly clock: Clock;
  private readonly logger: Logger;
  private readonly entries = new Map<string, JournalEntry>();
  /** The clips that the service was asked to post before this start, without having answered. */
  readonly unanswered = new Set<string>();
  /** The session addresses that could not be sealed, by upload id. They are gone when the application ends. */
  private readonly unsealed = new Map<string, string>();
  private readonly writes = new SerialQueue();
  private nextWrite: Promise<void> | undefined;
  private readonly changes: ChangesFile;
  /** The clips whose entries are not on the disk as they are. */
  private changedIds = new Set<string>();
  private loading: Promise<void> | undefined;
  private file: "unread" | "unreadable" | "known" | "closed" = "unread";
  private writeFailure: JournalWriteError | null = null;
  /** Whose clips the file has; it goes on saying so while nobody is known to have signed in. */
  private owner: string | undefined;

  constructor(private readonly options: Options) {
    super();
    this.filePath = join(options.directory, FILE_NAME);
    this.changes = new ChangesFile(`${this.filePath}.changes`);
    this.clock = options.clock ?? systemClock;
    this.logger = options.logger ?? silentLogger;
  }

  /**
   * Reads the file once; never fails. If another account's journal cannot be put aside now, the next call tries again.
   */
  load(): Promise<void> {
    this.loading ??= this.read().finally(() => {
      if (this.file === "unread") this.loading = undefined;
    });
    return this.loading;
  }

  get(clipId: string): JournalEntry | undefined {
    return this.entries.get(clipId);
  }

  /** As `get`, with a new entry for a clip that has none. */
  of(clipId: string): JournalEntry {
    const common = { clip_id: clipId, updated_at: isoNow(this.clock) };
    return this.entries.get(clipId) ?? entrySchema.parse({ ...common, state: "local_only" });
  }

  all(): JournalEntry[] {
    return [...this.entries.values()];
  }

  /** A paused upload whose clip is gone waits for nobody. */
  summary(hasClip: (clipId: string) => boolean = () => true): CloudSyncSummary {
    const summary = Object.fromEntries(CLOUD_SYNC_STATES.map((state) => [state, 0])) as CloudSyncSummary;
    for (const { state, clip_id } of this.entries.values())
      if (state !== "paused" || hasClip(clip_id)) summary[state]++;
    return { ...summary, total: this.entries.size };
  }

  /** For the diagnostics report. */
  lastError(): string | null {
    const failed = this.all().filter(({ error }) => error);
    const latest = failed.sort((one, other) => other.updated_at.localeCompare(one.updated_at))[0];
    return this.writeFailure?.message ?? latest?.error?.message ?? null;
  }

  async update(clipId: string, patch: EntryPatch): Promise<void> {
    if (this.file === "unread") await this.load();
    const before = this.of(clipId);
    const changed = patched(before, patch);
    if (this.entries.has(clipId) && isDeepStrictEqual(changed, before)) return;
    // What the next start could not read is refused now, while it costs one change and not the whole file.
    const entry = entrySchema.parse(flat({ ...changed, updated_at: isoNow(this.clock) }));
    this.entries.set(clipId, entry);
    await this.changed(before, entry);
  }

  async remove(clipId: string): Promise<void> {
    if (this.file === "unread") await this.load();
    const before = this.of(clipId);
    this.entries.delete(clipId);
    await this.changed(before, this.of(clipId));
  }

  /** The plain address never reaches the disk. */
  async rememberUpload(clipId: string, upload: Omit<StoredUpload, "sealed_session_uri">, sessionUri: string) {
    const sealed_session_uri = (await this.options.secretBox?.seal(sessionUri)) ?? null;
    if (sealed_session_uri === null) this.unsealed.set(upload.upload_id, sessionUri);
    await this.update(clipId, { upload: { ...upload, sealed_session_uri } });
  }

  /** Null when the session cannot be resumed. */
  async sessionUri({ upload_id, sealed_session_uri }: StoredUpload): Promise<string | null> {
    if (sealed_session_uri === null) return this.unsealed.get(upload_id) ?? null;
    return (await this.options.secretBox?.open(sealed_session_uri)) ?? null;
  }

  /** Resolves when every change so far has been written, or has failed to be. What follows stays in memory. */
  close(): Promise<void> {
    return this.writes.run(async () => {
      // The file must be complete without its changes, and a backup may have been copied over it.
      const isOutdated = this.entries.size > 0 && !this.changes.isSpare(await fileBytes(this.filePath));
      if (this.file === "known" && isOutdated) await this.writeWhole().catch(() => {});
      this.file = "closed";
    });
  }

  private changed(before: JournalEntry, entry: JournalEntry): Promise<void> {
    if (before.upload && before.upload.upload_id !== entry.upload?.upload_id)
      this.unsealed.delete(before.upload.upload_id);
    this.changedIds.add(entry.clip_id);
    // Changes that arrive during a write share the next one.
    this.nextWrite ??= this.writes.run(() => this.write());
    const written = this.nextWrite;
    const view = viewOf(entry);
    if (!isDeepStrictEqual(view, { ...viewOf(before), updated_at: view.updated_at })) this.emit("view", view);
    if (!isDeepStrictEqual(postOf(entry), postOf(before))) this.emit("post", entry.clip_id);
    if (before.cloud.cloud_created && !entry.cloud.cloud_created) this.emit("gone", entry.clip_id);
    this.emit("change");
    return written;
  }

  private async read(): Promise<void> {
    const { accountId, before } = this.options;
    await before?.closed;
    this.owner = accountId ?? undefined;
    let stored: Awaited<ReturnType<typeof this.stored>> | undefined;
    try {
      stored = await this.stored();
      const owner = stored && (stored.account_id ?? before?.accountId ?? accountId);
      if (accountId && owner !== accountId) {
        const { directory } = this.options;
        if (owner) await moveJournal(directory, this.folderOf(owner));
        await moveJournal(this.folderOf(accountId), directory);
        stored = await this.stored();
      }
      this.owner ??= stored?.account_id ?? undefined;
      const unreadable: string[] = [];
      const entries: JournalEntry[] = [];
      for (const [clip_id, entry] of Object.entries(stored?.clips ?? {})) {
        if (entries.length % ENTRIES_PER_TURN === 0) await nextTurn();
        const known = storedEntrySchema.safeParse(entry).data;
        if (!known) unreadable.push(clip_id);
        else if (!this.entries.has(clip_id)) {
          const resumed: EntryPatch = {
            // An upload that was running when the application ended begins again.
            ...(isRunning(known) && { state: "queued" }),
            ...triedAgain(known),
          };
          entries.push({ ...patched(known, resumed), clip_id });
          if (known.post_asked !== null) this.unanswered.add(clip_id);
        }
      }
      for (const entry of entries) this.entries.set(entry.clip_id, entry);
      if (unreadable.length > 0) {
        this.logger.warn("cloud_sync_journal_unreadable", { clip_ids: unreadable });
        // The first write moves this file aside, so that the unreadable entries are not lost.
        this.file = "unreadable";
        return;
      }
      const isUnnamed = stored && accountId && !stored.account_id;
      // The first change need not write the file of many years anew.
      if (stored?.writing && !isUnnamed)
        await this.changes.begin(stored.writing, (await stat(this.filePath)).size).catch(() => {});
      this.file = "known";
      // From now on the file names its account.
      if (isUnnamed) await this.write().catch(() => {});
      return;
    } catch (thrown) {
      const error = describeError(thrown);
      if (!(thrown instanceof SyntaxError || thrown instanceof z.ZodError)) {
        this.logger.warn("cloud_sync_journal_unreadable", { error });
        if (stored === undefined) this.file = "unreadable";
        else this.writeFailure = new JournalWriteError(error);
        return;
      }
      const quarantined = (await quarantineFile(this.filePath, this.clock)) !== null;
      this.logger.warn("cloud_sync_journal_corrupt", { error, quarantined });
    }
    this.file = "known";
  }

  private async stored() {
    const bytes = await readFileOrNull(this.filePath);
    const stored = bytes && fileSchema.parse(await parseJournal(bytes));
    const changes = stored ? await this.changes.read(stored.writing) : [];
    if (!stored || changes.length === 0) return stored;
    for (const [clipId, entry] of changes)
      if (entry) stored.clips[clipId] = entry;
      else delete stored.clips[clipId];
    // The next step may put this file aside, and the changes only apply to it here.
    const { clips, ...head } = { ...stored, writing: ChangesFile.newName() };
    await writeFileAtomic(this.filePath, journalText(head, Object.entries(clips)));
    return { ...head, clips };
  }

  private folderOf(accountId: string): string {
    return join(this.options.directory, ASIDE, sha256Of(accountId));
  }

  private async write(): Promise<void> {
    this.nextWrite = undefined;
    if (this.file === "closed") return;
    if (this.file === "unread") throw this.writeFailure;
    const changed = this.changedIds;
    this.changedIds = new Set();
    try {
      if (this.file === "unreadable") await quarantineFile(this.filePath, this.clock);
      this.file = "known";
      if (this.changes.hasRoom)
        await this.changes.add(
          Array.from(changed, (id) => [id, this.entries.has(id) ? flat(this.of(id)) : null]),
        );
      else await this.writeWhole();
      this.writeFailure = null;
    } catch (error) {
      for (const id of changed) this.changedIds.add(id);
      this.writeFailure = new JournalWriteError(describeError(error));
      this.logger.warn("cloud_sync_journal_write_failed", { error: this.writeFailure.reason });
      throw this.writeFailure;
    }
  }

  private async writeWhole(): Promise<void> {
    const writing = ChangesFile.newName();
    const account_id = this.owner;
    const text = journalText({ version: 1, account_id, writing }, flatEntries(this.all()));
    await writeFileAtomic(this.filePath, text);
    await this.changes.begin(writing, (await stat(this.filePath)).size);
  }
}

/** Pauses what the journals of all accounts in this folder still owe, until the trader goes on with it. */
export async function holdBackJournals(directory: string): Promise<void> {
  const aside = await readdir(join(directory, ASIDE)).catch(() => []);
  for (const folder of [directory, ...aside.map((name) => join(directory, ASIDE, name))]) {
    const journal = new CloudSyncJournal({ directory: folder });
    await journal.load();
    const held = journal.all().map((entry) => journal.update(entry.clip_id, broughtBack(entry) ?? {}));
    await Promise.all(held).catch(() => {});
    await journal.close();
  }
}

const postOf = ({ posted, post, take_down, deletion }: JournalEntry) => [
  posted?.posted_video,
  post !== null,
  take_down !== null,
  deletion !== null,
];

function* flatEntries(entries: readonly JournalEntry[]) {
  for (const entry of entries) yield [entry.clip_id, flat(entry)] as const;
}

async function moveJournal(from: string, to: string): Promise<void> {
  await mkdir(to, { recursive: true });
  await moveFile(join(from, FILE_NAME), join(to, FILE_NAME)).catch((error) =>
    isNodeError(error, "ENOENT") ? undefined : Promise.reject(error),
  );
}
