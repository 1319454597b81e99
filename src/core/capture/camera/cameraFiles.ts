import { open, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { SourceRange } from "#model/effectiveEdit.ts";
import { type Presence, readPresence, stretchesOf } from "./presence.ts";
import type { CameraCopier, CameraFacts } from "./types.ts";

/** A recording is named after the moment of its first picture, so that it can still be used after a crash. */

const NAME = /^webcam-(\d+)\.webm$/;
const LEAST_PART_MS = 500;
/** Footage may last a little longer than it was said to, and camera and microphone open a moment after its beginning. */
const MARGIN_MS = 2000;
/** A black picture is not noticed for so long. */
const UNSEEN_MS = 100;
/** So much of a file is read to learn which streams it has. */
const HEADER_BYTES = 4096;

export const cameraFileName = (startedAtMs: number): string => `webcam-${Math.round(startedAtMs)}.webm`;

export async function cameraRecordings(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => []);
  return names.filter((name) => NAME.test(name)).map((name) => join(folder, name));
}

/**
 * The camera's recording of these moments, in epoch milliseconds. A long session, a full disk, sleep or a crash begins
 * another file. The one that shows most stands for them all, until `copyCamera` gives the clip a copy with all of them.
 */
export async function findCameraRecording(
  folder: string,
  fromMs: number,
  untilMs: number,
): Promise<CameraFacts | undefined> {
  const parts = await findParts(folder, fromMs, untilMs);
  if (parts.length === 0) return undefined;
  const { path, startedAtMs } = parts.reduce((most, part) => (part.shownMs > most.shownMs ? part : most));
  const notes = await readPresence(folder);
  const begunAtMs = Math.max(fromMs, parts[0]!.startedAtMs);
  /** Nothing where it was so throughout, `lateMs` after the recording's beginning at most. */
  const inClip = (isSo: (presence: Presence) => boolean, lateMs: number): SourceRange[] | undefined => {
    const stretches = stretchesOf(notes, isSo, begunAtMs, untilMs);
    const [first] = stretches;
    if (first?.end === untilMs && first.start <= Math.min(begunAtMs + lateMs, fromMs + MARGIN_MS))
      return undefined;
    return stretches.map(({ start, end }) => ({
      start: (start - fromMs) / 1000,
      end: (end - fromMs + (end === untilMs ? MARGIN_MS : 0)) / 1000,
    }));
  };
  const [filmed, voiced] = [inClip(({ seen }) => seen, UNSEEN_MS), inClip(({ heard }) => heard, MARGIN_MS)];
  return {
    webcamPath: path,
    webcamOffsetSeconds: Math.round(startedAtMs - fromMs) / 1000,
    webcamHasAudio: voiced?.length !== 0 && parts.some(({ hasSound }) => hasSound),
    ...(filmed && { filmed }),
    ...(voiced && { voiced }),
  };
}

/**
 * Copies what the camera saw between two seconds of a recording, also where that lies in others beside it. Answers at which
 * second the copy begins.
 */
export async function copyCamera(
  copier: CameraCopier,
  recording: string,
  destination: string,
  from: number,
  until: number,
): Promise<number> {
  const startedAtMs = startOf(basename(recording));
  const [fromMs, untilMs] = [startedAtMs + from * 1000, startedAtMs + until * 1000];
  const parts = await findParts(dirname(recording), fromMs, untilMs);
  const worthJoining = parts.filter(({ shownMs }) => shownMs >= LEAST_PART_MS);
  if (worthJoining.length < 2) return copier.cutCamera(recording, destination, Math.max(0, from), until);
  return ((await copier.joinCameras(worthJoining, destination, fromMs, untilMs)) - startedAtMs) / 1000;
}

const startOf = (name: string): number => Number(NAME.exec(name)?.[1]);

interface CameraPart {
  path: string;
  startedAtMs: number;
  /** For how long the trader is seen or heard in it. */
  shownMs: number;
  hasSound: boolean;
}

/** The recordings in which the trader is seen or heard between these moments, the earliest first. */
export async function findParts(folder: string, fromMs: number, untilMs: number): Promise<CameraPart[]> {
  const notes = await readPresence(folder);
  const starts = (await readdir(folder).catch(() => []))
    .map(startOf)
    .filter((startedAtMs) => startedAtMs < untilMs)
    .sort((a, b) => a - b);
  const parts: CameraPart[] = [];
  for (const [index, startedAtMs] of starts.entries()) {
    const path = join(folder, cameraFileName(startedAtMs));
    // There is one camera, so each recording had ended when the next began.
    const endedAtMs = starts[index + 1] ?? untilMs;
    const there = stretchesOf(
      notes,
      ({ seen, heard }) => seen || heard,
      Math.max(startedAtMs, fromMs),
      endedAtMs,
    );
    const file = await stat(path).catch(() => undefined);
    // The camera was stopped before its first picture was written.
    if (!file?.size || there.length === 0) continue;
    const shownMs = there.reduce((sum, { start, end }) => sum + end - start, 0);
    parts.push({ path, startedAtMs, shownMs, hasSound: await hasSound(path) });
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
