import { rm } from "node:fs/promises";
import { assertSucceeded } from "../programs/mediaProcess.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import { copyStretch } from "./liveRecording.ts";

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
  const stretch = `${destination}.webm`;
  try {
    await copyStretch(recording, stretch, from, until);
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
  if (!(begin < until)) throw new Error(`${recording} shows nothing of these moments`);
  const part = [
    "-seek_timestamp",
    "1",
    "-ss",
    `${begin}`,
    "-i",
    recording,
    "-t",
    `${until - begin}`,
    "-copypriorss",
    "0",
  ];
  const output = ["-map", "0", "-c", "copy", "-f", "webm", destination];
  await writeAtOnce(tools, [...part, ...output]);
  return begin;
}

/** Copying is quick and needs little memory, so it does not wait for running exports. */
async function writeAtOnce(tools: MediaTools, args: readonly string[]): Promise<void> {
  const end = await tools.runFfmpegCapture(["-v", "error", "-nostdin", "-y", ...args], "concat");
  assertSucceeded(end, { name: "FFmpeg", stage: "concat" });
}
