import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { exportNamesOf } from "#model/exporting/exportName.ts";
import { exists, isInside } from "../common/index.ts";
import { isNotFound } from "./diskPresence.ts";
import { leavesFolder } from "./ownFiles.ts";
import type { ClipStore } from "./store/clipStore.ts";

/** Exported files that were moved, deleted or replaced, or put back. */

interface Tools {
  /** Makes a picture of the exported file, or of the recording where there is none. */
  stillOf(clip: ClipRecord): Promise<string | undefined>;
  apply(clipId: string, change: (latest: ClipRecord) => Partial<ClipRecord> | undefined): Promise<unknown>;
}

/** How many files are looked for at once, so that the page's requests are not held up. */
const AT_ONCE = 50;

export async function followExports(
  store: Pick<ClipStore, "listClips" | "getClip">,
  tools: Tools,
): Promise<void> {
  const exported = store.listClips(
    (clip) => isMissed(clip) || (clip.status === "ready" && !!clip.exportPath),
  );
  for (let first = 0; first < exported.length; first += AT_ONCE) {
    const some = exported.slice(first, first + AT_ONCE);
    const places = await Promise.all(some.map(placeOfExport));
    // One by one, as each gets a new still.
    for (const { id } of some.filter(({ exportPath }, index) => places[index] !== exportPath)) {
      const clip = store.getClip(id);
      if (clip) await followExport(clip, tools);
    }
  }
}

/** The clip's exported file was gone at the last look, and may be back. */
const isMissed = ({ status, exportPath, lastExport }: ListedClip): boolean =>
  status === "raw" && !exportPath && lastExport !== undefined;

/** File systems and sync programs round a file's time to two seconds at most. */
const ROUNDING_MS = 2_000;

/**
 * Whether the clip's exported video lies at its place, which its size and time tell. Anything else there is somebody else's
 * work, or has come only in part.
 */
export async function hasExportedFile({ exportPath, lastExport, vault }: ListedClip): Promise<boolean> {
  if (!exportPath) return false;
  const file = await stat(exportPath).catch(() => undefined);
  if (!file?.isFile() || file.size === 0 || (await leavesFolder({ vault }, exportPath))) return false;
  // Earlier builds did not note these.
  if (lastExport?.outputPath !== exportPath) return true;
  const { fileBytes, fileTime = file.mtimeMs } = lastExport;
  return file.size === fileBytes && Math.abs(file.mtimeMs - fileTime) <= ROUNDING_MS;
}

/** Where the exported file is now: nowhere once it was moved, deleted or replaced, until the same file is back. */
async function placeOfExport(clip: ListedClip): Promise<string | undefined> {
  const { exportPath, lastExport, vault } = clip;
  if (exportPath) {
    // What cannot be reached now may be right.
    if (!(await isNotFound(exportPath)))
      return !(await exists(exportPath)) || (await hasExportedFile(clip)) ? exportPath : undefined;
    // If the clip's folder is missing, too, the drive may come back with it.
    const isInOwnFolder = vault !== undefined && isInside(exportPath, vault.directory);
    return (await exists(isInOwnFolder ? vault.directory : dirname(exportPath))) ? undefined : exportPath;
  }
  if (!isMissed(clip)) return undefined;
  const { outputPath } = lastExport!;
  return (await hasExportedFile({ ...clip, exportPath: outputPath })) ? outputPath : undefined;
}

/** Notes that the clip's exported file is gone, if so, or back, and makes its still anew. */
export async function followExport(clip: ClipRecord, { stillOf, apply }: Tools): Promise<void> {
  const exportPath = await placeOfExport(clip);
  if (exportPath === clip.exportPath) return;
  const thumbnailPath = await stillOf({ ...clip, exportPath });
  await apply(clip.id, (latest) =>
    latest.exportPath === clip.exportPath && latest.status === clip.status
      ? {
          exportPath,
          exportNames: exportNamesOf(latest),
          status: exportPath ? "ready" : "raw",
          thumbnailPath,
        }
      : undefined,
  );
}
