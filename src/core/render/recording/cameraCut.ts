import { rename, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import {
  addressOf,
  CONCAT_INPUT_ARGUMENTS,
  concatFileLine,
  concatList,
  openAsOne,
} from "../programs/concatList.ts";
import { assertSucceeded } from "../programs/mediaProcess.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import { findStretch, NothingShown } from "./liveRecording.ts";

/** In a live recording the sound's track may come before the picture's. */
const PICTURE_FIRST = ["-map", "0:v", "-map", "0:a?"];
const OPUS = ["-c:a", "libopus", "-b:a", "128k"];

/**
 * Copies what a live WebM recording holds between two of its seconds into a file of its own, which has the index that
 * the recording lacks. The copy begins with a key frame; answers at which second of the recording that is.
 */
export async function cutCamera(
  tools: MediaTools,
  recording: string,
  destination: string,
  from: number,
  until: number,
): Promise<number> {
  // A link in its place would have another file written over.
  await rm(destination, { force: true });
  const stretch = await openAsOne(await findStretch(recording, from, until), dirname(destination));
  try {
    return await cutStretch(tools, stretch, destination, from, until);
  } finally {
    await rm(stretch, { force: true });
  }
}

async function cutStretch(
  tools: MediaTools,
  recording: string,
  destination: string,
  from: number,
  until: number,
): Promise<number> {
  const firstPacket = ["-select_streams", "v:0", "-read_intervals", `${from}%+#1`];
  const time = ["-show_entries", "packet=pts_time", "-of", "csv=p=0"];
  const begin = Number.parseFloat(await tools.ffprobe(recording, [...firstPacket, ...time]));
  if (!(begin < until)) throw new NothingShown(recording);
  const part = [
    "-seek_timestamp",
    "1",
    "-ss",
    `${begin}`,
    "-i",
    addressOf(recording),
    "-t",
    `${until - begin}`,
    "-copypriorss",
    "0",
  ];
  await writeAtOnce(tools, [...part, ...PICTURE_FIRST, "-c", "copy", "-f", "webm", destination]);
  return begin;
}

export interface CameraPart {
  path: string;
  /** Epoch milliseconds. */
  startedAtMs: number;
  hasSound: boolean;
}

/**
 * Copies what several recordings of one camera hold between two moments into one file; answers when it begins. All times
 * are epoch milliseconds. Between the recordings the last picture stands, in silence.
 */
export async function joinCameras(
  tools: MediaTools,
  parts: readonly CameraPart[],
  destination: string,
  fromMs: number,
  untilMs: number,
): Promise<number> {
  const list = `${destination}.ffconcat`;
  const pieces = parts.map((_, index) => `${destination}.${index}.webm`);
  const shown: { piece: string; startMs: number }[] = [];
  const needsSound = parts.some(({ hasSound }) => hasSound);
  try {
    for (const [index, { path, startedAtMs, hasSound }] of parts.entries()) {
      const endMs = Math.min(untilMs, parts[index + 1]?.startedAtMs ?? untilMs);
      const [from, until] = [fromMs, endMs].map((moment) => Math.max(0, moment - startedAtMs) / 1000);
      const piece = pieces[index]!;
      const begin = await cutCamera(tools, path, piece, from!, until!).catch((error) => {
        // It was cut off by a crash before that.
        if (!(error instanceof NothingShown)) throw error;
      });
      if (begin === undefined) continue;
      shown.push({ piece, startMs: startedAtMs + 1000 * begin });
      if (needsSound && !hasSound) await addSilence(tools, piece);
    }
    if (shown.length === 0) throw new NothingShown(parts[0]!.path);
    const lines = shown.flatMap(({ piece, startMs }, index) => {
      const seconds = ((shown[index + 1]?.startMs ?? 0) - startMs) / 1000;
      return [concatFileLine(piece), ...(seconds > 0 ? [`outpoint ${seconds}`, `duration ${seconds}`] : [])];
    });
    await writeFile(list, concatList(lines));
    // Players skip a gap in sound that is merely copied, so the sound is encoded with silence between the recordings.
    const sound = ["-af", "aresample=async=1", ...OPUS];
    const joined = [...CONCAT_INPUT_ARGUMENTS, "-i", list, ...PICTURE_FIRST, "-c:v", "copy", ...sound];
    await writeAtOnce(tools, [...joined, "-f", "webm", destination]);
    return shown[0]!.startMs;
  } finally {
    for (const path of [list, ...pieces]) await rm(path, { force: true });
  }
}

async function addSilence(tools: MediaTools, piece: string): Promise<void> {
  const silent = `${piece}.silent`;
  const silence = [
    "-f",
    "lavfi",
    "-i",
    "anullsrc=r=48000:cl=mono",
    "-map",
    "0:v",
    "-map",
    "1:a",
    "-shortest",
  ];
  await writeAtOnce(tools, ["-i", piece, ...silence, "-c:v", "copy", ...OPUS, "-f", "webm", silent]);
  await rename(silent, piece);
}

/** Copying is quick and needs little memory, so it does not wait for running exports. */
async function writeAtOnce(tools: MediaTools, args: readonly string[]): Promise<void> {
  const end = await tools.runFfmpegCapture(["-v", "error", "-nostdin", "-y", ...args], "concat");
  assertSucceeded(end, { name: "FFmpeg", stage: "concat" });
}
