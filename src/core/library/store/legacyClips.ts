import { rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { describeError } from "../../common/index.ts";
import { folderNameFor } from "../clipFolder.ts";
import { currentClipId } from "../clipIds.ts";
import { movedClip } from "../movedClip.ts";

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

/** Gives clips that are named after their session the ids of today, and renames their folders to match. */
export async function migrateLegacyClipIds(
  clips: readonly ClipRecord[],
  deletedClipIds: readonly string[],
  others: readonly { id: string }[],
): Promise<MigratedClips> {
  const taken = new Set([...clips, ...others].map(({ id }) => id));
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
    const id = currentClipId(clip.id);
    if (taken.has(id)) {
      result.superseded += 1;
      continue;
    }
    taken.delete(clip.id);
    taken.add(id);
    result.migrated += 1;
    result.clips.push(await moveClip(clip, id, result));
  }

  result.deletedClipIds = [...new Set(deletedClipIds.map(currentClipId))];
  result.changed =
    result.migrated + result.superseded > 0 ||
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
    report.directoryFailures.push(`${from}: ${describeError(error)}`);
    return { ...clip, id };
  }
  report.directoriesRenamed += 1;
  return { ...(await movedClip(clip, to)), id };
}

const siblingDirectory = (directory: string, id: string): string =>
  join(dirname(directory), folderNameFor(id));
