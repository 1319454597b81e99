import { randomBytes } from "node:crypto";
import { appendFile, readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { parseJson, readFileOrNull, writeFileAtomic } from "#core/common/index.ts";
import { isRecord } from "#model/isRecord.ts";

const OWNER_ONLY = 0o600;
const MIB = 1024 * 1024;
/** How many times the changes may outgrow the file before it is written anew. */
const MAX_GROWTH = 4;

type Entries = Record<string, unknown>;
/** The members of a clip's entry that have changed; none when the entry is gone. */
export type Change = [clipId: string, members?: object];

/**
 * A journal on disk: one file with every entry, and beside it the changes since that was written, one to a line. So a
 * change costs its own size and not that of the library, and a power cut at most the line that was being written.
 */
export class JournalFile {
  /** Names the file of changes. Without one everything is written with the next change. */
  private mark: string | undefined;
  private bytes = { entries: 0, changes: 0 };

  constructor(readonly path: string) {}

  /** The file's content with all its changes, unchecked; null when there is no file. Fails when it cannot be read. */
  async read(): Promise<unknown> {
    const bytes = await readFileOrNull(this.path);
    if (!bytes) return null;
    const stored: unknown = JSON.parse(bytes.toString("utf8"));
    const mark = markOf(stored);
    await this.removeOlderChanges(mark);
    const changes = mark === undefined ? null : await readFileOrNull(this.changesPath(mark));
    const text = changes?.toString("utf8") ?? "";
    this.bytes = { entries: bytes.length, changes: changes?.length ?? 0 };
    // Nothing may follow a line that was cut off.
    this.mark = text === "" || text.endsWith("\n") ? mark : undefined;
    return withChanges(stored, text);
  }

  /** The next change writes a file of its own. */
  startAnew(): void {
    this.mark = undefined;
    this.bytes = { entries: 0, changes: 0 };
  }

  /** Puts everything into the one file that earlier versions know. */
  async close(entries: () => Entries): Promise<void> {
    if (this.bytes.changes > 0) await this.writeAll(entries());
  }

  async write(changes: Change[], entries: () => Entries): Promise<void> {
    const { mark, bytes } = this;
    // Until it has succeeded: a disk that is full may have taken half a line.
    this.mark = undefined;
    if (mark === undefined || bytes.changes > MAX_GROWTH * bytes.entries + MIB)
      return this.writeAll(entries());
    const lines = changes.map((change) => `${JSON.stringify(change)}\n`).join("");
    await appendFile(this.changesPath(mark), lines, { flush: true, mode: OWNER_ONLY });
    bytes.changes += lines.length;
    this.mark = mark;
  }

  private async writeAll(clips: Entries): Promise<void> {
    const changes = randomBytes(4).toString("hex");
    const text = `${JSON.stringify({ version: 1, changes, clips }, null, 2)}\n`;
    await writeFileAtomic(this.path, text);
    this.bytes = { entries: text.length, changes: 0 };
    this.mark = changes;
  }

  private changesPath(mark: string): string {
    return changesPathOf(this.path, mark);
  }

  /** Only now: until the next start the disk may still bring back the file that they belong to. */
  private async removeOlderChanges(mark: string | undefined): Promise<void> {
    const folder = dirname(this.path);
    const [start, end] = changesPathOf(basename(this.path), " ").split(" ") as [string, string];
    const isOlder = (name: string) =>
      name.startsWith(start) && name.endsWith(end) && name !== start + mark + end;
    const older = (await readdir(folder)).filter(isOlder);
    await Promise.all(older.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
  }
}

export const changesPathOf = (path: string, mark: string): string =>
  path.replace(/\.json$/, `-changes-${mark}.jsonl`);

export const markOf = (stored: unknown): string | undefined =>
  isRecord(stored) && /^[0-9a-f]{8}$/.test(`${stored.changes}`) ? `${stored.changes}` : undefined;

/** A line that cannot be read is one that was never finished. */
export function withChanges(stored: unknown, changes: string): unknown {
  if (!isRecord(stored) || !isRecord(stored.clips)) return stored;
  const clips = new Map(Object.entries(stored.clips));
  for (const line of changes.split("\n")) {
    const change = parseJson(line);
    if (!Array.isArray(change)) continue;
    const [clipId, members] = change as Change;
    if (members) clips.set(clipId, { ...(clips.get(clipId) as object | undefined), ...members });
    else clips.delete(clipId);
  }
  return { ...stored, clips: Object.fromEntries(clips) };
}
