import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { folderNameFor } from "./clipFolder.ts";
import { settleInterruptedExport } from "./interruptedExport.ts";
import { readSidecar } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";

/** Gives a library that has lost records those that the clips' own folders describe. */
export async function rebuildLostLibrary(store: ClipStore, clipsRoot: string): Promise<void> {
  // A library file that could not be opened may be intact, and is read at the next start.
  if (!store.isIncomplete || store.isUnread) return;
  const lost: ClipRecord[] = [];
  for (const name of await readdir(clipsRoot).catch(() => [])) {
    const clip = await readSidecar(join(clipsRoot, name)).catch(() => undefined);
    if (!clip || folderNameFor(clip.id) !== name) continue;
    const known = store.getClip(clip.id);
    if (!known || known.cloudSource) lost.push(await settleInterruptedExport(clip));
  }
  await Promise.all(lost.map((clip) => store.upsertClip(clip)));
}
