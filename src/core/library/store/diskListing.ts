import { basename, dirname, resolve } from "node:path";
import type { ClipRecord } from "#model/clip.ts";

/** Which records still have their media, judged from one look at the disk. */

export interface DiskListing {
  clipsRoot: string;
  /** Names directly in the root. */
  clipFolders: ReadonlySet<string>;
  presentPaths: ReadonlySet<string>;
  confirmGone: (path: string) => Promise<boolean>;
  /** Clips whose footage was looked for among interrupted recordings. Only these are dropped when they have no media. */
  searchedClipIds: ReadonlySet<string>;
}

/** The name of a folder that sits directly in the root; nothing for any other. */
export function rootFolderName(directory: string, clipsRoot: string): string | undefined {
  const [folder, root] = [resolve(directory), resolve(clipsRoot)];
  return dirname(folder) === root && folder !== root ? basename(folder) : undefined;
}

/** A clip without a folder of its own still has its media as long as one of these files exists. */
export function mediaPaths(clip: ClipRecord): string[] {
  const paths = [
    clip.rawPath,
    clip.exportPath,
    clip.manifestPath,
    ...clip.segments.flatMap(({ path, initializationPath }) => [path, initializationPath]),
  ];
  return [...new Set(paths.filter((path): path is string => Boolean(path)))];
}

/** A raw clip may be the trade being recorded right now: its files say nothing yet. */
const isFinished = ({ status }: ClipRecord) => status === "ready" || status === "failed";

/** What has to be checked for this clip besides the names in the root. */
export function pathsToVerify(clip: ClipRecord, clipsRoot: string): string[] {
  if (clip.cloudSource) return [];
  if (clip.vault) return rootFolderName(clip.vault.directory, clipsRoot) ? [] : [clip.vault.directory];
  return isFinished(clip) ? mediaPaths(clip) : [];
}

/** Proposes a clip to be dropped; the listing may be stale by now, so `confirmClipIsGone` decides. */
export function looksGone(clip: ClipRecord, listing: DiskListing): boolean {
  if (clip.cloudSource) return false;
  if (clip.vault) {
    const name = rootFolderName(clip.vault.directory, listing.clipsRoot);
    return name ? !listing.clipFolders.has(name) : !listing.presentPaths.has(clip.vault.directory);
  }
  if (!isFinished(clip)) return false;
  const paths = mediaPaths(clip);
  if (paths.length === 0) return listing.searchedClipIds.has(clip.id);
  return !paths.some((path) => listing.presentPaths.has(path));
}

/** Looks at the disk once more before this clip is dropped. */
export async function confirmClipIsGone(clip: ClipRecord, { confirmGone }: DiskListing): Promise<boolean> {
  const paths = clip.vault ? [clip.vault.directory] : mediaPaths(clip);
  for (const path of paths) if (!(await confirmGone(path))) return false;
  return true;
}
