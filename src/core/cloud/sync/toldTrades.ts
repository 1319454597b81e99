import type { ClipRecord } from "#model/clip.ts";
import { withOnly } from "#model/trades.ts";
import { tradesOfExport } from "../facts/exportedTrades.ts";
import { heldVideo, type JournalEntry } from "./entry.ts";
import { exportRevision } from "./revisions.ts";

/** The public page tells what the clip's cloud record does, so that tells the trades of one video. */

/** Everybody sees another video of the clip than the one that the cloud has now. */
export const isOtherVideoPublic = (entry: JournalEntry): boolean =>
  entry.posted !== null && entry.posted.posted_video !== heldVideo(entry);

/** The clip with the trades of its exported video. */
export const asInExport = (clip: ClipRecord): ClipRecord => withOnly(clip, tradesOfExport(clip) ?? []);

/** The clip with the trades of the video that the cloud has; undefined where nobody here knows these. */
export function asHeld(clip: ClipRecord, { cloud }: JournalEntry): ClipRecord | undefined {
  const { uploaded_kind, uploaded_export_revision, uploaded_trades } = cloud;
  if (!clip.merge || uploaded_kind === "raw") return clip;
  if (uploaded_trades) return withOnly(clip, uploaded_trades);
  const isLastExport = uploaded_export_revision !== null && uploaded_export_revision === exportRevision(clip);
  return isLastExport ? asInExport(clip) : undefined;
}
