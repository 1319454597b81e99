import { setImmediate as nextTurn } from "node:timers/promises";

/**
 * The journal's file is JSON. A line for each entry lets one of many years be read and written with pauses for everything
 * else.
 */

const ENTRIES_PER_TURN = 200;
const HEAD_END = '"clips":{';
const END = "}}";

export function* journalText(
  head: object,
  entries: Iterable<readonly [clipId: string, entry: unknown]>,
): Iterable<Buffer> {
  let lines = [JSON.stringify({ ...head, clips: {} }).slice(0, -END.length)];
  let separator = "\n";
  for (const [clipId, entry] of entries) {
    lines.push(separator, JSON.stringify(clipId), ":", JSON.stringify(entry));
    separator = ",\n";
    if (lines.length < 4 * ENTRIES_PER_TURN) continue;
    yield Buffer.from(lines.join(""));
    lines = [];
  }
  yield Buffer.from(`${lines.join("")}\n${END}\n`);
}

/** The content of such a file, or of JSON with other line breaks. */
export async function parseJournal(bytes: Buffer): Promise<unknown> {
  let from = bytes.indexOf("\n") + 1;
  const head = bytes.toString("utf8", 0, from).trimEnd();
  if (!head.endsWith(HEAD_END)) return JSON.parse(bytes.toString("utf8"));
  const clips: Record<string, unknown> = {};
  for (let count = 1; ; count++) {
    const until = bytes.indexOf("\n", from);
    if (until < 0) throw new SyntaxError("The journal is cut off.");
    const line = bytes.toString("utf8", from, until);
    if (line === END) return { ...JSON.parse(head + END), clips };
    Object.assign(clips, JSON.parse(`{${line.replace(/,$/, "")}}`));
    from = until + 1;
    if (count % ENTRIES_PER_TURN === 0) await nextTurn();
  }
}
