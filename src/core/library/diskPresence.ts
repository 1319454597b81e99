import { lstat, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { isNodeError } from "../common/index.ts";

/**
 * Whether the path was deleted. A folder on a drive that is unplugged or cannot be reached looks missing too, so
 * only a clean "not found" inside a folder that is still there counts. A deleted `clipsRoot` takes the clips in
 * it along.
 */
export async function isDeletedFromDisk(path: string, clipsRoot: string): Promise<boolean> {
  if (!(await isNotFound(path))) return false;
  const parent = dirname(path);
  if (await canBeReached(parent)) return true;
  return parent === clipsRoot && isDeletedFromDisk(clipsRoot, "");
}

/** A link is there even when the drive it leads to is not. */
const isNotFound = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => false,
    (error) => isNodeError(error, "ENOENT"),
  );

const canBeReached = (folder: string): Promise<boolean> =>
  stat(folder).then(
    () => true,
    () => false,
  );
