import { randomBytes } from "node:crypto";
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { open, readdir } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { gunzipSync, gzipSync } from "node:zlib";
import { type ClipRecord, cameToBe, type ListedClip, listedClip, newestFirst } from "#model/clip.ts";
import { asNoted, receiptsOf } from "#model/receipts.ts";
import {
  isNodeError,
  type Logger,
  parseJson,
  removeFile,
  writeFileAt,
  writeFileAtomic,
} from "../../common/index.ts";
import { copyJson } from "./copyJson.ts";
import { type FailedReading, StoreFile, type StoreFileOptions } from "./storeFile.ts";

/** All of a clip that grows with its trade. */
type LongLists = Pick<ClipRecord, "segments" | "pnlTimeline" | "levelTimeline" | "markers"> & {
  /** What the last export plays. */
  played?: NonNullable<ClipRecord["lastExport"]>["segments"];
  /** The edit that each account's cloud library has. */
  savedEdits?: Record<string, string | undefined>;
};

/** Where a clip's long lists stand in their file. Until they are written there, `packed` holds them in memory. */
interface StoredLists {
  packed?: Buffer;
  file: string;
  at: number;
  bytes: number;
}

interface StoredClip {
  /** Absent until somebody asks: a file of many years takes its time to be understood. */
  clip?: ListedClip;
  /** The clip as it stands in the file, until somebody has asked. */
  text?: Buffer;
  lists?: StoredLists;
}

/**
 * The beginning of a line: `["id", when it was written, where its long lists are or 0, the clip]`. The clip is null once
 * it has left the library.
 */
