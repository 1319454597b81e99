import { open } from "node:fs/promises";

const waiting = new Set<string>();
let isFlushing = false;

/**
 * Has the disk hold a file's newest content, in case the power fails: systems keep it in memory for half a minute or
 * more. Nobody waits for it, so that a slow disk never holds up the recording.
 */
export function flushSoon(...paths: string[]): void {
  for (const path of paths) waiting.add(path);
  if (!isFlushing) void flushWaiting();
}

async function flushWaiting(): Promise<void> {
  isFlushing = true;
  for (const path of waiting) {
    waiting.delete(path);
    await flush(path).catch(() => {});
  }
  isFlushing = false;
}

async function flush(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
