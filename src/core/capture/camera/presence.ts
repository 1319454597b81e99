import { appendFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { SourceRange } from "#model/effectiveEdit.ts";

/**
 * When the trader was seen and heard. The camera's files do not tell, as they go on while the camera or the microphone is
 * off or away. So the recorder notes each change at once, beside them, and clips learn of it also after a crash.
 */

export const PRESENCE_FILE = "webcam-presence.txt";

/** A power failure may have cut the last one off. */
const NOTE = /^(\d{13})( seen)?( heard)?$/gm;

export interface Presence {
  seen: boolean;
  heard: boolean;
}

/** Holds until the next note; in epoch milliseconds. */
interface PresenceNote extends Presence {
  sinceMs: number;
}

export function notePresence(folder: string, { sinceMs, seen, heard }: PresenceNote): void {
  try {
    const line = `${Math.round(sinceMs)}${seen ? " seen" : ""}${heard ? " heard" : ""}\n`;
    appendFileSync(join(folder, PRESENCE_FILE), line);
  } catch {
    // Where this cannot be written, no recording can.
  }
}

export const deletePresence = (folder: string): Promise<void> =>
  rm(join(folder, PRESENCE_FILE), { force: true }).catch(() => {});

export async function readPresence(folder: string): Promise<PresenceNote[]> {
  const text = await readFile(join(folder, PRESENCE_FILE), "utf8").catch(() => "");
  // What was recorded without notes counts as seen and heard throughout.
  const notes: PresenceNote[] = [{ sinceMs: 0, seen: true, heard: true }];
  for (const [, since, seen, heard] of text.matchAll(NOTE)) {
    const note = { sinceMs: Number(since), seen: seen !== undefined, heard: heard !== undefined };
    // Later ones were written before the clock was set back, or before a camera was known to have stalled.
    while (notes.at(-1)!.sinceMs >= note.sinceMs) notes.pop();
    notes.push(note);
  }
  return notes;
}

/** Where it is so between two moments, in epoch milliseconds. */
export function stretchesOf(
  notes: readonly PresenceNote[],
  isSo: (presence: Presence) => boolean,
  fromMs: number,
  untilMs: number,
): SourceRange[] {
  const stretches: SourceRange[] = [];
  for (const [index, note] of notes.entries()) {
    const start = Math.max(note.sinceMs, fromMs);
    const end = Math.min(notes[index + 1]?.sinceMs ?? untilMs, untilMs);
    if (!isSo(note) || start >= end) continue;
    const last = stretches.at(-1);
    if (last?.end === start) last.end = end;
    else stretches.push({ start, end });
  }
  return stretches;
}
