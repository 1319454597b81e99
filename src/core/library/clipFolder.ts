import { join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { sanitizeFileNamePart } from "#model/exporting/exportName.ts";
import { tickerOf } from "#model/trades.ts";

export const defaultClipsRoot = (videosFolder: string): string => join(videosFolder, "Velmora", "Clips");

const MAX_NAME_LENGTH = 180;

export function folderNameFor(clipId: string): string {
  const name = clipId.replace(/[^A-Za-z0-9._-]/g, "_").replace(/^\.+/, "");
  return name.slice(0, MAX_NAME_LENGTH) || "unnamed-clip";
}

/** In the trash nobody would know a folder by its clip's id alone: the ticker and the local time stand before it. */
export const trashNameFor = (clip: ClipRecord): string =>
  `${sanitizeFileNamePart(`${tickerOf(clip)} ${new Date(clip.closedAt).toLocaleString("sv")}`, "clip")} ${folderNameFor(clip.id)}`;

/** The folder's own name, also when it comes back from the trash. */
export const nameBeforeTrash = (name: string): string => name.slice(name.lastIndexOf(" ") + 1);
