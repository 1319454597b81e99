import { clipIdForSession } from "../clipIds.ts";
import { ClipStore } from "../store/clipStore.ts";
import { rawClip } from "./clips.ts";

/** A process that does nothing but write the library until it is killed or done. */

const CLIPS = 12;
export const WRITES = 1000;

/** The nth write: any clip, of any length. */
export function randomWrite(n: number) {
  const random = Number.parseInt(clipIdForSession(`write ${n}`).slice(0, 8), 16);
  const id = clipIdForSession(`clip ${random % CLIPS}`);
  return rawClip({ id, quantity: n, failureReason: "x".repeat(random % 100_000) });
}

/** Prints the number of each write once it is confirmed. */
export async function writeAtRandom(path: string): Promise<void> {
  const store = new ClipStore(path);
  await store.load();
  for (let n = 1; n <= WRITES; n += 1) {
    await store.upsertClip(randomWrite(n));
    process.stdout.write(`${n}\n`);
  }
}
