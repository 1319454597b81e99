import type { ClipRecord, MergePart } from "./clip.ts";

/** A clip, or what a merged clip keeps of it. */
type Recorded = Pick<ClipRecord, "closedAt" | "continuesClipId"> &
  (Pick<ClipRecord, "id"> | Pick<MergePart, "clipId">);

/** Each clip of a position shows its whole result so far, so only the last has the one that counts. */
export function lastOfEachPosition<Clip extends Recorded>(clips: readonly Clip[]): Clip[] {
  const oldestFirst = clips.toSorted((a, b) => Date.parse(a.closedAt) - Date.parse(b.closedAt));
  const last = new Map(oldestFirst.map((clip) => [firstClipIdOf(clip), clip]));
  return clips.filter((clip) => last.get(firstClipIdOf(clip)) === clip);
}

/** The clip in which the position was first recorded, whether it is still there or not. */
export const firstClipIdOf = (clip: Recorded): string =>
  clip.continuesClipId ?? ("clipId" in clip ? clip.clipId : clip.id);
