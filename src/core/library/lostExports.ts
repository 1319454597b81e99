import { dirname } from "node:path";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { exportNamesOf } from "#model/exporting/exportName.ts";
import { exists, isInside } from "../common/index.ts";
import { isNotFound } from "./diskPresence.ts";
import type { ClipStore } from "./store/clipStore.ts";

/** Exported files that the trader has moved or deleted. */

interface Tools {
  /** Makes a picture of the recording. */
  stillOf(clip: ClipRecord): Promise<string | undefined>;
  apply(clipId: string, change: (latest: ClipRecord) => Partial<ClipRecord> | undefined): Promise<unknown>;
}

/** How many files are looked for at once, so that the page's requests are not held up. */
const AT_ONCE = 50;

export async function forgetLostExports(
  store: Pick<ClipStore, "listClips" | "getClip">,
  tools: Tools,
): Promise<void> {
  const exported = store.listClips(({ status, exportPath }) => status === "ready" && Boolean(exportPath));
  for (let first = 0; first < exported.length; first += AT_ONCE) {
    const some = exported.slice(first, first + AT_ONCE);
    const lost = await Promise.all(some.map(hasLostExport));
    // One by one, as each gets a new still.
    for (const { id } of some.filter((_, index) => lost[index])) {
      const clip = store.getClip(id);
      if (clip) await forgetLostExport(clip, tools);
    }
  }
}

/** If the clip's folder is missing, too, the drive may come back with it. */
async function hasLostExport({ exportPath, vault }: ListedClip): Promise<boolean> {
  if (!exportPath || !(await isNotFound(exportPath))) return false;
  const isInOwnFolder = vault !== undefined && isInside(exportPath, vault.directory);
  return exists(isInOwnFolder ? vault.directory : dirname(exportPath));
}

/** Notes that the clip's exported file is gone, if so, and shows the recording in place of its still. */
export async function forgetLostExport(clip: ClipRecord, { stillOf, apply }: Tools): Promise<void> {
  const { id, exportPath } = clip;
  if (!(await hasLostExport(clip))) return;
  const thumbnailPath = await stillOf({ ...clip, exportPath: undefined });
  await apply(id, (latest) =>
    latest.exportPath === exportPath
      ? {
          exportPath: undefined,
          lastExport: undefined,
          exportNames: exportNamesOf(latest),
          status: "raw",
          thumbnailPath,
        }
      : undefined,
  );
}
