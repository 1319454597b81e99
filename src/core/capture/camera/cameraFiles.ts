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

/** The recording that shows most of these moments, in epoch milliseconds. A full disk, sleep or a crash begins another. */
export async function findCameraRecording(
  folder: string,
  fromMs: number,
  untilMs: number,
): Promise<CameraFacts | undefined> {
  const starts = (await readdir(folder).catch(() => []))
    .map((name) => Number(NAME.exec(name)?.[1]))
    .filter((startedAtMs) => startedAtMs < untilMs)
    .sort((a, b) => a - b);
  const recordings = await Promise.all(
    starts.map(async (startedAtMs, index) => {
      const webcamPath = join(folder, cameraFileName(startedAtMs));
      const writtenAtMs = await stat(webcamPath).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      );
      // There is one camera: it had ended when the next began.
      const endedAtMs = Math.min(writtenAtMs, starts[index + 1] ?? untilMs);
      return { webcamPath, startedAtMs, shownMs: endedAtMs - Math.max(startedAtMs, fromMs) };
    }),
  );
  const [best] = recordings.sort((a, b) => b.shownMs - a.shownMs);
  if (!best || best.shownMs < 0) return undefined;
  const { webcamPath, startedAtMs } = best;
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
