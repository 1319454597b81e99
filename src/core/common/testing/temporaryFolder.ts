import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, sep } from "node:path";
import { removeFolder } from "./removeFolder.ts";

const PREFIX = "velmora-run-";

/**
 * Gives a run of tests or measurements one folder for all that it, and every program it starts from now on, puts among
 * the system's temporary files. Answers how to remove it.
 */
export default async function ownTemporaryFolder(): Promise<() => Promise<void>> {
  const usual = tmpdir();
  const abandoned = readdirSync(usual).filter(isAbandoned);
  for (const name of abandoned) unmountDisksIn(join(usual, name));
  await Promise.all(abandoned.map((name) => removeFolder(join(usual, name))));
  const folder = mkdtempSync(join(usual, `${PREFIX}${process.pid}-`));
  for (const name of ["TMPDIR", "TEMP", "TMP"]) process.env[name] = folder;
  return () => removeFolder(folder);
}

/** Tests mount small disks, and a folder with one in it cannot be removed. */
function unmountDisksIn(folder: string): void {
  if (process.platform !== "linux") return;
  const mounted = readFileSync("/proc/mounts", "utf8")
    .split("\n")
    .map((line) => line.split(" ")[1]);
  for (const disk of mounted) if (disk?.startsWith(folder + sep)) execFileSync("umount", ["--lazy", disk]);
}

/** A run that was ended by force could not remove its folder. */
function isAbandoned(name: string): boolean {
  const run = name.startsWith(PREFIX) && Number.parseInt(name.slice(PREFIX.length), 10);
  if (!run) return false;
  try {
    process.kill(run, 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ESRCH";
  }
}
