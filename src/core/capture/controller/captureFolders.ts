import { join } from "node:path";
import { cameraFolderBeside, captureFolderBeside, defaultClipsRoot } from "#core/library/index.ts";

/** Where capture keeps its files, below the user's Videos folder. */

/** The helper records into it. */
export const captureCacheFolder = (videosFolder: string): string =>
  captureFolderBeside(defaultClipsRoot(videosFolder));

/** The helper leaves one manifest per trade in it. */
export const manifestFolder = (videosFolder: string): string => manifestsIn(captureCacheFolder(videosFolder));

export const manifestsIn = (cacheFolder: string): string => join(cacheFolder, "manifests");

export const cameraFolder = (videosFolder: string): string =>
  cameraFolderBeside(defaultClipsRoot(videosFolder));
