import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { exists, moveFile } from "../common/index.ts";
import { folderNameFor } from "./clipFolder.ts";
import { settleInterruptedExport } from "./interruptedExport.ts";
import { movedClip } from "./movedClip.ts";
import { readSidecar } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";

/**
 * Asks the folders that no clip claims whose they are. A clip whose folder is gone follows it to where it lies now, as
 * after the Clips folder moved, and a renamed folder gets its name back. At the start, clips come back whose records were
 * lost, or whose folders the user has put back.
 */
export async function followFoundFolders(
  store: ClipStore,
  clipsRoot: string,
  { isStart = false } = {},
): Promise<void> {
  // A library file that could not be opened may be intact, and is read at the next start.
  if (store.isUnread) return;
  const { isIncomplete } = store;
  const claimed = store.vaultFolderNames(clipsRoot);
  const names = await readdir(clipsRoot).catch(() => []);
  const writes: Promise<void>[] = [];
  for (const name of names.filter((folder) => !claimed.has(folder))) {
    const found = join(clipsRoot, name);
    const described = await readSidecar(found).catch(() => undefined);
    if (!described) continue;
    const { id } = described;
    const known = store.getClip(id);
    const isMissed = known?.vault && !known.cloudSource && !(await exists(known.vault.directory));
    const isLost = store.isClipDeleted(id) || (isIncomplete && (!known || known.cloudSource));
    if (!isMissed && !(isStart && isLost)) continue;
    const folder = join(clipsRoot, folderNameFor(id));
    if (folder !== found && !(await isMoved(found, folder))) continue;
    const clip = isMissed ? known : await settleInterruptedExport(described);
    writes.push(store.restoreClip(await movedClip(clip, folder)));
  }
  await Promise.all(writes);
}

const isMoved = (from: string, to: string): Promise<boolean> =>
  moveFile(from, to).then(
    () => true,
    () => false,
  );
