import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { exists, moveFile } from "../common/index.ts";
import { asideOf, folderNameFor } from "./clipFolder.ts";
import { isClipId } from "./clipIds.ts";
import {
  foldersOnceHere,
  isDeletedFromDisk,
  isShared,
  libraryTimeIn,
  noteLibraryTime,
} from "./diskPresence.ts";
import { settleInterruptedExport, withoutExport } from "./interruptedExport.ts";
import { movedClip } from "./movedClip.ts";
import { asDescribed, isPartOf } from "./sharedClip.ts";
import { isNewsFor, readSidecar, sidecarOrigin, writeSidecar } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";
import { withNewerEdit } from "./store/newerEdit.ts";
import { liftUnpackedFolders } from "./unpackedFolders.ts";

const READ_AT_ONCE = 16;

/**
 * Asks the folders that no clip claims whose they are. A clip whose folder is gone follows it to where it lies now, as
 * after the Clips folder moved, and a renamed folder gets its name back. At the start, every other folder that describes
 * a clip becomes one, whoever has put it there: only those of unfinished deletions do not. Where the library is older
 * than its folders, as when a backup has taken its place, they tell what has changed since. So does each folder that another
 * computer has described anew. Answers the names of the folders whose description of a clip cannot be read.
 */
export async function followFoundFolders(
  store: ClipStore,
  clipsRoot: string,
  { isStart = false } = {},
): Promise<string[]> {
  // A library file that could not be opened may be intact, and is read at the next start.
  if (store.isUnread) return [];
  if (isStart) await liftUnpackedFolders(clipsRoot);
  const deleted = store.getUnfinishedDeletions();
  const claimed = store.vaultFolders(clipsRoot);
  const names = await readdir(clipsRoot).catch(() => []);
  const found = new Set<string>();
  const unreadable: string[] = [];
  /** The clips of which another computer does not know all that was done here. */
  const untold: string[] = [];
  const onceHere = await foldersOnceHere(clipsRoot);
  const isOutdated = isStart && store.isOutdated(await libraryTimeIn(clipsRoot));
  const areAllAsked = isOutdated || (isStart && (await isShared(clipsRoot)));
  const asked = names.filter((folder) => areAllAsked || !claimed.has(folder));
  const read = async (name: string) => {
    const folder = join(clipsRoot, name);
    const owner = claimed.get(name);
    const origin = owner && (await sidecarOrigin(folder));
    if (origin && !(isOutdated && store.isOutdated(origin.writtenAt)) && !isNewsFor(owner, origin))
      return undefined;
    return readSidecar(folder, (id) => store.getClip(id), onceHere).catch(() => "unreadable" as const);
  };
  for await (const [name, sidecar] of readAhead(asked, read)) {
    const present = join(clipsRoot, name);
    if (!sidecar) continue;
    if (sidecar === "unreadable" || !(sidecar.known || isClipId(sidecar.clip.id))) {
      unreadable.push(name);
      continue;
    }
    const { clip: described, known, isOfOther } = sidecar;
    const { id } = described;
    if (found.has(id) || deleted.includes(id)) continue;
    const folder = join(clipsRoot, folderNameFor(id));
    // The library could not be written when the clip was deleted.
    const isAside = known?.vault?.directory === folder && present === asideOf(folder);
    if (isStart && isAside && (await isDeletedFromDisk(folder, clipsRoot, onceHere))) {
      await store.removeClip(id).catch(() => {});
      continue;
    }
    const isPart = isOfOther && isPartOf(known, described);
    const isLater = known && (store.isOutdated(sidecar.writtenAt, id) || isNewsFor(known, sidecar));
    const isNews = isStart && !isPart && (!known || known.cloudSource || isLater);
    const isMissed = known?.vault && !known.cloudSource && !(await exists(known.vault.directory));
    if (!isNews && !isMissed) continue;
    if (folder !== present && !(await isMoved(present, folder))) continue;
    if (isNews && isOfOther && known?.vault && !known.cloudSource) {
      const moved = await movedClip(described, folder);
      // With many clips the window is open by now, and the clip may have been changed or deleted there.
      const latest = store.getClip(id);
      if (!latest) continue;
      const { clip, isUntold } = asDescribed(moved, latest);
      found.add(id);
      store.restoreClip(clip);
      if (isUntold) untold.push(id);
      continue;
    }
    const settle = isOfOther ? withoutExport : settleInterruptedExport;
    const clip = isNews ? settle(withNewerEdit(described, known ?? store.getDeletedClip(id))) : known!;
    // Nothing begins by itself in a folder that the library does not know.
    if (!known?.vault)
      clip.awaitsExport =
        (known && hasJustLanded(clip, known) && store.getSettings().autoExportEnabled) || undefined;
    if (!known && !onceHere.has(folderNameFor(id))) clip.isFound = true;
    found.add(id);
    store.restoreClip(await movedClip(clip, folder));
  }
  // Where the folders know nothing new, the next start would still take the library for an older one.
  const isConfirmed = isOutdated && found.size === 0;
  const [newest] = isConfirmed ? store.newestClips(1) : [];
  if (newest) store.restoreClip(store.getClip(newest.id)!);
  else if (isConfirmed) await noteLibraryTime(clipsRoot, store.writtenAt);
  // All in one write: after half of it, the library would count as newer than the other folders.
  if (found.size > 0 || newest) await store.flush();
  for (const id of untold) {
    const clip = store.getClip(id);
    if (clip?.vault) await writeSidecar(clip.vault.directory, clip).catch(() => {});
  }
  return unreadable.filter((name) => !claimed.has(name));
}

/** Gives each item with what was read of it, in their order, and reads the next ones meanwhile. */
async function* readAhead<Item, Content>(
  items: readonly Item[],
  read: (item: Item) => Promise<Content>,
): AsyncIterable<[Item, Content]> {
  const begun: Promise<Content>[] = [];
  for (const [index, item] of items.entries()) {
    for (const next of items.slice(index + begun.length, index + READ_AT_ONCE)) begun.push(read(next));
    yield [item, await begun.shift()!];
  }
}

/** The last exit came after a trade's footage was in its folder, and before the library knew. */
const hasJustLanded = ({ segments }: ClipRecord, known: ClipRecord): boolean =>
  segments.length > 0 && known.segments.length === 0 && !known.cloudSource;

const isMoved = (from: string, to: string): Promise<boolean> =>
  moveFile(from, to).then(
    () => true,
    () => false,
  );
