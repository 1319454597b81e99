import { randomBytes } from "node:crypto";
import { chmod, constants, lstat, mkdir, open, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, resolve, sep } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { type Clock, isoNow, systemClock } from "./clock.ts";
import { isNodeError } from "./errors.ts";

/**
 * The file's bytes, or null when there is no such file. They are read at once: `readFile` waits for its turn after each half
 * a megabyte, which takes long while the application starts.
 */
export async function readFileOrNull(path: string): Promise<Buffer | null> {
  const file = await open(path).catch((error) => {
    if (isNodeError(error, "ENOENT")) return null;
    throw error;
  });
  if (!file) return null;
  try {
    const bytes = Buffer.allocUnsafeSlow((await file.stat()).size);
    let length = 0;
    for (let read = -1; read !== 0 && length < bytes.length; length += read)
      read = (await file.read(bytes, length)).bytesRead;
    return bytes.subarray(0, length);
  } finally {
    await file.close();
  }
}

export const exists = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  );

export const isLink = (path: string): Promise<boolean> =>
  lstat(path).then(
    (entry) => entry.isSymbolicLink(),
    () => false,
  );

/** Whether a file is there that holds anything. */
export async function isFilledFile(path: string | undefined): Promise<boolean> {
  const file = path ? await stat(path).catch(() => undefined) : undefined;
  return Boolean(file?.isFile() && file.size > 0);
}

/** Compares the paths as written, and follows no links. `directory` is absolute, and counts as inside itself. */
export function isInside(candidate: string, directory: string): boolean {
  const absolute = resolve(candidate);
  return absolute === directory || absolute.startsWith(directory.endsWith(sep) ? directory : directory + sep);
}

const LOCKED = ["EPERM", "EACCES", "EBUSY"];
const LONGEST_PAUSE_MS = 2_560;

/**
 * Windows refuses to rename or delete a file while a virus scanner, the search index or a player has it open, which is
 * over in a moment, or in some seconds after a long video was written.
 */
async function onceUnlocked(work: () => Promise<void>): Promise<void> {
  for (let pauseMs = 10; ; pauseMs *= 2) {
    try {
      return await work();
    } catch (error) {
      const isLocked = process.platform === "win32" && LOCKED.some((code) => isNodeError(error, code));
      if (!isLocked || pauseMs > LONGEST_PAUSE_MS) throw error;
    }
    await pause(pauseMs);
  }
}

/** Systems keep what was written in memory for half a minute or more, and the power may fail. */
export async function flushToDisk(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Replaces a file that is there already. */
export const moveFile = (from: string, to: string): Promise<void> => onceUnlocked(() => rename(from, to));

/** Does nothing when there is no such file. */
export const removeFile = (path: string): Promise<void> => onceUnlocked(() => rm(path, { force: true }));

const OWNER_ONLY = 0o600;

/**
 * Replaces the file in one step: a reader, or the next start after a power cut, finds the old content or the
 * new one, never a part. Writes of one path must not overlap; see `SerialQueue`.
 */
export async function writeFileAtomic(
  path: string,
  data: string | Uint8Array | Iterable<Uint8Array>,
  mode = OWNER_ONLY,
  temporary = `${path}.${process.pid}.${Date.now().toString(36)}.tmp`,
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  try {
    const file = await open(temporary, "w", mode);
    try {
      await writeFile(file, data);
      await file.sync();
    } finally {
      await file.close();
    }
    await moveFile(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** Makes these bytes the file's end, from this place on: what a failed write has left there goes. */
export async function writeFileAt(path: string, at: number, bytes: Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const openFile = () => open(path, constants.O_RDWR | constants.O_CREAT, OWNER_ONLY);
  const file = await openFile().catch(async (error) => {
    // A backup may have given it back read-only.
    await chmod(path, OWNER_ONLY).catch(() => {
      throw error;
    });
    return openFile();
  });
  try {
    await file.truncate(at);
    for (let done = 0; done < bytes.length; )
      done += (await file.write(bytes, done, bytes.length - done, at + done)).bytesWritten;
    await file.sync();
  } finally {
    await file.close();
  }
}

/** The current UTC time in a form that every file system takes as part of a name. */
export const fileStamp = (clock = systemClock): string => isoNow(clock).replace(/[:.]/g, "-");

/** Moves an unreadable file aside, never deleting it; null when it could not be moved. */
export async function quarantineFile(path: string, clock: Clock): Promise<string | null> {
  const aside = `${path}.corrupt-${fileStamp(clock)}-${randomBytes(3).toString("hex")}`;
  try {
    await moveFile(path, aside);
    return aside;
  } catch {
    return null;
  }
}
