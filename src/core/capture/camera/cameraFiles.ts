import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { CameraFacts } from "./types.ts";

/** A recording is named after the moment of its first picture, so that it can be used without the run that made it. */

const NAME = /^webcam-(\d+)\.webm$/;
/** The description of the streams stands at the very beginning. */
const HEADER_BYTES = 4096;

export const cameraFileName = (startedAtMs: number): string => `webcam-${Math.round(startedAtMs)}.webm`;

/** What an interrupted run recorded of these moments, in epoch milliseconds. */
export async function findCameraRecording(
  folder: string,
  fromMs: number,
  untilMs: number,
): Promise<CameraFacts | undefined> {
  const starts = (await readdir(folder).catch(() => []))
    .map((name) => Number(NAME.exec(name)?.[1]))
    .filter((startedAtMs) => startedAtMs < untilMs);
  if (starts.length === 0) return undefined;
  const startedAtMs = Math.max(...starts);
  const webcamPath = join(folder, cameraFileName(startedAtMs));
  if ((await stat(webcamPath)).mtimeMs < fromMs) return undefined;
  const webcamHasAudio = (await readStart(webcamPath)).includes("A_OPUS");
  return { webcamPath, webcamOffsetSeconds: Math.round(startedAtMs - fromMs) / 1000, webcamHasAudio };
}

async function readStart(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_BYTES));
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
