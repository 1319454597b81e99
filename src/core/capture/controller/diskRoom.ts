import { freeBytes, ROOM_FOR_NEXT_TRADE } from "#core/library/index.ts";

/** What a trader should know before relying on this disk; nothing when it has room, or cannot be asked. */
export async function describeLittleRoom(folder: string): Promise<string | undefined> {
  const free = await freeBytes(folder);
  if (free >= ROOM_FOR_NEXT_TRADE) return undefined;
  const megabytes = Math.floor(free / 1024 ** 2);
  return `Only ${megabytes} MB are free where Velmora records. Once they are used up, trades lose footage.`;
}
