import { parseJson } from "../../common/index.ts";
import { parseText } from "./storeFile.ts";

/** Texts as long as this are still far from the longest that Node can read. */
const SPLIT_BYTES = 128 * 1024 * 1024;
const [QUOTE, BACKSLASH, COMMA, LIST] = ['"', "\\", ",", "["].map((sign) => sign.charCodeAt(0));
const OPENING = new Set([..."{["].map((sign) => sign.charCodeAt(0)));
const CLOSING = new Set([..."}]"].map((sign) => sign.charCodeAt(0)));
const CLIPS = Buffer.from('"clips"');

/**
 * Reads the state file. Earlier builds kept all clips in it, so that it may be longer than any text can be: then each
 * clip is read by itself, when its turn comes.
 */
export function parseState(bytes: Buffer, splitBytes = SPLIT_BYTES): unknown {
  const list = bytes.length > splitBytes ? findClips(bytes) : undefined;
  if (!list) return parseText(bytes);
  const frame = [bytes.subarray(0, list.start), Buffer.from("[]"), bytes.subarray(list.end)];
  return { ...(parseText(Buffer.concat(frame)) as object), clips: new SplitClips(list.entries) };
}

/** Clips that are read one by one. */
class SplitClips {
  constructor(private readonly entries: readonly Buffer[]) {}

  *fromLast(): Iterable<unknown> {
    for (const entry of this.entries.toReversed()) yield parseJson(entry) ?? entry.toString();
  }
}

/** The stored clips from the last to the first; a value that is no list is given as it is. */
export function clipsFromLast(stored: unknown): Iterable<unknown> {
  if (stored instanceof SplitClips) return stored.fromLast();
  if (stored === undefined || stored === null) return [];
  return Array.isArray(stored) ? stored.toReversed() : [stored];
}

/** Where the list of clips stands in the file, and each of its entries. */
function findClips(bytes: Buffer): { start: number; end: number; entries: Buffer[] } | undefined {
  const entries: Buffer[] = [];
  let [depth, key, start, entry] = [0, false, -1, -1];
  for (let at = 0; at < bytes.length; at += 1) {
    const sign = bytes[at]!;
    const isInList = start >= 0 && depth === 2;
    if (isInList && entry < 0 && sign > 32 && sign !== COMMA && !CLOSING.has(sign)) entry = at;
    if (sign === QUOTE) {
      const from = at;
      at = endOfText(bytes, at);
      if (depth === 1) key = bytes.subarray(from, at + 1).equals(CLIPS);
    } else if (OPENING.has(sign)) {
      depth += 1;
      if (depth === 2 && key && sign === LIST) start = at;
    } else if (isInList && (sign === COMMA || CLOSING.has(sign))) {
      if (entry >= 0) entries.push(bytes.subarray(entry, at));
      entry = -1;
      if (CLOSING.has(sign)) return { start, end: at + 1, entries };
    } else if (CLOSING.has(sign)) {
      depth -= 1;
    }
  }
  return undefined;
}

/** Where the text ends that begins at this quote. */
function endOfText(bytes: Buffer, from: number): number {
  let at = from;
  do {
    at = bytes.indexOf(QUOTE!, at + 1);
    if (at < 0) return bytes.length;
  } while (isEscaped(bytes, at));
  return at;
}

function isEscaped(bytes: Buffer, at: number): boolean {
  let slashes = 0;
  while (bytes[at - 1 - slashes] === BACKSLASH) slashes += 1;
  return slashes % 2 === 1;
}
