import { chmod, lstat, mkdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Shell } from "#desktop/shell.ts";

const OWNER_ONLY = 0o700;
const WRITABLE_BY_OTHERS = 0o022;

/**
 * The folder in which exports and uploads work, closed to other users. It lies among the system's temporary files only
 * where these can be written and nobody else can put something in its place, and otherwise with the user's data.
 */
export async function openWorkingFolder(shell: Pick<Shell, "folder">): Promise<string> {
  const temp = shell.folder("temp");
  const usual = join(temp, "Velmora");
  const own = join(shell.folder("userData"), "temp");
  const isTaken = (await lstat(usual).catch(() => undefined))?.isDirectory() === false;
  if (isTaken || (await isShared(temp))) return openForOwner(own);
  return openForOwner(usual).catch(() => openForOwner(own));
}

async function openForOwner(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY });
  await chmod(folder, OWNER_ONLY);
  return folder;
}

async function isShared(folder: string): Promise<boolean> {
  // Windows gives every user a temporary folder, and tells nothing of it in these numbers.
  if (!process.getuid) return false;
  const facts = await stat(folder).catch(() => undefined);
  return facts !== undefined && (facts.uid !== process.getuid() || (facts.mode & WRITABLE_BY_OTHERS) !== 0);
}
