import { freeBytes, ROOM_FOR_NEXT_TRADE } from "#core/library/index.ts";

/** A warning for the trader when the disk is almost full; nothing when it has room, or its room cannot be read. */
export async function describeLittleRoom(folder: string): Promise<string | undefined> {
  const free = await freeBytes(folder);
  if (free >= ROOM_FOR_NEXT_TRADE) return undefined;
  const megabytes = Math.floor(free / 1024 ** 2);
  return `Only ${megabytes} MB are free where Velmora records. Once they are used up, trades lose footage.`;
}
