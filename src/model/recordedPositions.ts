import type { ClipRecord } from "./clip.ts";

/** Each clip of a position shows its whole result so far, so only the last has the one that counts. */
export function lastOfEachPosition(clips: readonly ClipRecord[]): ClipRecord[] {
  const oldestFirst = clips.toSorted((a, b) => Date.parse(a.closedAt) - Date.parse(b.closedAt));
  const last = new Map(oldestFirst.map((clip) => [firstClipIdOf(clip), clip]));
  return clips.filter((clip) => last.get(firstClipIdOf(clip)) === clip);
}

/** The clip in which the position was first recorded, whether it is still there or not. */
export const firstClipIdOf = ({ id, continuesClipId }: ClipRecord): string => continuesClipId ?? id;
