import { rm } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import { PATIENCE_MS } from "./patience.ts";

const TRY_AGAIN_MS = 50;

/** Removes a folder even while a program that is ending writes there. The retries of `rm` itself miss new files. */
export async function removeFolder(path: string): Promise<void> {
  for (const end = Date.now() + PATIENCE_MS; ; await pause(TRY_AGAIN_MS)) {
    try {
      return await rm(path, { recursive: true, force: true });
    } catch (error) {
      if (Date.now() > end) throw error;
    }
  }
}
