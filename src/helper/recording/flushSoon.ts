import { open } from "node:fs/promises";

const waiting = new Map<string, () => Promise<unknown>>();
let isWorking = false;

/**
 * Has the disk hold a file's newest content, in case the power fails: systems keep it in memory for half a minute or
 * more.
 */
export function flushSoon(...paths: string[]): void {
  for (const path of paths) workSoon(path, () => flush(path));
}

/**
 * Works on one file after the other, and does only the newest of what waits for each. Nobody waits for it: a busy disk
 * can take seconds, in which the recording must go on.
 */
export function workSoon(path: string, work: () => Promise<unknown>): void {
  waiting.set(path, work);
  if (!isWorking) void workThrough();
}

async function workThrough(): Promise<void> {
  isWorking = true;
  for (const [path, work] of waiting) {
    waiting.delete(path);
    await work().catch(() => {});
  }
  isWorking = false;
}

async function flush(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
