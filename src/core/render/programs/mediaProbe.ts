import { stat } from "node:fs/promises";
import { describeError } from "#core/common/index.ts";
import type { Size } from "#model/geometry.ts";
import { RenderFailure } from "../renderFailure.ts";
import { assertSafeAbsoluteMediaPath, CAMERA_EXTENSIONS, MEDIA_EXTENSIONS } from "./mediaPaths.ts";
import { MESSAGE_TAIL } from "./mediaProcess.ts";

/** The measured facts of one media file. */
export interface MediaProbe {
  durationSeconds: number;
  width: number;
  height: number;
  /** As ffprobe names it, such as "h264"; empty when unknown. */
  codec: string;
  frameCount?: number;
}

const PROBE_PREFIX = ["-hide_banner", "-loglevel", "error", "-select_streams", "v:0", "-show_entries"];

export function buildProbeArguments(
  mediaPath: string,
  extensions: readonly string[] = MEDIA_EXTENSIONS,
): string[] {
  assertSafeAbsoluteMediaPath(mediaPath, "Probe path", extensions);
  const entries = "format=duration:stream=codec_type,codec_name,width,height,nb_frames,duration";
  return [...PROBE_PREFIX, entries, "-of", "json", mediaPath];
}

export function buildCameraPictureProbeArguments(mediaPath: string): string[] {
  assertSafeAbsoluteMediaPath(mediaPath, "Camera probe path", CAMERA_EXTENSIONS);
  return [...PROBE_PREFIX, "stream=width,height", "-of", "json", mediaPath];
}

export async function assertMeasurableFile(mediaPath: string, label: string): Promise<void> {
  const file = await stat(mediaPath).catch((error: unknown) => {
    throw new RenderFailure("verify", `${label} does not exist: ${describeError(error)}`);
  });
  if (!file.isFile()) throw new RenderFailure("verify", `${label} is not a file`);
  if (file.size === 0) throw new RenderFailure("verify", `${label} is zero bytes`);
}

interface ProbeDocument {
  format?: { duration?: unknown };
  streams?: unknown;
}
type ProbeStream = Record<
  "codec_type" | "codec_name" | "width" | "height" | "nb_frames" | "duration",
  unknown
>;

export function parseProbeOutput(raw: string, label: string): MediaProbe {
  const fail = (message: string) => new RenderFailure("verify", message, raw.slice(0, MESSAGE_TAIL));
  let document: ProbeDocument | null;
  try {
    document = JSON.parse(raw);
  } catch (error) {
    throw fail(`Could not read ffprobe output for ${label}: ${describeError(error)}`);
  }
  const stream = streamsOf(document).find(({ codec_type }) => codec_type === "video");
  if (!stream) throw fail(`${label} contains no video stream`);

  const declared = document?.format?.duration;
  const durationSeconds = measured(declared) ?? measured(stream.duration);
  if (durationSeconds === undefined || durationSeconds <= 0)
    throw fail(
      `${label} has no usable duration (ffprobe reported ${declared ?? stream.duration ?? "nothing"})`,
    );
  const width = measured(stream.width) ?? 0;
  const height = measured(stream.height) ?? 0;
  if (width <= 0 || height <= 0) throw fail(`${label} has no usable video dimensions`);
  const frameCount = measured(stream.nb_frames) ?? 0;
  return {
    durationSeconds,
    width,
    height,
    codec: typeof stream.codec_name === "string" ? stream.codec_name : "",
    ...(frameCount > 0 ? { frameCount } : {}),
  };
}

export function parseCameraPictureSize(raw: string): Size | undefined {
  try {
    for (const stream of streamsOf(JSON.parse(raw))) {
      const width = measured(stream.width) ?? 0;
      const height = measured(stream.height) ?? 0;
      if (width > 0 && height > 0) return { width, height };
    }
  } catch {
    // Unreadable output is no picture.
  }
  return undefined;
}

const streamsOf = (document: ProbeDocument | null): ProbeStream[] =>
  Array.isArray(document?.streams)
    ? document.streams.filter((stream) => typeof stream === "object" && stream !== null)
    : [];

/** ffprobe writes numbers as text, and "N/A" for what it does not know. */
function measured(value: unknown): number | undefined {
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

const DEFAULT_FRAME_RATE = 60;
const MAX_FRAME_RATE = 240;

/** Whole frames per second, 60 when the file does not tell. */
export function measuredFrameRate({ frameCount, durationSeconds }: MediaProbe): number {
  const rate = frameCount ? Math.round(frameCount / durationSeconds) : 0;
  return rate >= 1 && rate <= MAX_FRAME_RATE ? rate : DEFAULT_FRAME_RATE;
}

const DURATION_TOLERANCE_SECONDS = 0.5;
const DURATION_TOLERANCE_RATIO = 0.05;

/** How far a measured duration may lie from a planned one. */
export const durationTolerance = (seconds: number): number =>
  Math.max(DURATION_TOLERANCE_SECONDS, seconds * DURATION_TOLERANCE_RATIO);
