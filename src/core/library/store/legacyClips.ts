import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { describeError, isNodeError } from "../../common/index.ts";
import { folderNameFor } from "../clipFolder.ts";
import { clipIdForSession, legacySessionIdOf } from "../clipIds.ts";

export interface ClipIdMigration {
  migrated: number;
  superseded: number;
  directoriesRenamed: number;
  /** The folder, a colon and what went wrong. */
  directoryFailures: string[];
}

export interface MigratedClips extends ClipIdMigration {
  clips: ClipRecord[];
  deletedClipIds: string[];
  changed: boolean;
}

/** Moves the ids of earlier builds onto derived ids, and the clips' folders with them. */
export async function migrateLegacyClipIds(
  clips: readonly ClipRecord[],
  deletedClipIds: readonly string[],
): Promise<MigratedClips> {
  const taken = new Set(clips.map(({ id }) => id));
  const newIds = new Map<string, string>();
  const result: MigratedClips = {
    migrated: 0,
    superseded: 0,
    directoriesRenamed: 0,
    directoryFailures: [],
    clips: [],
    deletedClipIds: [],
    changed: false,
  };

  for (const clip of clips) {
    const sessionId = legacySessionIdOf(clip.id);
    if (!sessionId) {
      result.clips.push(clip);
      continue;
    }
    const id = clipIdForSession(sessionId);
    newIds.set(clip.id, id);
    if (taken.has(id)) {
      result.superseded += 1;
      continue;
    }
    taken.delete(clip.id);
    taken.add(id);
    result.migrated += 1;
    result.clips.push(await moveClip(clip, id, result));
  }

  const tombstones = deletedClipIds.map((id) => {
    const sessionId = legacySessionIdOf(id);
    return newIds.get(id) ?? (sessionId ? clipIdForSession(sessionId) : id);
  });
  result.deletedClipIds = [...new Set(tombstones)];
  result.changed =
    newIds.size > 0 ||
    result.deletedClipIds.length !== deletedClipIds.length ||
    result.deletedClipIds.some((id, index) => id !== deletedClipIds[index]);
  return result;
}

async function moveClip(clip: ClipRecord, id: string, report: ClipIdMigration): Promise<ClipRecord> {
  const from = clip.vault?.directory;
  const to = from && siblingDirectory(from, id);
  if (!from || !to || to === from) return { ...clip, id };
  try {
    await rename(from, to);
  } catch (error) {
    // An earlier start may have moved the folder and ended before it could write so.
    const movedBefore = isNodeError(error, "ENOENT") && existsSync(to);
    if (!movedBefore) {
      report.directoryFailures.push(`${from}: ${describeError(error)}`);
      return { ...clip, id };
    }
  }
  report.directoriesRenamed += 1;
  return repointRecord(clip, id, from, to);
}

const siblingDirectory = (directory: string, id: string): string =>
  join(dirname(directory), folderNameFor(id));

/** The path after its folder moved. */
function repoint<P extends string | undefined>(path: P, from: string, to: string): P | string {
  return path === from || path?.startsWith(from + sep) ? to + path.slice(from.length) : path;
}

/** The record under its new id, with its folder and every path inside it moved. */
function repointRecord(clip: ClipRecord, id: string, from: string, to: string): ClipRecord {
  const moved: ClipRecord = {
    ...clip,
    id,
    segments: clip.segments.map((segment) => ({
      ...segment,
      path: repoint(segment.path, from, to),
      initializationPath: repoint(segment.initializationPath, from, to),
    })),
  };
  for (const key of ["rawPath", "webcamPath", "exportPath", "thumbnailPath", "manifestPath"] as const)
    if (clip[key] !== undefined) moved[key] = repoint(clip[key], from, to);
  if (clip.vault) moved.vault = { ...clip.vault, directory: to };
  if (clip.lastExport)
    moved.lastExport = { ...clip.lastExport, outputPath: repoint(clip.lastExport.outputPath, from, to) };
  return moved;
}
