import { join } from "node:path";
import { cameraFolderBeside, defaultClipsRoot } from "#core/library/index.ts";

/** Where capture keeps its files, below the user's Videos folder. */

/** The helper records into it. */
export const captureCacheFolder = (videosFolder: string): string =>
  join(videosFolder, "Velmora", "CaptureCache");

/** The helper leaves one manifest per trade in it. */
export const manifestFolder = (videosFolder: string): string =>
  join(captureCacheFolder(videosFolder), "manifests");

export const cameraFolder = (videosFolder: string): string =>
  cameraFolderBeside(defaultClipsRoot(videosFolder));
