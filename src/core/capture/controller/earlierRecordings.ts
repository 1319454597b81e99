import { mkdir, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isOfOtherComputer, moveFile } from "#core/common/index.ts";
import { defaultClipsRoot, earlierFoldersBeside } from "#core/library/index.ts";
import { findParts } from "../camera/cameraFiles.ts";
import { PRESENCE_FILE } from "../camera/presence.ts";
import type { Delivery } from "../trades/footage.ts";
import { cameraFolder, captureCacheFolder, manifestFolder, manifestsIn } from "./captureFolders.ts";
import { lastHelperToFinish, manifestNames, readManifests } from "./footageOnDisk.ts";

/** A sync program may bring the file of a trade that another computer still records after minutes. */
const UNDER_WAY_MS = 3_600_000;

interface Claims {
  isOwn(delivery: Delivery): boolean;
  /** Whether the library waits for the trade's footage. */
  isAwaited(delivery: Delivery): boolean;
  /** Whether a clip plays from this camera recording. */
  isPlayed(path: string): boolean;
}

/**
 * Moves this computer's own trades to where they are recovered or released like all others, and answers the names of their
 * manifests. They may lie in the folder into which all computers recorded up to schema 4 of the library, or in that of a
 * computer that broke down in a trade, and whose library was copied here.
 */
export async function takeOverEarlier(videosFolder: string, claims: Claims): Promise<string[]> {
  const earlier = earlierFoldersBeside(defaultClipsRoot(videosFolder));
  const own = await takeOver(videosFolder, earlier, claims.isOwn, claims);
  const isLeft = async (delivery: Delivery) =>
    claims.isAwaited(delivery) && (await stat(delivery.manifestPath!)).mtimeMs < Date.now() - UNDER_WAY_MS;
  for (const cache of await cachesOfOthers(videosFolder)) {
    const folders = { cache, camera: join(cache, basename(cameraFolder(videosFolder))) };
    own.push(...(await takeOver(videosFolder, folders, isLeft, claims)));
  }
  return own;
}

async function cachesOfOthers(videosFolder: string): Promise<string[]> {
  const cache = captureCacheFolder(videosFolder);
  const entries = await readdir(dirname(cache), { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && isOfOtherComputer(entry.name))
    .map(({ name }) => join(dirname(cache), name));
}

async function takeOver(
  videosFolder: string,
  { cache, camera }: { cache: string; camera: string },
  isOwn: (delivery: Delivery) => boolean | Promise<boolean>,
  { isPlayed }: Claims,
): Promise<string[]> {
  const manifests = manifestsIn(cache);
  const own: string[] = [];
  for await (const { delivery } of readManifests(manifests, manifestNames(manifests)))
    if (await isOwn(delivery)) own.push(basename(delivery.manifestPath));
  if (own.length === 0) return own;
  await lastHelperToFinish(manifests, own);

  const [footage, cameras] = [captureCacheFolder(videosFolder), cameraFolder(videosFolder)];
  for (const folder of [manifestFolder(videosFolder), cameras]) await mkdir(folder, { recursive: true });
  // Trades may share a file, which has moved with the first of them.
  const move = (path: string, folder: string) => moveFile(path, join(folder, basename(path))).catch(() => {});
  for await (const { delivery } of readManifests(manifests, own)) {
    const { segments, manifestPath } = delivery;
    const [from = 0, until = 0] = [segments[0]?.startedAt, segments.at(-1)?.endedAt];
    for (const { path } of await findParts(camera, from * 1000, until * 1000))
      if (!isPlayed(path)) await move(path, cameras);
    for (const { path, initializationPath } of segments)
      for (const file of [initializationPath, path]) await move(file, footage);
    await move(manifestPath, manifestFolder(videosFolder));
  }
  await move(join(camera, PRESENCE_FILE), cameras);
  return own;
}
