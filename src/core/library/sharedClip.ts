import type { ClipRecord } from "#model/clip.ts";
import { exportNamesOf } from "#model/exporting/exportName.ts";
import { withVoice } from "#model/exporting/voice.ts";
import { renamedTo } from "#model/instruments.ts";
import { renamedAt, withLatestTickers } from "#model/trades.ts";
import { markOfThisComputer } from "../common/index.ts";
import { withoutExport } from "./interruptedExport.ts";
import { newerEdit } from "./store/newerEdit.ts";

/** A clip whose folder computers share, as by a sync program. Each may have changed it without knowing of the others. */

/** The clip with the fields that are changed here, and a note by which the other computers know. */
export function changedHere(clip: ClipRecord, fields: Partial<ClipRecord> = {}): ClipRecord {
  const changed = { ...clip, ...fields };
  if (!changed.vault) return changed;
  const own = markOfThisComputer();
  const changes = clip.vault?.changes;
  const changedAt = Math.max(Date.now(), (changes?.[own] ?? 0) + 1);
  return { ...changed, vault: { ...changed.vault, changes: { ...changes, [own]: changedAt } } };
}

/** Whether another computer is still merging the clip, or has seen only a part of what this one has recorded. */
export const isPartOf = (known: ClipRecord | undefined, { merge, rawPath, segments }: ClipRecord): boolean =>
  merge ? !rawPath : segments.length < (known?.segments.length ?? 0);

/**
 * The clip as another computer has described it. Where that one did not know all that was changed here, the newest edit, ticker
 * and export count, and a voice that was left out stays out: `isUntold` says that the folder lacks some of that.
 */
export function asDescribed(
  described: ClipRecord,
  known: ClipRecord,
): { clip: ClipRecord; isUntold: boolean } {
  const [theirs, ours] = [described.vault?.changes ?? {}, known.vault?.changes];
  const hasSeenAll = ours && Object.entries(ours).every(([computer, at]) => (theirs[computer] ?? 0) >= at);
  const untold = hasSeenAll ? {} : laterFacts(known, described);
  const { isFound, awaitsExport, status, renderRevision, failureReason, hasGaps } = known;
  const clip = { ...withoutExport(described), ...untold, isFound, awaitsExport };
  const changes = { ...theirs };
  for (const [computer, at] of Object.entries(ours ?? {}))
    changes[computer] = Math.max(at, changes[computer] ?? 0);
  if (clip.vault) clip.vault = { ...clip.vault, changes };
  // Fragments that have not come there yet are lost there alone. The preview that lacks them is joined anew.
  if (clip.lostFootage && !known.lostFootage && clip.segments.length > 0)
    Object.assign(clip, { lostFootage: undefined, lostAmongBytes: undefined, rawPath: undefined, hasGaps });
  // An export that is being made here goes on.
  if (status === "rendering") Object.assign(clip, { status, renderRevision, failureReason });
  return { clip, isUntold: Object.keys(untold).length > 0 };
}

/** What the user has done later in the one record than in the other. */
function laterFacts(known: ClipRecord, other: ClipRecord): Partial<ClipRecord> {
  const { lastExport, exportPath, thumbnailPath, verified, status, symbol, symbolEditedAt, cloudSymbol } =
    known;
  const hasLaterExport = (lastExport?.completedAt ?? "") > (other.lastExport?.completedAt ?? "");
  const hasLaterTicker = renamedAt(known) > renamedAt(other);
  const isSilenced = known.autoEdit?.isVoiced === false && other.autoEdit?.isVoiced !== false;
  const merge = known.merge && other.merge && withLatestTickers(other.merge, known.merge);
  return {
    ...newerEdit(known, other),
    ...(hasLaterExport && { lastExport, exportPath, thumbnailPath, verified, status }),
    ...(hasLaterExport && { exportNames: [...new Set([...exportNamesOf(other), ...exportNamesOf(known)])] }),
    ...(hasLaterTicker && { ...renamedTo(symbol, other), symbolEditedAt, cloudSymbol }),
    ...(merge?.parts.some((part, index) => part !== other.merge!.parts[index]) && { merge }),
    ...(known.awaitsLook && { awaitsLook: true }),
    ...(isSilenced && { autoEdit: withVoice(other, false) }),
  };
}
