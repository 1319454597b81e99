import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { CameraFacts } from "./types.ts";

/** A recording is named after the moment of its first picture, so that it can be used without the run that made it. */

const NAME = /^webcam-(\d+)\.webm$/;
/** The description of the streams stands at the very beginning. */
const HEADER_BYTES = 4096;

export const cameraFileName = (startedAtMs: number): string => `webcam-${Math.round(startedAtMs)}.webm`;

export async function cameraRecordings(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => []);
  return names
    .filter((name) => name.startsWith("webcam-") && name.endsWith(".webm"))
    .map((name) => join(folder, name));
}

/**
 * What shows most of these moments, in epoch milliseconds: a full disk, sleep, a crash or a loose cable begins another
 * recording.
 */
export async function findCameraRecording(
  folder: string,
  fromMs: number,
  untilMs: number,
): Promise<CameraFacts | undefined> {
  const starts = (await readdir(folder).catch(() => []))
    .map((name) => Number(NAME.exec(name)?.[1]))
    .filter((startedAtMs) => startedAtMs < untilMs)
    .sort((a, b) => a - b);
  let most: { path: string; startedAtMs: number; shownMs: number } | undefined;
  for (const [index, startedAtMs] of starts.entries()) {
    const path = join(folder, cameraFileName(startedAtMs));
    const file = await stat(path).catch(() => undefined);
    // The camera was stopped before its first picture was written.
    if (!file?.size) continue;
    // There is one camera: it had ended when the next began.
    const endedAtMs = Math.min(file.mtimeMs, starts[index + 1] ?? untilMs);
    const shownMs = endedAtMs - Math.max(startedAtMs, fromMs);
    if (shownMs >= 0 && shownMs > (most?.shownMs ?? -1)) most = { path, startedAtMs, shownMs };
  }
  return (
    most && {
      webcamPath: most.path,
      webcamOffsetSeconds: Math.round(most.startedAtMs - fromMs) / 1000,
      webcamHasAudio: await hasSound(most.path),
    }
  );
}

async function hasSound(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_BYTES));
    return buffer.subarray(0, bytesRead).includes("A_OPUS");
  } finally {
    await file.close();
  }
}
