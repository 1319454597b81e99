import type { ListedClip } from "#model/clip.ts";
import { receiptOf } from "#model/receipts.ts";
import { useAccountStore } from "./account/accountStore.ts";

export const signedInAccountId = (): string | undefined =>
  useAccountStore.getState().section?.account.safe_profile?.id;

export function isSyncedClip(clipId: string): boolean {
  const cloud = useAccountStore.getState().cloudClips[clipId];
  return cloud !== undefined && (cloud.state === "synced" || cloud.synced_at !== null);
}

/** Whose cloud library has the clip: of several accounts, the one that is signed in. */
export function clipOwner(clip: ListedClip): string | undefined {
  const accountId = signedInAccountId();
  const isSynced = receiptOf(clip, accountId) !== undefined || isSyncedClip(clip.id);
  return clip.cloudSource?.accountId ?? (isSynced ? accountId : undefined);
}
