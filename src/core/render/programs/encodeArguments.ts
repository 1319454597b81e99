import { type ExportQuality, qualityProfile } from "#model/exportSettings.ts";

/** VideoToolbox's own quality scale. */
const HARDWARE_QUALITY = 10;

/** The encoder of the finished picture. Only the fast profile trades size for the hardware's speed. */
export function buildVideoArguments(quality: ExportQuality, options: { hardware: boolean }): string[] {
  const { x264Preset, crf } = qualityProfile(quality);
  const encoder =
    quality === "fast" && options.hardware
      ? ["-c:v", "h264_videotoolbox", "-q:v", String(HARDWARE_QUALITY)]
      : ["-c:v", "libx264", "-preset", x264Preset, "-crf", String(crf)];
  return [...encoder, "-pix_fmt", "yuv420p"];
}

/** Without a stream the export is silent. */
export function buildAudioArguments(stream: string | undefined, quality: ExportQuality): string[] {
  if (!stream) return ["-an"];
  const { audioBitrate } = qualityProfile(quality);
  return ["-map", `[${stream}]`, "-c:a", "aac", "-b:a", audioBitrate, "-ar", "48000", "-ac", "2"];
}
