import { sep } from "node:path";
import type { ClipRecord } from "#model/clip.ts";

/** The path after its folder moved. */
function movedPath<P extends string | undefined>(path: P, from: string, to: string): P | string {
  return path === from || path?.startsWith(from + sep) ? to + path.slice(from.length) : path;
}

/** The record with every path that lay in the moved folder. */
export function movedClip(clip: ClipRecord, from: string, to: string): ClipRecord {
  if (from === to) return clip;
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
  if (clip.vault) moved.vault = { ...clip.vault, directory: movedPath(clip.vault.directory, from, to) };
  if (clip.lastExport)
    moved.lastExport = { ...clip.lastExport, outputPath: movedPath(clip.lastExport.outputPath, from, to) };
  return moved;
}
