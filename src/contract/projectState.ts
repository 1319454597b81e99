import type { ClipRecord } from "#model/clip.ts";
import { receiptOf } from "#model/receipts.ts";
import type { ClipProjectSyncState } from "./desktopApi.ts";
import { cloudEditFingerprint, isSameEdit } from "./editFingerprint.ts";

/**
 * What the account's cloud library lacks of the clip's edit, as far as is known here. "voice" is only whether the trader is
 * heard, which goes with any edit: a newer one may still come.
 */
export function cloudLacks(
  clip: ClipRecord,
  accountId: string | null | undefined,
): "nothing" | "voice" | "edit" {
  const { savedEditFingerprint: saved, localEditsPending } = receiptOf(clip, accountId) ?? {};
  const edit = cloudEditFingerprint(clip);
  if (saved === undefined || isSameEdit(saved, edit)) return localEditsPending ? "edit" : "nothing";
  return isSameEdit(saved, edit, ["isVoiced"]) ? "voice" : "edit";
}

/** The same for the editor, as long as no save runs or has failed. */
export function projectStateOf(clip: ClipRecord, accountId: string | null): ClipProjectSyncState {
  const { id: clipId, cloudSource } = clip;
  const { revision } = receiptOf(clip, accountId) ?? {};
  if (!revision) return { clipId, state: "not-synced" };
  const state = cloudLacks(clip, accountId) === "nothing" ? "synced" : "dirty";
  return { clipId, state, revision, latestRevision: cloudSource?.latestProjectRevision };
}
