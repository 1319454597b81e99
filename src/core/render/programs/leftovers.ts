import { type ChildProcess, execFile } from "node:child_process";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { isLink, markOfThisComputer } from "#core/common/index.ts";

/** Clears away what an export leaves behind when the application quits: running programs and working folders. */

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

export const WORKING_FOLDER_PREFIX = "velmora-";

/** Deletes the working folders of earlier runs; to be called before the first operation of this one. */
export async function removeOldWorkingFolders(tempRoot: string): Promise<void> {
  const names = await readdir(tempRoot).catch(() => []);
  const old = names.filter((name) => name.startsWith(WORKING_FOLDER_PREFIX));
  if (old.length > 0 && process.platform !== "win32") await endProgramsIn(tempRoot).catch(() => {});
  await Promise.allSettled(old.map((name) => rm(join(tempRoot, name), { recursive: true, force: true })));
}

/** When the application was killed, its exports may still be running. Windows ends them itself. */
async function endProgramsIn(tempRoot: string): Promise<void> {
  const { stdout } = await promisify(execFile)("ps", ["-axww", "-o", "pid=,command="], {
    maxBuffer: 2 ** 26,
  });
  const inWorkingFolder = join(tempRoot, WORKING_FOLDER_PREFIX);
  for (const line of stdout.split("\n")) {
    if (!line.includes("ffmpeg") || !line.includes(inWorkingFolder)) continue;
    try {
      process.kill(Number.parseInt(line, 10), "SIGKILL");
    } catch {
      // It has ended meanwhile.
    }
  }
}

/** Until a file is complete it has a hidden name that tells which process of which computer writes it. */
export const unfinishedName = (name: string, extension: string): string =>
  `.${name}-${process.pid}-${uniqueMilliseconds()}-${markOfThisComputer()}.tmp${extension}`;

/** One without a computer's mark is of this one. */
const UNFINISHED_NAME = /^\..+-(\d+)-\d+(?:-(computer-\w+))?\.tmp\b/;

let lastMilliseconds = 0;
function uniqueMilliseconds(): number {
  lastMilliseconds = Math.max(Date.now(), lastMilliseconds + 1);
  return lastMilliseconds;
}

/**
 * Deletes the unfinished files of this computer's earlier runs, but none behind a link. With `ofThisRun` also this run's,
 * once nothing writes there any more.
 */
export async function removeUnfinished(folder: string, { ofThisRun = false } = {}): Promise<void> {
  const names = (await isLink(folder)) ? [] : await readdir(folder).catch(() => []);
  const old = names.filter((name) => {
    const [, writer, computer = markOfThisComputer()] = UNFINISHED_NAME.exec(name) ?? [];
    return writer && computer === markOfThisComputer() && (ofThisRun || Number(writer) !== process.pid);
  });
  await Promise.allSettled(old.map((name) => rm(join(folder, name))));
}
