import type { ClipRecord } from "#model/clip.ts";
import { receiptOf } from "#model/receipts.ts";
import type { AccountClips } from "./accountClips.ts";
import { settledEdit } from "./savedEdit.ts";

/**
 * Lists a clip of this computer whose folder is away as one of another computer: its recording can be downloaded. A folder
 * that returns takes its place again at the next start.
 */
export async function listAsDownload(owned: AccountClips, id: string, signal: AbortSignal): Promise<void> {
  const { accountId } = owned;
  const { project, clip: saved } = await settledEdit(owned, id, signal);
  const known = owned.use.store.getClip(id);
  await owned.change(id, {
    cloudSource: {
      accountId,
      remote: true,
      isAway: true,
      downloadState: "pending",
      projectRevision: known && receiptOf(known, accountId)?.revision,
      latestProjectRevision: project.revision,
      // An edit that the cloud lacks was made for these very recordings.
      sourceSha256: project.source.sha256,
      cameraSha256: project.camera?.sha256,
    },
    segments: saved.segments,
    hasGaps: saved.hasGaps,
    vault: undefined,
    rawPath: undefined,
    webcamPath: undefined,
  } satisfies Partial<ClipRecord>);
}
