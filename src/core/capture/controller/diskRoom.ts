import { statfs } from "node:fs/promises";

/** About an hour of chart and camera. */
const LITTLE_ROOM_BYTES = 2 * 1024 ** 3;

/** What a trader should know before relying on this disk; nothing when it has room, or cannot be asked. */
export async function describeLittleRoom(folder: string): Promise<string | undefined> {
  const disk = await statfs(folder).catch(() => undefined);
  const freeBytes = disk ? disk.bavail * disk.bsize : Infinity;
  if (freeBytes >= LITTLE_ROOM_BYTES) return undefined;
  const megabytes = Math.floor(freeBytes / 1024 ** 2);
  return `Only ${megabytes} MB are free where Velmora records. Once they are used up, trades lose footage.`;
}
