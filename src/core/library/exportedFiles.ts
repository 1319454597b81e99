import type { Stats } from "node:fs";
import { lstat, open, stat } from "node:fs/promises";
import { dirname } from "node:path";
import type { ClipRecord, ExportOutcome, ListedClip } from "#model/clip.ts";
import { exists, isInside, isNodeError, sha256Of } from "../common/index.ts";
import { statusAtRest } from "./interruptedExport.ts";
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

const MARKED_BYTES = 64 * 1024;

/** By which an exported file is known again. Its time is not: archives, sync programs and clouds set their own. */
export async function fileFacts(path: string): Promise<Pick<ExportOutcome, "fileBytes" | "fileMark">> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const end = { buffer: Buffer.alloc(MARKED_BYTES), position: Math.max(0, size - MARKED_BYTES) };
    const { buffer, bytesRead } = await file.read(end);
    return { fileBytes: size, fileMark: sha256Of(buffer.subarray(0, bytesRead)) };
  } finally {
    await file.close();
  }
}

/**
 * Any other file in the place of the clip's exported video is somebody else's work, or has come only in part. Its size
 * tells it for a card. Nothing is read for that, as a cloud's folder would download each video.
 */
const isExportOf = ({ exportPath, lastExport }: ListedClip, { size }: Stats): boolean =>
  lastExport?.outputPath === exportPath ? size === lastExport?.fileBytes : size > 0;

/** Whether the clip's exported video lies at its place, as it was made. To be asked before it leaves. */
export async function hasExportedFile(clip: ListedClip): Promise<boolean> {
  const { exportPath = "", lastExport } = clip;
  const file = await stat(exportPath).catch(() => undefined);
  if (!file?.isFile() || !isExportOf(clip, file) || (await leavesFolder(clip, exportPath))) return false;
  // The exports of libraries up to schema 4 have no mark.
  if (lastExport?.outputPath !== exportPath || !lastExport.fileMark) return true;
  const { fileMark } = await fileFacts(exportPath).catch(() => ({ fileMark: undefined }));
  return fileMark === lastExport.fileMark;
}

/** Where the exported file is now: nowhere once it was moved, deleted or replaced, until the same file is back. */
async function placeOfExport(clip: ListedClip): Promise<string | undefined> {
  const { exportPath, lastExport, vault } = clip;
  if (exportPath) {
    const file = await lstat(exportPath).catch((error) =>
      isNodeError(error, "ENOENT") ? undefined : "unreachable",
    );
    if (file === "unreachable") return exportPath;
    // A link is there even when the drive it leads to is not.
    if (file) return file.isSymbolicLink() || isExportOf(clip, file) ? exportPath : undefined;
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
          status: statusAtRest({ exportPath }),
          thumbnailPath,
        }
      : undefined,
  );
}
