import type { ListedClip } from "#model/clip.ts";
import { receiptOf } from "#model/receipts.ts";
import { useAccountStore } from "./account/accountStore.ts";
import { activeAccountId } from "./account/state.ts";

export const signedInAccountId = (): string | null => activeAccountId(useAccountStore.getState().section);

/** Whose cloud library has the clip: of several accounts, the one that is signed in. */
export function clipOwner(clip: ListedClip): string | null {
  if (clip.cloudSource) return clip.cloudSource.accountId;
  const accountId = signedInAccountId();
  const view = useAccountStore.getState().cloudClips[clip.id];
  const isSynced = receiptOf(clip, accountId) ?? (view?.state === "synced" || view?.synced_at);
  return isSynced ? accountId : null;
}
