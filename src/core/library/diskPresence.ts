import { appendFile, lstat, readFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { exists, isInside, isNodeError } from "../common/index.ts";

/**
 * Tells a deleted path from one on a drive that is not there. Velmora makes its folders wherever they are missing,
 * on an empty mount point too, so they prove nothing. A list beside the Clips folder does: it names the clip folders
 * that have been on this very drive, and comes and goes with it.
 */

const listPath = (clipsRoot: string): string => join(dirname(clipsRoot), ".clip-folders");

export async function foldersOnceHere(clipsRoot: string): Promise<Set<string>> {
  const text = await readFile(listPath(clipsRoot), "utf8").catch(() => "");
  return new Set(text.split("\n").filter(Boolean));
}

/** A folder that cannot be noted only keeps its clip in the library when it is deleted. */
export async function noteFolders(clipsRoot: string, names: string[]): Promise<void> {
  if (names.length > 0) await appendFile(listPath(clipsRoot), `${names.join("\n")}\n`).catch(() => {});
}

/** Only a clean "not found" counts, in a place that is known to be the one where the path was. */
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

/** The Clips folder of before the user's videos moved: what stays behind there may be no more than its empty shell. */
const isLikeRoot = (folder: string, clipsRoot: string): boolean =>
  basename(folder) === basename(clipsRoot) && basename(dirname(folder)) === basename(dirname(clipsRoot));

/** A link is there even when the drive it leads to is not. */
const isNotFound = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => false,
    (error) => isNodeError(error, "ENOENT"),
  );
