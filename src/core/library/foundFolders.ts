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
import { isUntold, withNews } from "./sharedClip.ts";
import { isNewsFor, readSidecar, sidecarOrigin, writeSidecar } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";
import { mediaPaths } from "./store/diskListing.ts";
import { withNewerEdit } from "./store/newerEdit.ts";
import { liftUnpackedFolders } from "./unpackedFolders.ts";

const READ_AT_ONCE = 16;

/** A folder that describes a clip. */
interface FoundFolder {
  isStart: boolean;
  /** Its clip is deleted, and the folder is about to leave, too. */
  isLeaving: boolean;
  /** Its name alone says that the clip is deleted: the library could not be written then. */
  isSetAside: boolean;
  /** The clip has another folder, which lies where it belongs. */
  isCopy: boolean;
  /** Another computer is still merging the clip, or has only described anew what was deleted here. */
  isUnfinished: boolean;
  /** It tells what the library does not know. */
  isNews: boolean;
  /** Another computer has described a clip that lies here in the library, too. */
  isShared: boolean;
  /** The folder that the library names is gone. */
  isMissed: boolean;
}

/** "hear": the clip takes over what was changed on the other computer. */
type Fate = "take in" | "hear" | "follow" | "delete" | "tell" | "leave";

function fateOf(folder: FoundFolder): Fate {
  const { isStart, isLeaving, isSetAside, isCopy, isUnfinished, isNews, isShared, isMissed } = folder;
  if (isLeaving) return "leave";
  if (isStart && isSetAside) return "delete";
  if (isCopy) return "tell";
  if (isStart && isNews && !isUnfinished) return isShared ? "hear" : "take in";
  return isMissed ? "follow" : "leave";
}

/** The names of folders that are no clips of the library, and are left as they are. */
export interface StrangeFolders {
  /** Which clip they describe cannot be read. */
  unreadable: string[];
  /** Their clip has another folder, as when a friend has sent his version of it. */
  copies: string[];
}

/**
 * Asks the folders that no clip claims whose they are. A clip whose folder is gone follows it to where it lies now, as
 * after the Clips folder moved, and a renamed folder gets its name back. At the start, every other folder that describes
 * a clip becomes one, whoever has put it there: only those of unfinished deletions do not. Where the library is older
 * than its folders, as when a backup has taken its place, they tell what has changed since. So does each folder that another
 * computer has described anew. `libraryTime` is what the folders told as the application started: by now, this library may
 * have been written again.
 */
export async function followFoundFolders(
  store: ClipStore,
  clipsRoot: string,
  { isStart = false, libraryTime }: { isStart?: boolean; libraryTime?: number } = {},
): Promise<StrangeFolders> {
  const strange: StrangeFolders = { unreadable: [], copies: [] };
  // A library file that could not be opened may be intact, and is read at the next start.
  if (store.isUnread) return strange;
  if (isStart) await liftUnpackedFolders(clipsRoot);
  const claimed = store.vaultFolders(clipsRoot);
  const names = await readdir(clipsRoot).catch(() => []);
  let hasChanged = false;
  /** The clips of which another computer does not know all that was done here. */
  const untold: string[] = [];
  const onceHere = await foldersOnceHere(clipsRoot);
  const isOutdated = isStart && store.isOutdated(libraryTime ?? (await libraryTimeIn(clipsRoot)));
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

  /** The clip that only its folder knows, or knows better than the library. */
  const asFound = (described: ClipRecord, isOfOther: boolean, known: ClipRecord | undefined) => {
    const settle = isOfOther ? withoutExport : settleInterruptedExport;
    const clip = settle(withNewerEdit(described, known));
    // Nothing begins by itself in a folder that the library does not know.
    if (!known?.vault)
      clip.awaitsExport =
        (known && hasJustLanded(clip, known) && store.getSettings().autoExportEnabled) || undefined;
    if (!known && !onceHere.has(folderNameFor(clip.id))) clip.isFound = true;
    return clip;
  };

  for await (const [name, sidecar] of readAhead(asked, read)) {
    if (!sidecar) continue;
    if (sidecar === "unreadable" || !(sidecar.known || isClipId(sidecar.clip.id))) {
      if (!claimed.has(name)) strange.unreadable.push(name);
      continue;
    }
    const { clip: described, known, isOfOther, writtenAt } = sidecar;
    const { id, merge, rawPath } = described;
    const [present, folder] = [join(clipsRoot, name), join(clipsRoot, folderNameFor(id))];
    const own = known?.cloudSource ? undefined : known?.vault?.directory;
    const isAside = present === asideOf(folder);
    const isElsewhere = async (place = folder) => place !== present && (await exists(place));
    const fate = fateOf({
      isStart,
      isLeaving: store.getUnfinishedDeletions().includes(id),
      isSetAside: isAside && own === folder && (await isDeletedFromDisk(folder, clipsRoot, onceHere)),
      isCopy: present !== folder && !isAside && ((await isElsewhere()) || (await isElsewhere(own))),
      isUnfinished:
        (isOfOther && merge !== undefined && !rawPath) ||
        (store.isClipDeleted(id) && (await isEmptied(described))),
      isNews: !known || !!known.cloudSource || store.isOutdated(writtenAt, id) || isNewsFor(known, sidecar),
      isShared: own !== undefined && isOfOther,
      isMissed: own !== undefined && !(await exists(own)),
    });
    if (fate === "tell") strange.copies.push(name);
    if (fate === "delete") await store.removeClip(id).catch(() => {});
    if (fate === "tell" || fate === "delete" || fate === "leave") continue;
    if (present !== folder && !(await isMoved(present, folder))) continue;
    const told = await movedClip(described, folder);
    // With many clips the window is open by now, and the clip may have been changed or deleted there.
    const latest = store.getClip(id);
    if (known && !latest) continue;
    if (fate === "take in") store.restoreClip(asFound(told, isOfOther, latest));
    else if (fate === "follow") store.restoreClip(await movedClip(latest!, folder));
    else {
      const clip = withNews(await movedClip(latest!, folder), told);
      store.restoreClip(clip);
      if (isUntold(clip, told)) untold.push(id);
    }
    hasChanged = true;
  }
  // Where the folders know nothing new, the next start would still take the library for an older one.
  const isConfirmed = isOutdated && !hasChanged;
  const [newest] = isConfirmed ? store.newestClips(1) : [];
  if (newest) store.restoreClip(store.getClip(newest.id)!);
  else if (isConfirmed) await noteLibraryTime(clipsRoot, store.writtenAt);
  // All in one write: after half of it, the library would count as newer than the other folders.
  if (hasChanged || newest) await store.flush();
  for (const id of untold) {
    const clip = store.getClip(id);
    if (clip?.vault) await writeSidecar(clip.vault.directory, clip).catch(() => {});
  }
  return strange;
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

/** After a deletion, sync programs keep the files that were changed elsewhere meanwhile: the clip's description alone. */
async function isEmptied(clip: ClipRecord): Promise<boolean> {
  const paths = mediaPaths(clip);
  return paths.length > 0 && !(await Promise.all(paths.map(exists))).includes(true);
}

/** The last exit came after a trade's footage was in its folder, and before the library knew. */
const hasJustLanded = ({ segments }: ClipRecord, known: ClipRecord): boolean =>
  segments.length > 0 && known.segments.length === 0 && !known.cloudSource;

const isMoved = (from: string, to: string): Promise<boolean> =>
  moveFile(from, to).then(
    () => true,
    () => false,
  );
