import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { exists, moveFile } from "../common/index.ts";
import { folderNameFor } from "./clipFolder.ts";
import { isClipId } from "./clipIds.ts";
import { foldersOnceHere, isShared, libraryTimeIn, noteLibraryTime } from "./diskPresence.ts";
import { settleInterruptedExport, withoutExport } from "./interruptedExport.ts";
import { movedClip } from "./movedClip.ts";
import { isUntold, withNews } from "./sharedClip.ts";
import { type FoundClip, isNewsFor, readSidecar, sidecarOrigin, writeSidecar } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";
import { mediaPaths } from "./store/diskListing.ts";
import { withNewerEdit } from "./store/newerEdit.ts";
import { liftUnpackedFolders } from "./unpackedFolders.ts";

const READ_AT_ONCE = 16;

/** A library that looks through its Clips folder. */
interface Search {
  store: ClipStore;
  clipsRoot: string;
  isStart: boolean;
  /** The folders were written later than the library, as when a backup has taken its place. */
  isOutdated: boolean;
  /** The clips that it has in these folders. */
  claimed: ReadonlyMap<string, ListedClip>;
  /** The names of the clip folders that have been on this drive. */
  onceHere: ReadonlySet<string>;
}

/**
 * "take in": the clip is from now on what its folder says. "hear": it takes over what was changed on the other computer.
 * "follow": its folder lies here now. "tell": it has another folder, which lies where it belongs.
 */
type Fate = "take in" | "hear" | "follow" | "tell" | "leave";

async function fateOf(
  { store, clipsRoot, isStart }: Search,
  present: string,
  found: FoundClip,
): Promise<Fate> {
  const { clip, known, isOfOther, writtenAt } = found;
  const folder = join(clipsRoot, folderNameFor(clip.id));
  const named = known?.cloudSource ? undefined : known?.vault?.directory;

  if (store.getUnfinishedDeletions().includes(clip.id)) return "leave";
  const isElsewhere = async (place = folder) => place !== present && (await exists(place));
  if (present !== folder && ((await isElsewhere()) || (await isElsewhere(named)))) return "tell";

  const isNews =
    !known || known.cloudSource || store.isOutdated(writtenAt, clip.id) || isNewsFor(known, found);
  const isBeingMerged = isOfOther && clip.merge && !clip.rawPath;
  const isRemnant = async () => store.isClipDeleted(clip.id) && (await isEmptied(clip));
  if (isStart && isNews && !isBeingMerged && !(await isRemnant()))
    return named && isOfOther ? "hear" : "take in";
  return named && !(await exists(named)) ? "follow" : "leave";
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
  const onceHere = await foldersOnceHere(clipsRoot);
  const isOutdated = isStart && store.isOutdated(libraryTime ?? (await libraryTimeIn(clipsRoot)));
  const search = { store, clipsRoot, isStart, isOutdated, claimed, onceHere };
  const areAllAsked = isOutdated || (isStart && (await isShared(clipsRoot)));
  const asked = names.filter((name) => areAllAsked || !claimed.has(name));
  let hasChanged = false;
  /** The clips of which another computer does not know all that was done here. */
  const untold: string[] = [];

  for await (const [name, found] of readAhead(asked, (name) => describedIn(search, name))) {
    if (found === "unreadable") strange.unreadable.push(name);
    if (!found || found === "unreadable") continue;
    const { id } = found.clip;
    const present = join(clipsRoot, name);
    const fate = await fateOf(search, present, found);
    if (fate === "tell") strange.copies.push(name);
    if (fate === "tell" || fate === "leave") continue;
    const clip = await renew(fate, search, present, found);
    if (clip) hasChanged = true;
    if (clip && fate === "hear" && isUntold(clip, found.clip)) untold.push(id);
  }

  // All in one write: after half of it, the library would count as newer than the other folders.
  if (hasChanged) await store.flush();
  else if (isOutdated) await confirm(search);
  for (const id of untold) {
    const clip = store.getClip(id);
    if (clip?.vault) await writeSidecar(clip.vault.directory, clip).catch(() => {});
  }
  return strange;
}

/** What the folder says of a clip; nothing where it describes none, or tells the clip that claims it nothing new. */
async function describedIn({ store, clipsRoot, isOutdated, claimed, onceHere }: Search, name: string) {
  const folder = join(clipsRoot, name);
  const owner = claimed.get(name);
  const origin = owner && (await sidecarOrigin(folder));
  if (origin && !(isOutdated && store.isOutdated(origin.writtenAt)) && !isNewsFor(owner, origin))
    return undefined;
  const unreadable = owner ? undefined : ("unreadable" as const);
  const found = await readSidecar(folder, (id) => store.getClip(id), onceHere).catch(() => unreadable);
  return typeof found === "object" && !found.known && !isClipId(found.clip.id) ? unreadable : found;
}

/** Gives the folder its clip's name, and the clip its new record, which it answers; nothing where that fails. */
async function renew(
  fate: "take in" | "hear" | "follow",
  { store, clipsRoot }: Search,
  present: string,
  found: FoundClip,
): Promise<ClipRecord | undefined> {
  const { id } = found.clip;
  const folder = join(clipsRoot, folderNameFor(id));
  if (present !== folder && !(await isMoved(present, folder))) return undefined;
  const told = await movedClip(found.clip, folder);
  // With many clips the window is open by now, and the clip may have been changed or deleted there.
  const latest = store.getClip(id);
  if (found.known && !latest) return undefined;
  let clip =
    fate === "take in" ? asFound(store, { ...found, clip: told }, latest) : await movedClip(latest!, folder);
  if (fate === "hear") clip = withNews(clip, told);
  store.restoreClip(clip);
  return clip;
}

/** The clip that only its folder knows, or knows better than the library. */
function asFound(
  store: ClipStore,
  { clip, isOfOther }: FoundClip,
  known: ClipRecord | undefined,
): ClipRecord {
  const settle = isOfOther ? withoutExport : settleInterruptedExport;
  const taken = settle(withNewerEdit(clip, known));
  if (known?.vault) return taken;
  // Nothing begins by itself in a folder that the library does not know.
  const awaitsExport = known && hasJustLanded(taken, known) && store.getSettings().autoExportEnabled;
  return { ...taken, awaitsExport: awaitsExport || undefined };
}

/** The folders know nothing new. Unless they hear of it, the next start would still take the library for an older one. */
async function confirm({ store, clipsRoot }: Search): Promise<void> {
  const [newest] = store.newestClips(1);
  if (!newest) return noteLibraryTime(clipsRoot, store.writtenAt);
  store.restoreClip(store.getClip(newest.id)!);
  await store.flush();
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
