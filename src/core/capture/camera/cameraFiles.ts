import { mkdir, open, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { CameraFacts, JoinCameras } from "./types.ts";

/** A recording is named after the moment of its first picture, so that it can still be used after a crash. */

const NAME = /^webcam-(\d+)\.webm$/;
const JOINED_FOLDER = "joined";
const LEAST_PART_MS = 500;
/** So much of a file is read to learn which streams it has. */
const HEADER_BYTES = 4096;

export const cameraFileName = (startedAtMs: number): string => `webcam-${Math.round(startedAtMs)}.webm`;

export async function cameraRecordings(folder: string): Promise<string[]> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  return names
    .filter((name) => basename(name).startsWith("webcam-") && name.endsWith(".webm"))
    .map((name) => join(folder, name));
}

/**
 * The camera's recording of these moments, in epoch milliseconds. A long session, a full disk, sleep, a crash or a loose
 * cable begins another file: those of one trade are joined, and where that fails the one that shows most is taken.
 */
export async function findCameraRecording(
  folder: string,
  fromMs: number,
  untilMs: number,
  joinCameras?: JoinCameras,
): Promise<CameraFacts | undefined> {
  const parts = await findParts(folder, fromMs, untilMs);
  if (parts.length === 0) return undefined;
  const describe = (path: string, startedAtMs: number, hasSound: boolean): CameraFacts => ({
    webcamPath: path,
    webcamOffsetSeconds: Math.round(startedAtMs - fromMs) / 1000,
    webcamHasAudio: hasSound,
  });
  const worthJoining = parts.filter(({ shownMs }) => shownMs >= LEAST_PART_MS);
  try {
    if (joinCameras && worthJoining.length > 1) {
      const path = join(folder, JOINED_FOLDER, cameraFileName(fromMs));
      await mkdir(dirname(path), { recursive: true });
      const startedAtMs = await joinCameras(worthJoining, path, fromMs, untilMs);
      return describe(
        path,
        startedAtMs,
        worthJoining.some(({ hasSound }) => hasSound),
      );
    }
  } catch {}
  const { path, startedAtMs, hasSound } = parts.reduce((most, part) =>
    part.shownMs > most.shownMs ? part : most,
  );
  return describe(path, startedAtMs, hasSound);
}

/** The recordings that show something of that time, the earliest first. */
export async function findParts(folder: string, fromMs: number, untilMs: number) {
  const starts = (await readdir(folder).catch(() => []))
    .map((name) => Number(NAME.exec(name)?.[1]))
    .filter((startedAtMs) => startedAtMs < untilMs)
    .sort((a, b) => a - b);
  const parts = [];
  for (const [index, startedAtMs] of starts.entries()) {
    const path = join(folder, cameraFileName(startedAtMs));
    const file = await stat(path).catch(() => undefined);
    // The camera was stopped before its first picture was written.
    if (!file?.size) continue;
    // There is one camera, so each recording had ended when the next began.
    const endedAtMs = Math.min(file.mtimeMs, starts[index + 1] ?? untilMs);
    const shownMs = endedAtMs - Math.max(startedAtMs, fromMs);
    if (shownMs >= 0) parts.push({ path, startedAtMs, shownMs, hasSound: await hasSound(path) });
  }
  return parts;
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
