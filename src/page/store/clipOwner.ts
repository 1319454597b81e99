import type { ListedClip } from "#model/clip.ts";
import { useAccountStore } from "./account/accountStore.ts";

export const signedInAccountId = (): string | undefined =>
  useAccountStore.getState().section?.account.safe_profile?.id;

export function isSyncedClip(clipId: string): boolean {
  const cloud = useAccountStore.getState().cloudClips[clipId];
  return cloud !== undefined && (cloud.state === "synced" || cloud.synced_at !== null);
}

/** The account that a clip's cloud copy belongs to; none for a clip that never left this computer. */
export const clipOwner = (clip: ListedClip): string | undefined =>
  clip.cloudSource?.accountId ??
  clip.cloudProject?.accountId ??
  (isSyncedClip(clip.id) ? signedInAccountId() : undefined);
