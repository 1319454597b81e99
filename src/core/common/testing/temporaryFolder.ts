import { mkdtempSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeFolder } from "./removeFolder.ts";

const PREFIX = "velmora-run-";

/**
 * Gives a run of tests or measurements one folder for all that it, and every program it starts from now on, puts among
 * the system's temporary files. Answers how to remove it.
 */
export default async function ownTemporaryFolder(): Promise<() => Promise<void>> {
  const usual = tmpdir();
  const abandoned = readdirSync(usual).filter(isAbandoned);
  await Promise.all(abandoned.map((name) => removeFolder(join(usual, name))));
  const folder = mkdtempSync(join(usual, `${PREFIX}${process.pid}-`));
  for (const name of ["TMPDIR", "TEMP", "TMP"]) process.env[name] = folder;
  return () => removeFolder(folder);
}

/** A run that was ended by force could not remove its own. */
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
