import type { ChildProcess } from "node:child_process";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";

/** What an export that a quit cut off would leave behind: programs that go on, folders that nobody needs. */

const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) child.kill("SIGKILL");
});

/** The program never outlives the application. */
export function endsWithApplication(child: ChildProcess): ChildProcess {
  running.add(child);
  const forget = () => running.delete(child);
  child.once("close", forget);
  child.once("error", forget);
  return child;
}

/** Deletes the working folders of earlier runs; to be called before the first operation of this one. */
export async function removeOldWorkingFolders(tempRoot: string): Promise<void> {
  const names = await readdir(tempRoot).catch(() => []);
  const old = names.filter((name) => name.startsWith("velmora-"));
  await Promise.allSettled(old.map((name) => rm(join(tempRoot, name), { recursive: true, force: true })));
}

/**
 * Deletes what earlier runs had written of a file when they were killed: names of `prefix`, the process, "-", the time
 * and `ending`.
 */
export async function removeOldStagingFiles(folder: string, prefix: string, ending: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const old = names.filter((name) => {
    if (!name.startsWith(prefix) || !name.endsWith(ending)) return false;
    const writer = name.slice(prefix.length, -ending.length);
    return /^\d+-\d+$/.test(writer) && !writer.startsWith(`${process.pid}-`);
  });
  await Promise.allSettled(old.map((name) => rm(join(folder, name))));
}
