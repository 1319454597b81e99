import { type ExportQuality, qualityProfile } from "#model/exporting/exportSettings.ts";

/** By itself x264 keeps four frames for its look ahead, where three are as fast. */
const FEW_FRAMES_IN_MEMORY = ["-x264-params", "sync-lookahead=3"];

export const x264Arguments = (preset: string, crf: number): string[] => [
  ...["-c:v", "libx264", "-preset", preset, "-crf", String(crf)],
  ...FEW_FRAMES_IN_MEMORY,
];

/** VideoToolbox's own quality scale. */
const HARDWARE_QUALITY = 10;

/** The encoder of an export. Only the fast profile trades size for the hardware's speed. */
export function exportEncoder(quality: ExportQuality, options: { hardware: boolean }): string[] {
  const { x264Preset, crf } = qualityProfile(quality);
  return quality === "fast" && options.hardware
    ? ["-c:v", "h264_videotoolbox", "-q:v", String(HARDWARE_QUALITY)]
    : x264Arguments(x264Preset, crf);
}

/** Encodes a stream of the graph and says what it holds, so that no player has to guess its colours. */
export const pictureArguments = (
  stream: string,
  encoder: readonly string[],
  frameRate: number,
  { primaries, transfer } = { primaries: "bt709", transfer: "bt709" },
): string[] => [
  ...["-map", `[${stream}]`, ...encoder, "-r", String(frameRate), "-pix_fmt", "yuv420p"],
  ...["-colorspace", "bt709", "-color_range", "tv", "-color_primaries", primaries, "-color_trc", transfer],
];

export const aacArguments = (stream: string, bitrate: string): string[] => [
  "-map",
  `[${stream}]`,
  "-c:a",
  "aac",
  "-b:a",
  bitrate,
  "-ar",
  "48000",
  "-ac",
  "2",
];