const LINE = /^\[("[^"\\]*(?:\\.[^"\\]*)*"),(\d+),(?:0|\["([^"]+)",(\d+),(\d+)\]),(?=[{n])/;
const [USUAL_BEGINNING, LONGEST_BEGINNING] = [200, 1000];
const NEWLINE = 10;
const NO_LISTS = JSON.stringify({ segments: [], markers: [] } satisfies LongLists);
const LISTS_ENDING = ".lists";
const LINES_PER_TURN = 200;
const PIECE_BYTES = 4 * 1024 * 1024;
/** Outdated lines and lists may take so much more room than all others before the files are renewed. */
const SPARE_BYTES = 16 * 1024 * 1024;
const OWNER_ONLY = 0o600;
const GZIP_MARK = 0x1f;

/**
 * The clips on the disk. Each change adds a line, so that it costs the same in a library of any size. The clips' long
 * lists stand in a second file, and are read when somebody asks for a whole clip.
 */
export class ClipFile {
  /** When a clip was last written, in epoch milliseconds. */
  writtenAt = 0;
  /** The clips whose long lists are gone, as when only the other file was restored from a backup. */
  readonly withoutLists: string[] = [];
  private readonly file: StoreFile;
  private accept: (stored: unknown) => ListedClip | undefined = () => undefined;
  private clips = new Map<string, StoredClip>();
  /** Their ids, newest first; absent after a change. */
  private order: readonly string[] | undefined;
  /** The clips whose last change is not on the disk yet. */
  private changed = new Set<string>();
  /** The clips whose records cannot be read. */
  private readonly unreadable: string[] = [];
  /** Lines that cannot be read stand in the file, or others are missing there. */
  private isDamaged = false;
  private end = 0;
  /** The last line, which tells when it was written. By that the file is known again. */
  private ending = Buffer.alloc(0);
  private listsFile: string;
  private listsEnd = 0;
  /** The files with lists, held open: so no virus scanner or backup can lock them. */
  private readonly openLists = new Map<string, number>();
  /** What is not outdated of both files. */
  private neededBytes = 0;

  constructor(
    private readonly path: string,
    logger: Logger,
    options: StoreFileOptions,
  ) {
    const wording = { file: "clip file", content: "clips", entry: "clip record" };
    this.file = new StoreFile(path, wording, logger, options);
    this.listsFile = this.newListsFile();
  }

  /** Finds what was last written of each clip. `accept` reads one, when somebody asks for it or `readAll` comes to it. */
  async load(accept: (stored: unknown) => ListedClip | undefined): Promise<FailedReading | undefined> {
    this.accept = accept;
    const reading = await this.file.readBytes();
    if (reading.type === "missing") return undefined;
    if (reading.type === "failed") return reading;
    const { value: bytes } = reading;
    let [from, count] = [0, 0];
    for (let until = bytes.indexOf(NEWLINE); until >= 0; until = bytes.indexOf(NEWLINE, from)) {
      this.find(bytes, from, until);
      from = until + 1;
      if (++count % LINES_PER_TURN === 0) await nextTurn();
    }
    // What follows the last line break was cut off by a kill or a power cut.
    this.end = from;
    this.ending = endingOf(bytes.subarray(0, from));
    if (this.end === 0 && bytes.length > 0) this.keepOriginal();
    await this.findLists();
    return undefined;
  }

  /** Reads every clip that nobody has asked for yet, with pauses for everything else. */
  async readAll(): Promise<void> {
    let count = 0;
    for (const id of [...this.clips.keys()].reverse()) {
      this.listed(id);
      if (++count % LINES_PER_TURN === 0) await nextTurn();
    }
  }

  /** Takes in the line that stands there. Whatever is kept of each line costs the start of a large library time. */
  private find(bytes: Buffer, from: number, until: number): void {
    const beginningIn = (length: number) =>
      LINE.exec(bytes.toString("latin1", from, Math.min(from + length, until)));
    const [beginning, spelled, writtenAt, file, at, size] =
      beginningIn(USUAL_BEGINNING) ?? beginningIn(LONGEST_BEGINNING) ?? [];
    if (beginning === undefined) {
      this.isDamaged = true;
      this.keepOriginal();
      return;
    }
    const id = JSON.parse(bytes.toString("utf8", from + 1, from + 1 + spelled!.length));
    this.writtenAt = Math.max(this.writtenAt, Number(writtenAt));
    const text = bytes.subarray(from + beginning.length, until - 1);
    // Taken out first, so that the clip that was stored last also stands last.
    this.clips.delete(id);
    if (text.length <= "null".length) return;
    // The same text for all of them: each line's own would keep the line's whole beginning in memory.
    if (file && file !== this.listsFile) this.listsFile = file;
    this.clips.set(id, {
      text,
      ...(file && { lists: { file: this.listsFile, at: Number(at), bytes: Number(size) } }),
    });
  }

  /** Has the next write keep a copy of the file first. */
  keepOriginal(): void {
    this.file.keepOriginal();
  }

  get isUnread(): boolean {
    return this.file.isUnread;
  }

  /** Callers never change what is listed. */
  listed(id: string): ListedClip | undefined {
    const stored = this.clips.get(id);
    if (!stored?.text) return stored?.clip;
    stored.clip = this.accept(parseJson(stored.text) ?? stored.text.toString());
    stored.text = undefined;
    if (!stored.clip) {
      this.clips.delete(id);
      this.unreadable.push(id);
    }
    return stored.clip;
  }

  /** To be called once the records that cannot be read are kept elsewhere: the next start would find them again. */
  dropUnreadable(): void {
    for (const id of this.unreadable.splice(0)) if (!this.clips.has(id)) this.changed.add(id);
  }

  /** Newest first, and each is read when its turn comes. Callers never change what is listed. */
  *newest(): Iterable<ListedClip> {
    // Of the same time, the one that was stored last comes first.
    this.order ??= Array.from(this.clips, ([id, { clip, text }]) => ({
      id,
      time: text ? timeIn(text) : cameToBe(clip!),
    }))
      .reverse()
      .sort((a, b) => newestFirst(a.time, b.time))
      .map(({ id }) => id);
    for (const id of this.order) {
      const clip = this.listed(id);
      if (clip) yield clip;
    }
  }

  get size(): number {
    return this.clips.size;
  }

  /** A copy of the whole record. */
  whole(id: string): ClipRecord | undefined {
    const listed = this.listed(id);
    if (!listed) return undefined;
    const stored = this.clips.get(id)!;
    const clip = copyJson(listed);
    const { lastExport } = clip;
    const { played, savedEdits, ...lists } = this.listsOf(stored);
    return {
      ...clip,
      ...lists,
      ...(lastExport && { lastExport: { ...lastExport, ...(played && { segments: played }) } }),
      ...asNoted(
        receiptsOf(clip).map((receipt) => ({
          ...receipt,
          savedEditFingerprint: savedEdits?.[receipt.accountId],
        })),
      ),
    } as ClipRecord;
  }

  /** Its long lists were stored, and cannot be read. */
  lacksLists(id: string): boolean {
    const lists = this.clips.get(id)?.lists;
    return lists !== undefined && this.readLists(lists) === undefined;
  }

  /** Holds at once in memory; `save` brings it to the disk. */
  put(clip: ClipRecord): void {
    this.clips.set(clip.id, {
      clip: copyJson(listedClip(clip)),
      lists: this.listsToStore(clip, this.clips.get(clip.id)),
    });
    this.order = undefined;
    this.changed.add(clip.id);
  }

  drop(id: string): void {
    if (!this.clips.delete(id)) return;
    this.order = undefined;
    this.changed.add(id);
  }

  /** Completes when every change made so far is on the disk. */
  async save(): Promise<void> {
    if (this.changed.size > 0) await this.file.save(() => this.writeChanges());
    if (this.isDamaged || this.end + this.listsEnd > 2 * this.neededBytes + SPARE_BYTES)
      await this.file.save(() => this.renew()).catch(() => {});
  }

  /** Completes when every write queued so far has ended, well or not. */
  settled(): Promise<void> {
    return this.file.settled();
  }

  private listsToStore(clip: ClipRecord, known: StoredClip | undefined): StoredLists | undefined {
    const text = JSON.stringify(listsIn(clip));
    const isEmpty = text === NO_LISTS;
    const stored = known?.lists && this.readLists(known.lists);
    // Lists that cannot be read at the moment are not replaced by none.
    if (known?.lists && (stored === text || (isEmpty && stored === undefined))) return known.lists;
    if (isEmpty) return undefined;
    const packed = gzipSync(text);
    return { packed, file: "", at: 0, bytes: packed.length };
  }

  private listsOf({ lists }: StoredClip): LongLists {
    return JSON.parse((lists && this.readLists(lists)) ?? NO_LISTS);
  }

  /** Their text; nothing when the file is damaged, or was not restored with the other one. */
  private readLists({ packed, ...place }: StoredLists): string | undefined {
    try {
      return gunzipSync(packed ?? this.readPart(place)).toString();
    } catch {
      return undefined;
    }
  }

  private readPart({ file, at, bytes }: StoredLists): Buffer {
    const part = Buffer.alloc(bytes);
    readSync(this.openLists.get(file)!, part, 0, bytes, at);
    return part;
  }

  private holdLists(file: string): void {
    if (!this.openLists.has(file)) this.openLists.set(file, openSync(join(dirname(this.path), file), "r"));
  }

  private async removeLists(file: string): Promise<void> {
    const held = this.openLists.get(file);
    if (held !== undefined) closeSync(held);
    this.openLists.delete(file);
    await removeFile(join(dirname(this.path), file)).catch(() => {});
  }

  private async writeChanges(): Promise<void> {
    const isOwn = await this.isStillOwn();
    // A backup was copied over it meanwhile. Its last line may be cut off, and the renewal may fail, as on a full disk.
    if (!isOwn) {
      this.isDamaged = true;
      this.beginLists();
      for (const id of this.clips.keys()) this.changed.add(id);
    }
    const { changed } = this;
    const clips = Array.from(changed, (id) => [id, this.clips.get(id)] as const);
    this.changed = new Set();
    try {
      await this.writeLists(
        clips.flatMap(([, stored]) => stored?.lists ?? []).filter(({ packed }) => packed),
      );
      // A clock that was ahead and set back must not make the library older than its folders.
      const writtenAt = Math.max(Date.now(), this.writtenAt);
      const text = clips.map(([id, stored]) => lineOf(id, stored, writtenAt)).join("");
      const lines = Buffer.from(isOwn ? text : `\n${text}`);
      await writeFileAt(this.path, this.end, lines);
      this.end += lines.length;
      if (lines.length > 0) this.ending = endingOf(lines);
      this.writtenAt = writtenAt;
    } catch (error) {
      this.changed = new Set([...changed, ...this.changed]);
      throw error;
    }
  }

  private async isStillOwn(): Promise<boolean> {
    const file = await open(this.path).catch((error) => {
      if (!isNodeError(error, "ENOENT")) throw error;
    });
    if (!file) return this.end === 0;
    const { length } = this.ending;
    const found = Buffer.alloc(length);
    await file.read(found, 0, length, this.end - length).finally(() => file.close());
    return found.equals(this.ending);
  }

  private async writeLists(waiting: readonly StoredLists[]): Promise<void> {
    if (waiting.length === 0) return;
    const packed = Buffer.concat(waiting.map((lists) => lists.packed!));
    if (!(await this.addLists(packed))) {
      // A backup's file has taken its place. Only the one that is held open has the lists that were written since.
      this.beginLists();
      await this.addLists(packed);
    }
    const file = this.listsFile;
    for (const lists of waiting) {
      Object.assign(lists, { file, at: this.listsEnd, packed: undefined });
      this.listsEnd += lists.bytes;
    }
  }

  /** Answers whether they are in the file that is held open. */
  private async addLists(packed: Buffer): Promise<boolean> {
    const [file, at] = [this.listsFile, this.listsEnd];
    await writeFileAt(join(dirname(this.path), file), at, packed);
    this.holdLists(file);
    return this.readPart({ file, at, bytes: packed.length }).equals(packed);
  }

  /** Writes both files anew, without what is outdated. Until then whole clips are read from the old ones. */
  private async renew(): Promise<void> {
    this.isDamaged = false;
    const clips = [...this.clips];
    const listsFile = this.newListsFile();
    try {
      await this.writeChanges();
      const moved = await this.copyLists(clips, listsFile);
      this.holdLists(listsFile);
      const placeOf = (lists: StoredLists) => moved.get(lists) ?? lists;
      const { writtenAt } = this;
      let end = 0;
      let ending = Buffer.alloc(0);
      const content = inBatches(clips, ([id, stored]) =>
        lineOf(id, { ...stored, lists: stored.lists && placeOf(stored.lists) }, writtenAt),
      );
      await writeFileAtomic(
        this.path,
        (function* () {
          for (const lines of content) {
            end += lines.length;
            ending = endingOf(lines);
            yield lines;
          }
        })(),
        OWNER_ONLY,
        `${this.path}.${process.pid}.0.tmp`,
      );
      this.ending = ending;
      for (const [lists, place] of moved) Object.assign(lists, place);
      this.listsFile = listsFile;
      this.listsEnd = [...moved.values()].reduce((sum, { bytes }) => sum + bytes, 0);
      this.end = end;
      this.neededBytes = end + this.listsEnd;
      for (const old of [...this.openLists.keys()]) if (old !== listsFile) await this.removeLists(old);
    } catch (error) {
      // Otherwise every change would try again, and as a rule the disk is full.
      this.neededBytes = this.end + this.listsEnd;
      await this.removeLists(listsFile);
      throw error;
    }
  }

  /** Answers where each clip's lists stand in the new file. */
  private async copyLists(
    clips: readonly (readonly [string, StoredClip])[],
    file: string,
  ): Promise<Map<StoredLists, StoredLists>> {
    const moved = new Map<StoredLists, StoredLists>();
    const folder = dirname(this.path);
    let pieces: Buffer[] = [];
    let [at, written] = [0, 0];
    const write = async () => {
      await writeFileAt(join(folder, file), written, Buffer.concat(pieces));
      [pieces, written] = [[], at];
    };
    for (const [, { lists }] of clips) {
      if (!lists || !this.openLists.has(lists.file)) continue;
      const part = this.readPart(lists);
      // A shorter backup took its place, and the next start asks the clip's folder for it.
      if (part[0] !== GZIP_MARK) continue;
      pieces.push(part);
      moved.set(lists, { file, at, bytes: lists.bytes });
      at += lists.bytes;
      if (at - written > PIECE_BYTES) await write();
    }
    await write();
    return moved;
  }

  private beginLists(): void {
    this.listsFile = this.newListsFile();
    this.listsEnd = 0;
  }

  private newListsFile(): string {
    return `${basename(this.path, extname(this.path))}-${randomBytes(4).toString("hex")}${LISTS_ENDING}`;
  }

  /** Goes on in the newest file of lists, and removes those that a killed renewal has left. */
  private async findLists(): Promise<void> {
    const folder = dirname(this.path);
    const names = await readdir(folder);
    const ends = new Map([[this.listsFile, 0]]);
    for (const { text, lists } of this.clips.values()) {
      this.neededBytes += text!.length + (lists?.bytes ?? 0);
      if (lists) ends.set(lists.file, Math.max(ends.get(lists.file) ?? 0, lists.at + lists.bytes));
    }
    for (const [file, end] of ends) {
      if (names.includes(file))
        await this.file.onceReadable(async () => this.holdLists(file)).catch(() => {});
      const held = this.openLists.get(file);
      const size = held === undefined ? 0 : fstatSync(held).size;
      if (file === this.listsFile) this.listsEnd = Math.max(size, end);
      if (size >= end) continue;
      for (const [id, { lists }] of this.clips)
        if (lists?.file === file && lists.at + lists.bytes > size) this.withoutLists.push(id);
    }
    // They belong to a file of clips that was moved aside.
    if (names.some((name) => name.startsWith(`${basename(this.path)}.`))) return;
    const own = `${basename(this.path, extname(this.path))}-`;
    const left = names.filter(
      (name) => name.startsWith(own) && name.endsWith(LISTS_ENDING) && !ends.has(name),
    );
    await Promise.allSettled(left.map((name) => removeFile(join(folder, name))));
  }
}

const endingOf = (lines: Buffer): Buffer<ArrayBuffer> =>
  Buffer.from(lines.subarray(lines.lastIndexOf(NEWLINE, -2) + 1));

/** `cameToBe` of a clip that is not read yet. Inside a text of the clip, no quote stands without a backslash. */
function timeIn(clip: Buffer): string {
  // Without the first quotation mark, as a search for what begins with a frequent character takes twice as long.
  for (const key of ['mergedAt":"', 'closedAt":"']) {
    const at = clip.indexOf(key);
    if (at >= 0) return clip.toString("latin1", at + key.length, clip.indexOf('"', at + key.length));
  }
  return "";
}

const lineOf = (id: string, stored: StoredClip | undefined, writtenAt: number): string => {
  const { file, at, bytes } = stored?.lists ?? {};
  const beginning = JSON.stringify([id, writtenAt, file ? [file, at, bytes] : 0]).slice(0, -1);
  return `${beginning},${stored?.text ?? JSON.stringify(stored?.clip ?? null)}]\n`;
};

function* inBatches<Item>(items: readonly Item[], textOf: (item: Item) => string): Iterable<Buffer> {
  for (let at = 0; at < items.length; at += LINES_PER_TURN)
    yield Buffer.from(
      items
        .slice(at, at + LINES_PER_TURN)
        .map(textOf)
        .join(""),
    );
}

const listsIn = (clip: ClipRecord): LongLists => ({
  segments: clip.segments,
  pnlTimeline: clip.pnlTimeline,
  levelTimeline: clip.levelTimeline,
  markers: clip.markers,
  played: clip.lastExport?.segments,
  savedEdits:
    clip.cloudProject &&
    Object.fromEntries(
      receiptsOf(clip).map(({ accountId, savedEditFingerprint }) => [accountId, savedEditFingerprint]),
    ),
});
