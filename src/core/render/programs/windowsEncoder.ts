/*
 * Rewrites ffmpeg's arguments for Windows and names the hardware encoders worth trying.
 * `MediaTools` takes the candidates from ffmpeg's listing, tries them with
 * `windowsEncoderProbeArguments` and passes one that works to `applyWindowsExportPolicy`. The
 * functions keep no state and return new lists; the caller remembers which encoders failed.
 */
import { availableParallelism } from "node:os";
import { EXPORT_QUALITY_PROFILES, type ExportQuality } from "#model/exporting/exportSettings.ts";

/**
 * On Windows an export leaves the computer usable: few threads per run, and the graphics card encodes when one
 * that works is there.
 */

const HARDWARE_ENCODERS = ["h264_nvenc", "h264_qsv", "h264_amf"] as const;
export type HardwareEncoder = (typeof HARDWARE_ENCODERS)[number];

/** The hardware encoders that ffmpeg's listing names, best first. */
export function windowsHardwareEncoderCandidates(listing: string): HardwareEncoder[] {
  // A video line has a V, five more flags and the name: " V....D h264_nvenc x" gives h264_nvenc.
  const listed = new Set([...listing.matchAll(/^\s*V\S{5}\s+(\S+)(?=\s|$)/gm)].map((match) => match[1]));
  // Filtering the constant, not the listing, keeps the order of preference.
  return HARDWARE_ENCODERS.filter((encoder) => listed.has(encoder));
}

const PRESETS: Record<HardwareEncoder, Record<ExportQuality, string>> = {
  h264_nvenc: { fast: "p2", balanced: "p4", high: "p5" },
  h264_qsv: { fast: "veryfast", balanced: "medium", high: "slow" },
  h264_amf: { fast: "speed", balanced: "balanced", high: "quality" },
};

function windowsHardwareVideoArguments(encoder: HardwareEncoder, quality: ExportQuality): string[] {
  // The x264 rate factor goes unchanged into each encoder's own quality option.
  const q = String(EXPORT_QUALITY_PROFILES[quality].crf);
  const preset = PRESETS[encoder][quality];
  switch (encoder) {
    case "h264_nvenc":
      return ["-c:v", encoder, "-preset", preset, "-rc", "vbr", "-cq", q, "-b:v", "0"];
    case "h264_qsv":
      return ["-c:v", encoder, "-preset", preset, "-global_quality", q, "-look_ahead", "0"];
    case "h264_amf": {
      const constant = ["-rc", "cqp", "-qp_i", q, "-qp_p", q, "-qp_b", q];
      return ["-c:v", encoder, "-usage", "transcoding", "-quality", preset, ...constant];
    }
  }
}

const VIDEO_CODEC_OPTION = /^-(c:v|codec:v)(:0)?$|^-vcodec$/;
const X264_QUALITY_OPTION = /^-(preset|crf|tune|x264-params|x264opts)(:v(:0)?)?$/;
const CRF_OPTION = /^-crf(:v(:0)?)?$/;
const PIXEL_FORMAT_OPTION = /^-pix_fmt(:v(:0)?)?$/;
const THREAD_OPTION = /^-threads(:\S+)?$|^-filter_threads$|^-filter_complex_threads$/;

/** The quality whose rate factor an argument list asks for. */
function qualityFromArguments(args: readonly string[], outputStart: number): ExportQuality {
  // Holds when no readable `-crf` follows; of several, the last one counts.
  let crf = EXPORT_QUALITY_PROFILES.balanced.crf;
  for (let index = outputStart; index < args.length - 1; index++) {
    const value = args[index + 1]!;
    if (CRF_OPTION.test(args[index]!) && value.trim() && Number.isFinite(Number(value))) crf = Number(value);
  }
  // A smaller factor means better quality, so what lies strictly between the high and fast
  // profiles is balanced.
  if (crf <= EXPORT_QUALITY_PROFILES.high.crf) return "high";
  return crf >= EXPORT_QUALITY_PROFILES.fast.crf ? "fast" : "balanced";
}

/** The same run with few threads and, when an encoder is given, H.264 from the graphics card. */
export function applyWindowsExportPolicy(
  args: readonly string[],
  encoder?: HardwareEncoder,
  cpuCount = availableParallelism(),
): string[] {
  const lastInput = args.lastIndexOf("-i");
  if (lastInput < 0) return [...args];
  // A quarter of the processors, kept between 1 and 2: 4 give 1, 8 give 2, and 32 still give 2.
  const threads = String(Number.isFinite(cpuCount) ? Math.max(1, Math.min(2, Math.floor(cpuCount / 4))) : 1);
  // Skips `-i` and its path. ffmpeg applies options to the file that follows them, so a codec
  // named earlier chooses a decoder and must stay.
  const outputStart = lastInput + 2;
  const encodesX264 = args.some(
    (arg, index) => index >= outputStart && VIDEO_CODEC_OPTION.test(arg) && args[index + 1] === "libx264",
  );
  const hardware = encoder && encodesX264 ? encoder : undefined;

  const result = ["-filter_threads", threads, "-filter_complex_threads", threads];
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]!;
    const value = args[index + 1];
    if (THREAD_OPTION.test(arg)) {
      // The old value goes too, or ffmpeg would take it for an output file.
      index += 1;
    } else if (arg === "-i") {
      result.push("-threads", threads, arg, value!);
      // Before an input the option limits its decoder; here, after the last one, it limits the
      // output's encoder.
      if (index === lastInput) result.push("-threads", threads);
      index += 1;
    } else if (hardware && index >= outputStart && VIDEO_CODEC_OPTION.test(arg) && value === "libx264") {
      result.push(...windowsHardwareVideoArguments(hardware, qualityFromArguments(args, outputStart)));
      index += 1;
    } else if (hardware && index >= outputStart && X264_QUALITY_OPTION.test(arg)) {
      index += 1;
    } else if (hardware === "h264_qsv" && PIXEL_FORMAT_OPTION.test(arg) && value === "yuv420p") {
      // The same 4:2:0 picture with its two colour planes interleaved; the trial uses this format
      // too.
      result.push(arg, "nv12");
      index += 1;
    } else {
      result.push(arg);
    }
  }
  return result;
}

/** Three black frames, encoded and thrown away: enough to learn whether the encoder works here. */
export function windowsEncoderProbeArguments(encoder: HardwareEncoder): string[] {
  const args = [
    ...["-f", "lavfi", "-i", "color=c=black:s=1280x720:r=30", "-frames:v", "3", "-an"],
    ...windowsHardwareVideoArguments(encoder, "balanced"),
    ...["-pix_fmt", encoder === "h264_qsv" ? "nv12" : "yuv420p", "-f", "null", "-"],
  ];
  // The encoder is already in the arguments, so none is passed. One processor gives the minimum of
  // 1 thread.
  return applyWindowsExportPolicy(args, undefined, 1);
}
