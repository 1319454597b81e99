import { join } from "node:path";

export const defaultClipsRoot = (videosFolder: string): string => join(videosFolder, "Velmora", "Clips");

const MAX_NAME_LENGTH = 180;

/** What the folder of a deleted clip is called while the trash does not take it: a note for which every disk has room. */
export const asideOf = (directory: string): string => `${directory}.deleted`;

export function folderNameFor(clipId: string): string {
  const name = clipId.replace(/[^A-Za-z0-9._-]/g, "_").replace(/^\.+/, "");
  return name.slice(0, MAX_NAME_LENGTH) || "unnamed-clip";
}
