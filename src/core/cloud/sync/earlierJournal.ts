import { mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { moveFile, parseJson, readFileOrNull } from "#core/common/index.ts";
import { isRecord } from "#model/isRecord.ts";

/** The last version kept the changes since its journal was written in a file beside it, one to a line. */
export const changesPathOf = (path: string, mark: unknown): string =>
  path.replace(/\.json$/, `-changes-${/^[0-9a-f]{8}$/.test(`${mark}`) ? mark : "none"}.jsonl`);

/** The journal's content with all such changes, unchecked; null when there is no file. */
export async function readJournalFile(path: string): Promise<unknown> {
  const bytes = await readFileOrNull(path);
  if (!bytes) return null;
  const stored: unknown = JSON.parse(bytes.toString("utf8"));
  if (!isRecord(stored) || !isRecord(stored.clips) || !stored.changes) return stored;
  const clips = new Map(Object.entries(stored.clips));
  const changes = await readFileOrNull(changesPathOf(path, stored.changes));
  for (const line of changes?.toString("utf8").split("\n") ?? []) {
    // A line that cannot be read is one that was never finished.
    const change = parseJson(line);
    if (!Array.isArray(change)) continue;
    const [clipId, members] = change as [string, object?];
    if (members) clips.set(clipId, { ...(clips.get(clipId) as object | undefined), ...members });
    else clips.delete(clipId);
  }
  return { ...stored, clips: Object.fromEntries(clips) };
}

/** A journal moves with all that lies beside it: first its changes, without which it would be an older one. */
export async function moveJournal(from: string, to: string): Promise<void> {
  const names = await readdir(from).catch(() => []);
  const files = names.filter((name) => name.startsWith("cloud-sync-journal")).sort();
  if (files.length > 0) await mkdir(to, { recursive: true });
  for (const name of files) await moveFile(join(from, name), join(to, name));
}
