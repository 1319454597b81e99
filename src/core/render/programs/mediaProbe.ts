/*
 * Asks ffprobe about the first video stream of a file and turns the JSON answer into checked
 * numbers. `MediaTools.probe` calls `assertMeasurableFile` first, then runs ffprobe with
 * `PROBE_QUESTION` and hands the text to `parseProbeOutput`. What makes a file unusable ends as a
 * `RenderFailure` of the "verify" stage, so a returned `MediaProbe` has a positive duration, width
 * and height.
 */
import { stat } from "node:fs/promises";
import { describeError } from "#core/common/index.ts";
import { RenderFailure } from "../renderFailure.ts";
import { MESSAGE_TAIL } from "./mediaProcess.ts";

/** The measured facts of one media file. */
export interface MediaProbe {
  durationSeconds: number;
  width: number;
  height: number;
  /** As ffprobe names it, such as "h264"; empty when unknown. */
  codec: string;
  /**
   * Left out, not zero, when ffprobe gives no positive count.
   */
  frameCount?: number;
}

const PROBE_ENTRIES = "format=duration:stream=codec_type,codec_name,width,height,nb_frames,duration";
export const PROBE_QUESTION = ["-select_streams", "v:0", "-show_entries", PROBE_ENTRIES, "-of", "json"];

export async function assertMeasurableFile(mediaPath: string, label: string): Promise<void> {
  const file = await stat(mediaPath).catch((error: unknown) => {
    throw new RenderFailure("verify", `${label} does not exist: ${describeError(error)}`);
  });
  if (!file.isFile()) throw new RenderFailure("verify", `${label} is not a file`);
  if (file.size === 0) throw new RenderFailure("verify", `${label} is zero bytes`);
}

interface ProbeDocument {
  format?: Record<string, unknown>;
  streams?: unknown;
}
export type ProbeStream = Record<string, unknown>;

const unusable = (message: string, raw: string) =>
  new RenderFailure("verify", message, raw.slice(0, MESSAGE_TAIL));

function parseProbeDocument(raw: string, label: string): ProbeDocument {
  try {
    // The answer `null` is valid JSON; as an empty object it fails later for want of a video
    // stream.
    return JSON.parse(raw) ?? {};
  } catch (error) {
    throw unusable(`Could not read ffprobe output for ${label}: ${describeError(error)}`, raw);
  }
}

export function parseProbeOutput(raw: string, label: string): MediaProbe {
  const fail = (message: string) => unusable(message, raw);
  const document = parseProbeDocument(raw, label);
  const stream = streamsOf(document).find(({ codec_type }) => codec_type === "video");
  if (!stream) throw fail(`${label} contains no video stream`);

  const declared = document.format?.duration;
  // The container's duration goes first. "N/A" there gives way to the stream's own, but a measured
  // 0 does not, and is refused below.
  const durationSeconds = measuredNumber(declared) ?? measuredNumber(stream.duration);
  if (durationSeconds === undefined || durationSeconds <= 0)
    throw fail(
      `${label} has no usable duration (ffprobe reported ${declared ?? stream.duration ?? "nothing"})`,
    );
  const width = measuredNumber(stream.width) ?? 0;
  const height = measuredNumber(stream.height) ?? 0;
  if (width <= 0 || height <= 0) throw fail(`${label} has no usable video dimensions`);
  const frameCount = measuredNumber(stream.nb_frames) ?? 0;
  return {
    durationSeconds,
    width,
    height,
    codec: typeof stream.codec_name === "string" ? stream.codec_name : "",
    ...(frameCount > 0 ? { frameCount } : {}),
  };
}

const streamsOf = (document: ProbeDocument): ProbeStream[] =>
  Array.isArray(document.streams)
    ? document.streams.filter((stream) => typeof stream === "object" && stream !== null)
    : [];

/** ffprobe writes numbers as text, and "N/A" for what it does not know. */
export function measuredNumber(value: unknown): number | undefined {
  // Blank text stays text, since `Number("")` would be 0 and pass for a measurement. "29.5" gives
  // 29.5; "N/A" gives NaN and so undefined.
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

/**
 * The larger of the two counts, so the ratio decides from 10 seconds on: 4 planned seconds allow
 * 0.5, 60 allow 3.
 */
const DURATION_TOLERANCE_SECONDS = 0.5;
const DURATION_TOLERANCE_RATIO = 0.05;

/** How far a measured duration may lie from a planned one. */
export const durationTolerance = (seconds: number): number =>
  Math.max(DURATION_TOLERANCE_SECONDS, seconds * DURATION_TOLERANCE_RATIO);
