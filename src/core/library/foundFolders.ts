import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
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
  const found = new Map<string, ClipRecord>();
  for (const name of names.filter((folder) => !claimed.has(folder))) {
    const present = join(clipsRoot, name);
    const described = await readSidecar(present).catch(() => undefined);
    if (!described || found.has(described.id)) continue;
    const { id } = described;
    const known = store.getClip(id);
    const isMissed = known?.vault && !known.cloudSource && !(await exists(known.vault.directory));
    const isLost = store.isClipDeleted(id) || (isIncomplete && (!known || known.cloudSource));
    if (!isMissed && !(isStart && isLost)) continue;
    const folder = join(clipsRoot, folderNameFor(id));
    if (folder !== present && !(await isMoved(present, folder))) continue;
    const clip = isMissed ? known : await settleInterruptedExport(described);
    found.set(id, await movedClip(clip, folder));
  }
  // All in one write.
  await Promise.all([...found.values()].map((clip) => store.restoreClip(clip)));
}

const isMoved = (from: string, to: string): Promise<boolean> =>
  moveFile(from, to).then(
    () => true,
    () => false,
  );
