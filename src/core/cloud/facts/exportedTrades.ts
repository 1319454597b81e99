import type { ClipRecord } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { tradesIn } from "#model/trades.ts";

/** In libraries up to schema 4 only the clip's edit tells what the export plays, and that may have changed since. */
export const playedByExport = (clip: ClipRecord) =>
  clip.lastExport?.segments ?? effectiveEdit(clip).plan?.segments;

/** The trades that the exported video of a merged clip shows, by their ids; null for any other clip. */
export const tradesOfExport = (clip: ClipRecord): string[] | null =>
  clip.merge ? tradesIn(clip, playedByExport(clip) ?? []) : null;
