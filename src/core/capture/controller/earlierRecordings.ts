import { mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { moveFile } from "#core/common/index.ts";
import { defaultClipsRoot, earlierFoldersBeside } from "#core/library/index.ts";
import { findParts } from "../camera/cameraFiles.ts";
import type { Delivery } from "../trades/footage.ts";
import { cameraFolder, captureCacheFolder, manifestFolder, manifestsIn } from "./captureFolders.ts";
import { lastHelperToFinish, manifestNames, readManifests } from "./footageOnDisk.ts";

interface Claims {
  isOwn(delivery: Delivery): boolean;
  /** Whether a clip plays from this camera recording. */
  isPlayed(path: string): boolean;
}

/**
 * Earlier versions recorded into one folder, also where computers share it. Moves this computer's own trades from there
 * to where they are recovered or released like all others. Answers the names of their manifests.
 */
export async function takeOverEarlier(videosFolder: string, { isOwn, isPlayed }: Claims): Promise<string[]> {
  const earlier = earlierFoldersBeside(defaultClipsRoot(videosFolder));
  const manifests = manifestsIn(earlier.cache);
  const own: string[] = [];
  for await (const { delivery } of readManifests(manifests, manifestNames(manifests)))
    if (isOwn(delivery)) own.push(basename(delivery.manifestPath));
  if (own.length === 0) return own;
  await lastHelperToFinish(manifests, own);

  const [footage, cameras] = [captureCacheFolder(videosFolder), cameraFolder(videosFolder)];
  for (const folder of [manifestFolder(videosFolder), cameras]) await mkdir(folder, { recursive: true });
  // Trades may share a file, which has moved with the first of them.
  const move = (path: string, folder: string) => moveFile(path, join(folder, basename(path))).catch(() => {});
  for await (const { delivery } of readManifests(manifests, own)) {
    const { segments, manifestPath } = delivery;
    const [from = 0, until = 0] = [segments[0]?.startedAt, segments.at(-1)?.endedAt];
    for (const { path } of await findParts(earlier.camera, from * 1000, until * 1000))
      if (!isPlayed(path)) await move(path, cameras);
    for (const { path, initializationPath } of segments)
      for (const file of [initializationPath, path]) await move(file, footage);
    await move(manifestPath, manifestFolder(videosFolder));
  }
  return own;
}
