import { basename, dirname, join, sep } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { exists } from "../common/index.ts";

/** The path after its folder moved, maybe from a computer that separates names by the other slash. */
function movedPath<P extends string | undefined>(path: P, from: string, to: string): P | string {
  const [, separator, within] =
    (path?.startsWith(from) && /^([\\/]|$)(.*)/s.exec(path.slice(from.length))) || [];
  return within === undefined ? path : join(to, ...within.split(separator || sep));
}

/** A drive's top folder is never called gone: the drive may only be disconnected. */
const isGone = async (folder: string): Promise<boolean> =>
  folder !== dirname(folder) && !(await exists(folder));

/**
 * The record after its clip's folder moved to `directory`. Parent folders that are gone from the old place have moved
 * with it: when the user's home folder was renamed, the clip's picture among the user's pictures is found, too.
 */
export async function movedClip(
  clip: ClipRecord,
  directory: string,
  earlier = clip.vault?.directory ?? directory,
): Promise<ClipRecord> {
  let [from, to] = [earlier, directory];
  if (from === to) return clip;
  while (basename(from) === basename(to) && (await isGone(dirname(from))))
    [from, to] = [dirname(from), dirname(to)];
  const moved: ClipRecord = {
    ...clip,
    segments: clip.segments.map((segment) => ({
      ...segment,
      path: movedPath(segment.path, from, to),
      initializationPath: movedPath(segment.initializationPath, from, to),
    })),
  };
  for (const key of ["rawPath", "webcamPath", "exportPath", "thumbnailPath", "manifestPath"] as const)
    if (clip[key] !== undefined) moved[key] = movedPath(clip[key], from, to);
  if (clip.vault) moved.vault = { ...clip.vault, directory };
  if (clip.lastExport)
    moved.lastExport = { ...clip.lastExport, outputPath: movedPath(clip.lastExport.outputPath, from, to) };
  return moved;
}
