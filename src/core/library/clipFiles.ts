import { execFile } from "node:child_process";
import { constants, copyFile, link, lstat, readdir, readFile, realpath, rm, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { promisify } from "node:util";
import { flushToDisk, isInside, moveFile } from "../common/index.ts";

/** Copying a clip's files so that the copy is either whole or not there. */

/**
 * Copies one file, first under another name, so that a copy cut short never stands under `destination`. A source
 * that is still being written may give more than it held at the start.
 */
export const copyWhole = (source: string, destination: string, sourceGrows = false): Promise<void> =>
  placeWhole(destination, async (partial) => {
    const { size } = await stat(source);
    if (sourceGrows || !(await shareFile(source, partial))) await cloneOrCopy(source, partial);
    const written = (await stat(partial)).size;
    if (written < size || (written > size && !sourceGrows))
      throw new Error(`copied ${written} of ${size} bytes`);
  });

/** What `write` puts into the file that it is given comes to stand under `destination`, once the disk holds it. */
export async function placeWhole<T>(destination: string, write: (partial: string) => Promise<T>): Promise<T> {
  const partial = `${destination}.partial`;
  try {
    const result = await write(partial);
    await flushToDisk(partial);
    await moveFile(partial, destination);
    return result;
  } catch (error) {
    await rm(partial, { force: true }).catch(() => {});
    throw error;
  }
}

/** Finished footage never changes, so a second name is as good as a copy, and takes neither time nor space. */
async function shareFile(source: string, name: string): Promise<boolean> {
  await rm(name, { force: true });
  return link(source, name).then(
    () => true,
    () => false,
  );
}

/** Shares the file's blocks where the file system can, so that a copy costs no space until one side changes. */
async function cloneOrCopy(source: string, destination: string): Promise<void> {
  if (await sameFile(source, destination)) return;
  await rm(destination, { force: true });
  if (process.platform === "darwin") {
    try {
      await promisify(execFile)("/bin/cp", ["-c", source, destination]);
      return;
    } catch {
      await rm(destination, { force: true }).catch(() => {});
    }
  }
  await copyFile(source, destination, constants.COPYFILE_FICLONE);
}

/** The name, then name-2, name-3… */
function* variantsOf(name: string): Generator<string, never> {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  yield name;
  for (let number = 2; ; number += 1) yield `${stem}-${number}${extension}`;
}

/** The first variant of the name that is free; takes it. */
export function uniqueName(name: string, taken: Set<string>): string {
  const variants = variantsOf(name);
  let free = variants.next().value;
  while (taken.has(free)) free = variants.next().value;
  taken.add(free);
  return free;
}

/** An earlier copy of the file among the folder's `names`. The capture cache uses its names again, so bytes decide. */
export async function findCopy(
  path: string,
  folder: string,
  names: Set<string>,
): Promise<string | undefined> {
  for (const name of variantsOf(basename(path))) {
    if (!names.has(name)) break;
    if (await holdTheSame(path, join(folder, name)).catch(() => false)) return join(folder, name);
  }
  return undefined;
}

async function holdTheSame(a: string, b: string): Promise<boolean> {
  if (await sameFile(a, b)) return true;
  if ((await stat(a)).size !== (await stat(b)).size) return false;
  return (await readFile(a)).equals(await readFile(b));
}

/** What the folder holds; what cannot be examined counts nothing. */
export async function directoryBytes(directory: string): Promise<number> {
  const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
  const sizes = entries.map(async (entry) => {
    const path = join(directory, entry.name);
    if (entry.isDirectory()) return directoryBytes(path);
    return lstat(path).then(
      ({ size }) => size,
      () => 0,
    );
  });
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

/** Whether the path, links followed, lies inside a folder given by its real path. */
export async function resolvesInside(path: string, realDirectory: string): Promise<boolean> {
  try {
    return isInside(await realpath(path), realDirectory);
  } catch {
    return false;
  }
}

async function sameFile(a: string, b: string): Promise<boolean> {
  try {
    const [first, second] = await Promise.all([stat(a), stat(b)]);
    return first.dev === second.dev && first.ino === second.ino;
  } catch {
    return false;
  }
}
