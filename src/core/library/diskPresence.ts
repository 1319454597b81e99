import { stat } from "node:fs/promises";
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
  if (!(await isNotFound(parent))) return true;
  return parent === clipsRoot && isDeletedFromDisk(clipsRoot, "");
}

const isNotFound = (path: string): Promise<boolean> =>
  stat(path).then(
    () => false,
    (error) => isNodeError(error, "ENOENT"),
  );
