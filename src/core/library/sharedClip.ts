import type { ClipRecord } from "#model/clip.ts";
import { withVoice } from "#model/exporting/voice.ts";
import { renamedTo } from "#model/instruments.ts";
import { renamedAt, withLatestTickers } from "#model/trades.ts";
import { withoutExport } from "./interruptedExport.ts";
import { newerEdit } from "./store/newerEdit.ts";

/**
 * Computers may share a clip's folder, as by a sync program, and change the clip without knowing of each other. Its edit, its
 * ticker, its export and its voice each tell when they were changed, and the latest counts: in whatever order the
 * computers read each other's descriptions, and however often, all come to the same clip.
 */

const timeOf = (time: string | undefined): number => Date.parse(time ?? "") || 0;

/** What `one` says of the clip that was changed later than in `other`. */
function laterFacts(one: ClipRecord, other: ClipRecord): Partial<ClipRecord> {
  return {
    ...newerEdit(one, other),
    ...laterTicker(one, other),
    ...laterExport(one, other),
    ...laterVoice(one, other),
    ...laterLook(one, other),
  };
}

function laterTicker(one: ClipRecord, other: ClipRecord): Partial<ClipRecord> {
  const { symbol, symbolEditedAt, cloudSymbol } = one;
  const merge = one.merge && other.merge && withLatestTickers(other.merge, one.merge);
  const isPartRenamed = merge?.parts.some((part, index) => part !== other.merge!.parts[index]);
  return {
    ...(isPartRenamed && { merge, ...(!other.symbolEditedAt && renamedTo(merge!.parts[0]!.symbol, other)) }),
    ...(renamedAt(one) > renamedAt(other) && { ...renamedTo(symbol, other), symbolEditedAt, cloudSymbol }),
  };
}

function laterExport(one: ClipRecord, other: ClipRecord): Partial<ClipRecord> {
  const { lastExport, exportPath, thumbnailPath, verified, status } = one;
  if (timeOf(lastExport?.completedAt) <= timeOf(other.lastExport?.completedAt)) return {};
  return { lastExport, exportPath, thumbnailPath, verified, status };
}

/** A voice that was left out on either computer stays out, until somebody who knows of that wants it again. */
function laterVoice(one: ClipRecord, other: ClipRecord): Partial<ClipRecord> {
  const { autoEdit, voiceEditedAt } = one;
  const isVoiced = autoEdit?.isVoiced;
  if (isVoiced === undefined) return {};
  const later = timeOf(voiceEditedAt) - timeOf(other.voiceEditedAt);
  const isOther = isVoiced !== other.autoEdit?.isVoiced;
  return later > 0 || (later === 0 && isOther && !isVoiced)
    ? { autoEdit: withVoice(other, isVoiced), voiceEditedAt }
    : {};
}

/** A look that is needed on either computer is needed, until somebody has looked. */
export function laterLook(one: ClipRecord, other: ClipRecord): Pick<ClipRecord, "awaitsLook" | "lookedAt"> {
  const { awaitsLook, lookedAt } = one;
  const later = timeOf(lookedAt) - timeOf(other.lookedAt);
  return later > 0 || (later === 0 && awaitsLook && !other.awaitsLook) ? { awaitsLook, lookedAt } : {};
}

/** Whether the one record shows more of the trade, or of the merge, than the other, which was written before its end. */
function isFuller(one: ClipRecord, other: ClipRecord): boolean {
  if (one.merge) return !!one.rawPath && !other.rawPath;
  const more = one.segments.length - other.segments.length;
  return more > 0 || (more === 0 && one.closedAt > other.closedAt);
}

/** The clip of this library, with what another computer has changed later. */
export function withNews(clip: ClipRecord, described: ClipRecord): ClipRecord {
  const { awaitsExport, status, renderRevision, failureReason, vault } = clip;
  const other = withoutExport(described);
  const [whole, part] = isFuller(other, clip) ? [{ ...other, awaitsExport }, clip] : [clip, other];
  return {
    ...{ ...whole, ...laterFacts(part, whole) },
    ...(vault && { vault: { ...vault, ...whole.vault, lastHeard: other.vault?.lastHeard } }),
    // An export that is being made here goes on.
    ...(status === "rendering" && { status, renderRevision, failureReason }),
  };
}

/** Whether the folder's description lacks something that the library knows. */
export const isUntold = (clip: ClipRecord, described: ClipRecord): boolean =>
  isFuller(clip, described) || Object.keys(laterFacts(clip, described)).length > 0;
