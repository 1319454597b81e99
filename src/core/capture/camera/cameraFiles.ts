import { mkdir, open, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { SourceRange } from "#model/effectiveEdit.ts";
import { sameData } from "#model/sameData.ts";
import type { CameraFacts, JoinCameras } from "./types.ts";

/**
 * A recording is named after the moment of its first picture, so that it can still be used after a crash. It shows the
 * trader throughout, unless its name says that it has the voice alone, and has a sound track only if the microphone was on.
 * So the files alone tell when the trader was seen and heard.
 */

const NAME = /^webcam-(\d+)(-voice)?\.webm$/;
const JOINED_FOLDER = "joined";
const LEAST_PART_MS = 500;
/** A camera starts and ends a moment before or after the screen recording. */
const UNNOTICED_MS = 2000;
/** So much of a file is read to learn which streams it has. */
const HEADER_BYTES = 4096;

export const cameraFileName = (startedAtMs: number, isFilmed = true): string =>
  `webcam-${Math.round(startedAtMs)}${isFilmed ? "" : "-voice"}.webm`;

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
  const describe = (path: string, startedAtMs: number, shown: readonly CameraPart[]): CameraFacts => {
    const when = (isPart: (part: CameraPart) => boolean) =>
      stretchesOf(shown.filter(isPart), fromMs, untilMs);
    const filmed = when(({ isFilmed }) => isFilmed);
    const voiced = when(({ hasSound }) => hasSound);
    const isThroughout = filmed[0]?.start === 0 && filmed[0].end * 1000 > untilMs - fromMs;
    return {
      webcamPath: path,
      webcamOffsetSeconds: Math.round(startedAtMs - fromMs) / 1000,
      webcamHasAudio: voiced.length > 0,
      ...(!isThroughout && { filmed }),
      ...(voiced.length > 0 && !sameData(voiced, filmed) && { voiced }),
    };
  };
  const worthJoining = parts.filter(({ shownMs }) => shownMs >= LEAST_PART_MS);
  try {
    if (joinCameras && worthJoining.length > 1) {
      const path = join(folder, JOINED_FOLDER, cameraFileName(fromMs));
      await mkdir(dirname(path), { recursive: true });
      const startedAtMs = await joinCameras(worthJoining, path, fromMs, untilMs);
      return describe(path, startedAtMs, worthJoining);
    }
  } catch {}
  const most = parts.reduce((longest, part) => (part.shownMs > longest.shownMs ? part : longest));
  return describe(most.path, most.startedAtMs, [most]);
}

/** When these recordings ran, in seconds since `fromMs`. What lasted to the end goes on, as footage may be a little longer. */
function stretchesOf(parts: readonly CameraPart[], fromMs: number, untilMs: number): SourceRange[] {
  const stretches: SourceRange[] = [];
  for (const { startedAtMs, endedAtMs } of parts) {
    const startMs = startedAtMs - fromMs > UNNOTICED_MS ? startedAtMs : fromMs;
    const endMs = untilMs - endedAtMs > UNNOTICED_MS ? endedAtMs : untilMs + UNNOTICED_MS;
    const [start, end] = [(startMs - fromMs) / 1000, (endMs - fromMs) / 1000];
    const last = stretches.at(-1);
    if (last && start - last.end <= UNNOTICED_MS / 1000) last.end = end;
    else stretches.push({ start, end });
  }
  return stretches;
}

interface CameraPart {
  path: string;
  startedAtMs: number;
  endedAtMs: number;
  shownMs: number;
  isFilmed: boolean;
  hasSound: boolean;
}

/** The recordings that show something of that time, the earliest first. */
export async function findParts(folder: string, fromMs: number, untilMs: number): Promise<CameraPart[]> {
  const files = (await readdir(folder).catch(() => []))
    .map((name) => ({ name, startedAtMs: Number(NAME.exec(name)?.[1]) }))
    .filter(({ startedAtMs }) => startedAtMs < untilMs)
    .sort((a, b) => a.startedAtMs - b.startedAtMs);
  const parts: CameraPart[] = [];
  for (const [index, { name, startedAtMs }] of files.entries()) {
    const path = join(folder, name);
    const file = await stat(path).catch(() => undefined);
    // The camera was stopped before its first picture was written.
    if (!file?.size) continue;
    // There is one camera, so each recording had ended when the next began.
    const endedAtMs = Math.min(file.mtimeMs, files[index + 1]?.startedAtMs ?? untilMs);
    const shownMs = endedAtMs - Math.max(startedAtMs, fromMs);
    if (shownMs < 0) continue;
    const [isFilmed, isVoiced] = [!NAME.exec(name)?.[2], await hasSound(path)];
    if (isFilmed || isVoiced)
      parts.push({ path, startedAtMs, endedAtMs, shownMs, isFilmed, hasSound: isVoiced });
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
