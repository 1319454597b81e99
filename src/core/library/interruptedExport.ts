import type { ClipRecord } from "#model/clip.ts";

const INTERRUPTED_EXPORT =
  "The export was interrupted when Velmora closed. Your original footage and edits are safe. " +
  "Export again, or let a pending cloud render reconnect.";

const INTERRUPTED_MERGE =
  "The merge was interrupted when Velmora closed. The clips it was to join are safe; merge them again.";

/** An export that the last exit cut off has failed: an earlier video may show another cut, and must not pass for it. */
export function settleInterruptedExport(clip: ClipRecord): ClipRecord {
  if (clip.status !== "rendering") return clip;
  // A merged clip has its recording once the merge is done; only then can it be exported.
  const isMerge = clip.merge && !clip.rawPath;
  return { ...clip, status: "failed", failureReason: isMerge ? INTERRUPTED_MERGE : INTERRUPTED_EXPORT };
}

/** What a clip is while no export of it runs. */
export const statusAtRest = ({ exportPath }: Pick<ClipRecord, "exportPath">): ClipRecord["status"] =>
  exportPath ? "ready" : "raw";

/** The clip as it is without the export that another computer may be making of it. */
export const withoutExport = (clip: ClipRecord): ClipRecord =>
  clip.status === "rendering" ? { ...clip, status: statusAtRest(clip) } : clip;
