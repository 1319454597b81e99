import type { ClipRecord } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { tradesIn } from "#model/trades.ts";

/** The edit may have changed since the export, which notes what it plays, but in libraries up to schema 4. */
export const playedByExport = (clip: ClipRecord) =>
  clip.lastExport?.segments ?? effectiveEdit(clip).plan?.segments;

/** The trades that the exported video of a merged clip shows, by their ids; null for any other clip. */
export const tradesOfExport = (clip: ClipRecord): string[] | null =>
  clip.merge ? tradesIn(clip, playedByExport(clip) ?? []) : null;
