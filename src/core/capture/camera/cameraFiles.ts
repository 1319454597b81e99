import { mkdir, open, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { CameraFacts, JoinCameras } from "./types.ts";

/** A recording is named after the moment of its first picture, so that it can be used without the run that made it. */

const NAME = /^webcam-(\d+)\.webm$/;
/** The description of the streams stands at the very beginning. */
const HEADER_BYTES = 4096;

export const cameraFileName = (startedAtMs: number): string => `webcam-${Math.round(startedAtMs)}.webm`;

export async function cameraRecordings(folder: string): Promise<string[]> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  return names
    .filter((name) => basename(name).startsWith("webcam-") && name.endsWith(".webm"))
    .map((name) => join(folder, name));
}

interface CameraPart {
  path: string;
  startedAtMs: number;
  /** Of the moments that are looked for. */
  shownMs: number;
}

/**
 * What shows these moments, in epoch milliseconds. A full disk, sleep, a crash or a loose cable begins another recording:
 * those of one trade are joined, and where that fails it gets the one that shows most.
 */
export async function findCameraRecording(
  folder: string,
  fromMs: number,
  untilMs: number,
  joinCameras?: JoinCameras,
): Promise<CameraFacts | undefined> {
  const parts = await findParts(folder, fromMs, untilMs);
  const [first, second] = parts;
  if (!first) return undefined;
  const sounds = await Promise.all(parts.map(({ path }) => hasSound(path)));
  const describe = (part: CameraPart, path = part.path): CameraFacts => ({
    webcamPath: path,
    webcamOffsetSeconds: Math.round(part.startedAtMs - fromMs) / 1000,
    webcamHasAudio: sounds[parts.indexOf(part)] === true,
  });
  try {
    if (joinCameras && second && new Set(sounds).size === 1) {
      // What is joined once more takes its place.
      const path = join(folder, "joined", basename(first.path));
      await mkdir(dirname(path), { recursive: true });
      await joinCameras(parts, path);
      return describe(first, path);
    }
  } catch {}
  return describe(parts.reduce((most, part) => (part.shownMs > most.shownMs ? part : most)));
}

/** The earliest first. */
async function findParts(folder: string, fromMs: number, untilMs: number): Promise<CameraPart[]> {
  const starts = (await readdir(folder).catch(() => []))
    .map((name) => Number(NAME.exec(name)?.[1]))
    .filter((startedAtMs) => startedAtMs < untilMs)
    .sort((a, b) => a - b);
  const parts = await Promise.all(
    starts.map(async (startedAtMs, index) => {
      const path = join(folder, cameraFileName(startedAtMs));
      const writtenAtMs = await stat(path).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      );
      // There is one camera: it had ended when the next began.
      const endedAtMs = Math.min(writtenAtMs, starts[index + 1] ?? untilMs);
      return { path, startedAtMs, shownMs: endedAtMs - Math.max(startedAtMs, fromMs) };
    }),
  );
  return parts.filter(({ shownMs }) => shownMs >= 0);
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
