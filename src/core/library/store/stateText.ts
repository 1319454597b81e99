import { setImmediate as nextTurn } from "node:timers/promises";
import type { ClipRecord, OpenPosition, OpenTradeSnapshot } from "#model/clip.ts";
import type { AppSettings } from "#model/settings.ts";

/** The content of the library state file. */
export interface LibraryState {
  settings: AppSettings;
  /** The most recently inserted first. */
  clips: readonly ClipRecord[];
  deletedClipIds: readonly string[];
  /** Deleted clips whose folders may still be there. */
  unfinishedDeletions?: readonly string[];
  openTrade?: OpenTradeSnapshot;
  openPosition?: OpenPosition;
  /** Stored records that could be neither read nor preserved elsewhere; they stay in the file. */
  unreadableClips?: readonly unknown[];
}

export const CLIP_STORE_SCHEMA_VERSION = 4;

const RECORDS_PER_TURN = 50;
const RECORDS_PER_WRITE = 100;
const EMPTY_LIST = '\n  "clips": []';

/**
 * Writes the state as indented JSON. Every record is turned into text once and kept until it is replaced, since
 * each change writes the whole library: callers never change a record that they have handed over.
 */
export class StateWriter {
  /** In epoch milliseconds. */
  writtenAt = 0;
  private readonly written = new WeakMap<ClipRecord, Buffer>();

  write({
    settings,
    clips,
    deletedClipIds,
    unfinishedDeletions,
    openTrade,
    openPosition,
    unreadableClips = [],
  }: LibraryState): Iterable<Buffer> {
    this.writtenAt = Date.now();
    const frame = {
      schemaVersion: CLIP_STORE_SCHEMA_VERSION,
      writtenAt: new Date(this.writtenAt).toISOString(),
      settings,
      clips: [],
      deletedClipIds,
      unfinishedDeletions,
      openTrade,
      openPosition,
    };
    const text = `${JSON.stringify(frame, null, 2)}\n`;
    const [first, ...others] = [
      ...clips.map((clip) => this.recordText(clip)),
      ...unreadableClips.map(entryText),
    ];
    if (!first) return [Buffer.from(text)];
    // Line breaks inside values are escaped, so this is the list itself and no text that looks like it.
    const insertAt = text.indexOf(EMPTY_LIST) + EMPTY_LIST.length - 1;
    return inBatches([
      Buffer.from(text.slice(0, insertAt)),
      first.subarray(1),
      ...others,
      Buffer.from(`\n  ${text.slice(insertAt)}`),
    ]);
  }

  /** Turns the records of a freshly read library into text, a few at a time, so that its first write is quick. */
  async prepare(clips: readonly ClipRecord[]): Promise<void> {
    for (const [index, clip] of clips.entries()) {
      this.recordText(clip);
      if (index % RECORDS_PER_TURN === 0) await nextTurn();
    }
  }

  private recordText(clip: ClipRecord): Buffer {
    const known = this.written.get(clip);
    if (known) return known;
    const text = entryText(clip);
    this.written.set(clip, text);
    return text;
  }
}

/** Joins a few records at a time, as a large library would hold everything else up. A retry iterates it once more. */
const inBatches = (texts: Buffer[]): Iterable<Buffer> => ({
  *[Symbol.iterator]() {
    for (let at = 0; at < texts.length; at += RECORDS_PER_WRITE)
      yield Buffer.concat(texts.slice(at, at + RECORDS_PER_WRITE));
  },
});

/** One entry of the list, with the comma before it. */
function entryText(entry: unknown): Buffer {
  const inList = JSON.stringify([[entry]], null, 2);
  return Buffer.from(`,${inList.slice("[\n  [".length, -"\n  ]\n]".length)}`);
}
