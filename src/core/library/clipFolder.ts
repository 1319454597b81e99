import { dirname, join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { exists, markOfThisComputer } from "../common/index.ts";

export const defaultClipsRoot = (videosFolder: string): string => join(videosFolder, "Velmora", "Clips");

/**
 * Recordings lie beside the clips, each of which takes its part from there. Where computers share the folder, each has its
 * own: what one of them is still recording, another would take for left behind.
 */
export const captureFolderBeside = (clipsRoot: string): string =>
  join(earlierFoldersBeside(clipsRoot).cache, markOfThisComputer());

export const cameraFolderBeside = (clipsRoot: string): string =>
  join(captureFolderBeside(clipsRoot), "Webcam");

/** Where all these computers kept their recordings, up to schema 4 of the library. */
export const earlierFoldersBeside = (clipsRoot: string): { cache: string; camera: string } => ({
  cache: join(dirname(clipsRoot), "CaptureCache"),
  camera: join(dirname(clipsRoot), "Webcam"),
});

const MAX_NAME_LENGTH = 180;

export function folderNameFor(clipId: string): string {
  const name = clipId.replace(/[^A-Za-z0-9._-]/g, "_").replace(/^\.+/, "");
  return name.slice(0, MAX_NAME_LENGTH) || "unnamed-clip";
}

export const FOLDER_IS_AWAY =
  "The clip's folder is not there. If it lies on a drive that is not connected, connect it.";

/** Whether the clip's folder is missing. It may come back with its drive, so its footage must not be called lost. */
export const isFolderAway = async ({ vault }: Pick<ClipRecord, "vault">): Promise<boolean> =>
  vault !== undefined && !(await exists(vault.directory));
