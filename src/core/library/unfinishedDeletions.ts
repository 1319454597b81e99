import type { ClipVault } from "./clipVault.ts";
import type { ClipStore } from "./store/clipStore.ts";

/** Deletes the folders of deleted clips that the last exit, or a drive that was away, has left. */
export async function finishDeletions(store: ClipStore, vault: ClipVault): Promise<void> {
  for (const id of store.getUnfinishedDeletions()) {
    const { error } = await vault.remove(id);
    if (error) console.warn(`[clips] Could not delete the folder of a deleted clip: ${error}`);
  }
}
