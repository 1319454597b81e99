import { stat } from "node:fs/promises";
import type { ClipRecord } from "#model/clip.ts";

const INTERRUPTED_EXPORT =
  "The export was interrupted when Velmora closed. Your original footage and edits are safe. " +
  "Export again, or let a pending cloud render reconnect.";

const INTERRUPTED_MERGE =
  "The merge was interrupted when Velmora closed. The clips it was to join are safe; merge them again.";

/** An export that the last exit cut off leaves the clip as it was before, or failed. */
export async function settleInterruptedExport(clip: ClipRecord): Promise<ClipRecord> {
  if (clip.status !== "rendering") return clip;
  // A merged clip has its recording once the merge is done; only then can it be exported.
  if (clip.merge && !clip.rawPath) return { ...clip, status: "failed", failureReason: INTERRUPTED_MERGE };
  if (!(await hasUsableExport(clip))) return { ...clip, status: "failed", failureReason: INTERRUPTED_EXPORT };
  const { failureReason: _cutOff, ...usable } = clip;
  return { ...usable, status: "ready" };
}

async function hasUsableExport({ exportPath, verified, lastExport }: ClipRecord): Promise<boolean> {
  if (!exportPath || !verified) return false;
  if (Math.min(verified.width, verified.height, verified.durationSeconds) <= 0) return false;
  const file = await stat(exportPath).catch(() => undefined);
  if (!file?.isFile() || file.size === 0) return false;
  return lastExport?.outputPath !== exportPath || lastExport.fileBytes === file.size;
}
