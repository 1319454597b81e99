import { basename, dirname, sep } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { exists } from "../common/index.ts";

/** From one folder to another. */
export type Move = readonly [from: string, to: string];

/**
 * What moved with a clip's folder. When a folder around it has another name now, such as the user's own, that is
 * everything in there: its picture too.
 */
export async function wholeMove(from: string, to: string): Promise<Move> {
  let [before, now] = [from, to];
  while (basename(before) === basename(now) && before !== dirname(before)) {
    before = dirname(before);
    now = dirname(now);
  }
  return (await exists(before)) ? [from, to] : [before, now];
}

/** The path after its folder moved. */
function movedPath<P extends string | undefined>(path: P, from: string, to: string): P | string {
  return path === from || path?.startsWith(from + sep) ? to + path.slice(from.length) : path;
}

/** The record with every path that lay in the moved folder. */
export function movedClip(clip: ClipRecord, [from, to]: Move): ClipRecord {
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
