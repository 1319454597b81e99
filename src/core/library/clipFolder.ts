import { dirname, join, resolve } from "node:path";
import type { ClipRecord } from "#model/clip.ts";

/** Where a clip's folder is, judged by names alone. */

export const defaultClipsRoot = (videosFolder: string): string => join(videosFolder, "Velmora", "Clips");

const MAX_NAME_LENGTH = 180;

export function folderNameFor(clipId: string): string {
  const name = clipId.replace(/[^A-Za-z0-9._-]/g, "_").replace(/^\.+/, "");
  return name.slice(0, MAX_NAME_LENGTH) || "unnamed-clip";
}

/** The folder's name when it sits directly in the root. */
export function rootFolderName(directory: string, clipsRoot: string): string | undefined {
  const absolute = resolve(directory);
  const root = resolve(clipsRoot);
  return dirname(absolute) === root && absolute !== root
    ? absolute.slice(root.length).replace(/^[\\/]/, "")
    : undefined;
}

/** The files by which a clip without a folder of its own is judged. */
export function unvaultedMediaPaths(clip: ClipRecord): string[] {
  const paths = [
    clip.rawPath,
    clip.exportPath,
    clip.manifestPath,
    ...clip.segments.flatMap(({ path, initializationPath }) => [path, initializationPath]),
  ];
  return [...new Set(paths.filter((path): path is string => Boolean(path)))];
}
