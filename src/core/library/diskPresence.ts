import { appendFile, lstat, mkdir, readdir, readFile, stat, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { exists, isInside, isNodeError, markOfThisComputer } from "../common/index.ts";

/**
 * Tells a deleted path from one on a drive that is not connected. The Clips folder itself proves nothing: Velmora makes
 * it wherever it is missing, also on an empty mount point. So a list beside it names the clip folders that have been on
 * this drive.
 */

const listPath = (clipsRoot: string): string => join(dirname(clipsRoot), ".clip-folders");

export async function foldersOnceHere(clipsRoot: string): Promise<Set<string>> {
  const text = await readFile(listPath(clipsRoot), "utf8").catch(() => "");
  return new Set(text.split("\n").filter(Boolean));
}

/** Adds clip folders to the list. When that fails, a clip only stays in the library after its folder is deleted. */
export async function noteFolders(clipsRoot: string, names: string[]): Promise<void> {
  if (names.length === 0) return;
  const noted = await libraryTimeIn(clipsRoot);
  await appendFile(listPath(clipsRoot), `${names.join("\n")}\n`).catch(() => {});
  await setTime(listPath(clipsRoot), noted);
}

/** Beside the list, for each of the computers that share it. */
const ownTimePath = (clipsRoot: string): string => `${listPath(clipsRoot)}-${markOfThisComputer()}`;

const setTime = (path: string, time: number): Promise<void> =>
  utimes(path, new Date(time), new Date(time)).catch(() => {});

/** Notes when a library that these folders belong to was last written: as the time at which the list was changed. */
export async function noteLibraryTime(clipsRoot: string, time: number): Promise<void> {
  // A computer that has only clips of others has no such files yet.
  await mkdir(dirname(clipsRoot), { recursive: true }).catch(() => {});
  for (const path of [listPath(clipsRoot), ownTimePath(clipsRoot)]) {
    await appendFile(path, "").catch(() => {});
    await setTime(path, time);
  }
}

/** In epoch milliseconds. */
const timeOf = (path: string): Promise<number> =>
  stat(path).then(
    ({ mtimeMs }) => Math.floor(mtimeMs),
    () => 0,
  );

/** When this computer's own library was last written, as far as the folders know. */
export const ownLibraryTimeIn = (clipsRoot: string): Promise<number> => timeOf(ownTimePath(clipsRoot));

/** A sync program may have brought another computer's list, or given it another time. */
export const libraryTimeIn = async (clipsRoot: string): Promise<number> =>
  Math.max(await timeOf(listPath(clipsRoot)), await ownLibraryTimeIn(clipsRoot));

/** Whether the library of another computer has noted a time here, too. */
export async function isShared(clipsRoot: string): Promise<boolean> {
  const names = await readdir(dirname(clipsRoot)).catch(() => []);
  const own = basename(ownTimePath(clipsRoot));
  return names.some((name) => name.startsWith(`${basename(listPath(clipsRoot))}-`) && name !== own);
}

/** Whether the path is "not found", and the drive that it was on is connected. */
export async function isDeletedFromDisk(
  path: string,
  clipsRoot: string,
  onceHere: ReadonlySet<string>,
): Promise<boolean> {
  if (!(await isNotFound(path))) return false;
  const parent = dirname(path);
  if (parent === clipsRoot || isLikeRoot(parent, clipsRoot)) {
    const noted = parent === clipsRoot ? onceHere : await foldersOnceHere(parent);
    return noted.has(basename(path)) && ((await exists(parent)) || isNotFound(parent));
  }
  if (isInside(path, dirname(clipsRoot)) && onceHere.size === 0) return false;
  return exists(parent);
}

/** Whether the folder, by its name and its parent's, was the Clips folder before the user's videos moved. */
const isLikeRoot = (folder: string, clipsRoot: string): boolean =>
  basename(folder) === basename(clipsRoot) && basename(dirname(folder)) === basename(dirname(clipsRoot));

/** A link is there even when the drive it leads to is not. */
const isNotFound = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => false,
    (error) => isNodeError(error, "ENOENT"),
  );
