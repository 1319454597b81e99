import { rm, writeFile } from "node:fs/promises";
import { CONCAT_INPUT_ARGUMENTS, concatFileLine, concatList } from "../programs/concatList.ts";
import { assertSucceeded } from "../programs/mediaProcess.ts";
import type { MediaTools } from "../programs/mediaTools.ts";

/**
 * Copies what a live WebM recording holds between two of its seconds into a file of its own, which has the index that
 * the recording lacks. It begins with a key frame: answers at which second of the recording.
 */
export async function cutCamera(
  tools: MediaTools,
  recording: string,
  destination: string,
  from: number,
  until: number,
): Promise<number> {
  const firstPacket = ["-select_streams", "v:0", "-read_intervals", `${from}%+#1`];
  const time = ["-show_entries", "packet=pts_time", "-of", "csv=p=0"];
  const begin = Number.parseFloat(await tools.ffprobe(recording, [...firstPacket, ...time]));
  if (!(begin < until)) throw new Error(`${recording} shows nothing of these moments`);
  const part = ["-ss", `${begin}`, "-i", recording, "-t", `${until - begin}`, "-copypriorss", "0"];
  const output = ["-map", "0", "-c", "copy", "-f", "webm", destination];
  await writeAtOnce(tools, [...part, ...output]);
  return begin;
}

export interface CameraPart {
  path: string;
  /** Epoch milliseconds. */
  startedAtMs: number;
}

/** One recording out of several of the same camera. Between them the last picture stands, in silence. */
export async function joinCameras(
  tools: MediaTools,
  parts: readonly CameraPart[],
  destination: string,
): Promise<void> {
  const list = `${destination}.ffconcat`;
  const pictureFirst = ["-map", "0:v", "-map", "0:a?"];
  const pieces = parts.map((_, index) => `${destination}.${index}.webm`);
  const lines = parts.flatMap(({ startedAtMs }, index) => {
    const next = parts[index + 1];
    const seconds = next && (next.startedAtMs - startedAtMs) / 1000;
    return [
      concatFileLine(pieces[index]!),
      ...(seconds ? [`outpoint ${seconds}`, `duration ${seconds}`] : []),
    ];
  });
  try {
    // In a live recording sound or picture comes first, as it happened.
    for (const [index, { path }] of parts.entries())
      await writeAtOnce(tools, ["-i", path, ...pictureFirst, "-c", "copy", "-f", "webm", pieces[index]!]);
    await writeFile(list, concatList(lines));
    // A player would close the gap in a sound that is merely copied.
    const sound = ["-af", "aresample=async=1", "-c:a", "libopus", "-b:a", "128k"];
    const joined = [...CONCAT_INPUT_ARGUMENTS, "-i", list, ...pictureFirst, "-c:v", "copy", ...sound];
    await writeAtOnce(tools, [...joined, "-f", "webm", destination]);
  } finally {
    for (const path of [list, ...pieces]) await rm(path, { force: true });
  }
}

/** It takes a moment, so it does not wait for the exports that run. */
async function writeAtOnce(tools: MediaTools, args: readonly string[]): Promise<void> {
  const run = await tools.runFfmpegCapture(["-v", "error", "-nostdin", "-y", ...args], "concat");
  const end = { code: run.code ?? null, signal: null, stdout: "", stderr: run.stderr };
  assertSucceeded(end, { name: "FFmpeg", stage: "concat" });
}
