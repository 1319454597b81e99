import { execFile } from "node:child_process";
import { constants, copyFile, cp, link, lstat, readdir, realpath, rm, stat, statfs } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { promisify } from "node:util";
import { FULL_DISK, flushToDisk, isInside, isNodeError, moveFile } from "../common/index.ts";

/** About an hour of chart and camera. */
export const ROOM_FOR_NEXT_TRADE = 2 * 1024 ** 3;

/** A trash needs little for its notes, but some file systems keep a part of the disk for themselves. */
const ROOM_FOR_NOTES = 16 * 1024 ** 2;

/** Infinite where the disk cannot be asked. */
export const freeBytes = (folder: string): Promise<number> =>
  statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize,
    () => Infinity,
  );

/** Whether a full disk has refused it. Not every system says why. */
export const isForWantOfRoom = async (error: unknown, folder: string): Promise<boolean> =>
  isNodeError(error, FULL_DISK) ||
  isNodeError(error, "EDQUOT") ||
  (!(error as NodeJS.ErrnoException).code && (await freeBytes(folder)) < ROOM_FOR_NOTES);

/**
 * Copies finished footage. On a disk where that would leave too little for the next trade, both folders share the file
 * until the capture cache lets go of it.
 */
export async function takeFootage(source: string, destination: string): Promise<void> {
  const [{ size }, free] = await Promise.all([stat(source), freeBytes(dirname(destination))]);
  const isShared =
    free - size < ROOM_FOR_NEXT_TRADE &&
    (await link(source, destination).then(
      () => true,
      () => false,
    ));
  if (!isShared) await copyWhole(source, destination);
}

/** Copies a whole file and makes sure that it is on the disk; leaves nothing when that fails. The source may be growing. */
export async function copyWhole(source: string, destination: string): Promise<void> {
  if (await sameFile(source, destination)) return;
  try {
    const { size } = await stat(source);
    await cloneOrCopy(source, destination);
    const written = (await stat(destination)).size;
    if (written < size) throw new Error(`copied ${written} of ${size} bytes`);
    await flushToDisk(destination);
  } catch (error) {
    await rm(destination, { force: true }).catch(() => {});
    throw error;
  }
}

/** Shares the file's blocks where the file system can, so that a copy costs no space until one side changes. */
async function cloneOrCopy(source: string, destination: string): Promise<void> {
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

/** Another drive gets a copy, which has its name only once it is whole. The folder around it may be a link to that drive. */
export async function moveFolder(from: string, to: string): Promise<void> {
  try {
    await moveFile(from, to);
  } catch (error) {
    if (!isNodeError(error, "EXDEV")) throw error;
    const part = `${await realpath(dirname(to))}-${basename(to)}.part`;
    await rm(part, { recursive: true, force: true });
    await cp(from, part, { recursive: true, preserveTimestamps: true });
    await moveFile(part, to);
    await rm(from, { recursive: true, force: true });
  }
}

/** The name, or the first of name-2, name-3… that is free; takes it. */
export function uniqueName(name: string, taken: Set<string>): string {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  let free = name;
  for (let number = 2; taken.has(free); number += 1) free = `${stem}-${number}${extension}`;
  taken.add(free);
  return free;
}

/** 0 for what cannot be examined. */
export const fileBytes = (path: string): Promise<number> =>
  lstat(path).then(
    ({ size }) => size,
    () => 0,
  );

/** What the folder holds; what cannot be examined counts nothing. */
export async function directoryBytes(directory: string): Promise<number> {
  const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
  const sizes = entries.map(async (entry) => {
    const path = join(directory, entry.name);
    return entry.isDirectory() ? directoryBytes(path) : fileBytes(path);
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
