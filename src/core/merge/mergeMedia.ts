import { execFile } from "node:child_process";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { describeError } from "#core/common/index.ts";
import {
  buildConcatArguments,
  buildConcatManifest,
  canUseHardwarePipeline,
  filterNumber,
  type MediaProbe,
  type RenderProgress,
  type RenderService,
  regionCropFilters,
} from "#core/render/index.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { regionsMatch } from "./mergedClip.ts";
import { MergeFailure } from "./mergeFailure.ts";

/** Joins the recordings of a merge into one, by copying where they are alike, and their cameras into one track. */

export interface MergeSourceProbe extends Size {
  durationSeconds: number;
  codec: string;
  profile: string;
  level: number;
  pixFmt: string;
  /** 0 when unknown. */
  frameRate: number;
  hasAudio: boolean;
}

export interface MergeJoinPart {
  path: string;
  probe: MergeSourceProbe;
  region?: Rect;
}

export interface MergeJoinResult {
  probe: MediaProbe;
  join: "copy" | "normalized";
}

export interface MergeCameraPart {
  durationSeconds: number;
  camera?: {
    path: string;
    /** Where the camera starts on the part's own timeline; negative when it was already rolling. */
    offsetSeconds: number;
    probe: MergeSourceProbe;
  };
}

type Report = (ratio: number) => void;

const JOIN_TOLERANCE_SECONDS = 0.5;
const JOIN_TOLERANCE_RATIO = 0.01;
const CAMERA_FRAME_RATE = 30;
const CAMERA_SAMPLE_RATE = 48_000;
const COPY_ATTEMPT_PROGRESS_SHARE = 0.2;
const BOUNDARY_FAILURE = /error|invalid|corrupt|missing reference/i;
const BOUNDARY_CHECK_SECONDS = 2;
const PROBE_TIMEOUT_MS = 60_000;

const joinTolerance = (seconds: number) => Math.max(JOIN_TOLERANCE_SECONDS, seconds * JOIN_TOLERANCE_RATIO);
const evenDown = (pixels: number) => Math.max(2, Math.floor(pixels / 2) * 2);
const largest = (values: readonly number[]) => Math.max(0, ...values);
const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

/** "preview.mp4" is written as "preview.partial.mp4" and renamed once it is whole. */
export function stagingPathFor(outputPath: string): string {
  const extension = extname(outputPath) || ".mp4";
  return join(dirname(outputPath), `${basename(outputPath, extname(outputPath))}.partial${extension}`);
}

const manifestPathFor = (staging: string): string => `${staging}.ffconcat`;

/** What stays beside an output when the application ends while it is being written. */
export function unfinishedFilesOf(outputPath: string): string[] {
  const staging = stagingPathFor(outputPath);
  return [staging, manifestPathFor(staging)];
}

export class ClipMergeMedia {
  constructor(
    private readonly options: {
      renderService: RenderService;
      ffprobePath: string;
      platform?: string;
    },
  ) {}

  async probe(path: string): Promise<MergeSourceProbe> {
    const name = basename(path);
    const { streams = [], format } = await this.runProbe(path, name);
    const video = streams.find((stream) => stream.codec_type === "video");
    if (!video) throw new MergeFailure(`${name} has no video to merge.`, "prepare");
    // A browser's recording declares no length; it is read through instead.
    const durationSeconds =
      numberIn(format?.duration) || (await this.options.renderService.cameraDurationSeconds(path)) || 0;
    if (!(durationSeconds > 0))
      throw new MergeFailure(`${name} reports no duration, so it cannot be merged.`, "prepare");
    return {
      durationSeconds,
      width: numberIn(video.width),
      height: numberIn(video.height),
      codec: String(video.codec_name ?? ""),
      profile: String(video.profile ?? ""),
      level: numberIn(video.level),
      pixFmt: String(video.pix_fmt ?? ""),
      frameRate: parseFrameRate(video.avg_frame_rate) || parseFrameRate(video.r_frame_rate),
      hasAudio: streams.some((stream) => stream.codec_type === "audio"),
    };
  }

  async join(
    parts: readonly MergeJoinPart[],
    outputPath: string,
    onProgress: Report,
  ): Promise<MergeJoinResult> {
    if (parts.length === 0) throw new MergeFailure("A merge needs at least one clip to join.", "join");
    const expected = sum(parts.map(({ probe }) => probe.durationSeconds));
    const report = forwardOnly(onProgress);
    return this.stage(outputPath, "join", "The clips could not be joined", async (staging) => {
      const tryCopy = sourcesAreAlike(parts);
      const copied = tryCopy && (await this.copyJoin(parts, staging, expected, report));
      const result: MergeJoinResult = copied
        ? { probe: copied, join: "copy" }
        : {
            probe: await this.normalizeJoin(
              parts,
              staging,
              expected,
              progressWithin(report, tryCopy ? COPY_ATTEMPT_PROGRESS_SHARE : 0, 1),
            ),
            join: "normalized",
          };
      await rename(staging, outputPath);
      report(1);
      return result;
    });
  }

  /** One track as long as the whole merge, black and silent wherever no camera ran. */
  async mergeCameras(
    parts: readonly MergeCameraPart[],
    outputPath: string,
    onProgress: Report,
  ): Promise<{ hasAudio: boolean }> {
    const report = forwardOnly(onProgress);
    const expected = sum(parts.map(({ durationSeconds }) => durationSeconds));
    return this.stage(outputPath, "camera", "The camera tracks could not be merged", async (staging) => {
      const { args, hasAudio } = buildCameraMergeArguments(parts, staging);
      await this.options.renderService.runFfmpeg(args, "render", expected, progressWithin(report, 0, 1));
      await rename(staging, outputPath);
      report(1);
      return { hasAudio };
    });
  }

  /** Runs the work on a file beside the output that is gone again when the work fails. */
  private async stage<T>(
    outputPath: string,
    stage: MergeFailure["stage"],
    failed: string,
    work: (staging: string) => Promise<T>,
  ): Promise<T> {
    const staging = stagingPathFor(outputPath);
    await mkdir(dirname(outputPath), { recursive: true });
    await removeQuietly(staging);
    try {
      return await work(staging);
    } catch (error) {
      await removeQuietly(staging);
      throw error instanceof MergeFailure
        ? error
        : new MergeFailure(`${failed}: ${describeError(error)}`, stage, error);
    }
  }

  /** Joins without encoding; nothing when the result does not hold up and must be encoded after all. */
  private async copyJoin(
    parts: readonly MergeJoinPart[],
    staging: string,
    expected: number,
    report: Report,
  ): Promise<MediaProbe | undefined> {
    const { renderService } = this.options;
    const manifest = manifestPathFor(staging);
    try {
      const entries = parts.map(({ path, probe }) => ({ path, durationSeconds: probe.durationSeconds }));
      await writeFile(manifest, buildConcatManifest(entries));
      const progress = progressWithin(report, 0, COPY_ATTEMPT_PROGRESS_SHARE);
      await renderService.runFfmpeg(buildConcatArguments(manifest, staging), "concat", expected, progress);
    } finally {
      await removeQuietly(manifest);
    }
    const giveUp = async (reason: string, detail = "") => {
      console.warn(`[merge] ${reason}; re-encoding`, detail);
      await removeQuietly(staging);
      return undefined;
    };

    let boundary = 0;
    for (const { probe } of parts.slice(0, -1)) {
      boundary += probe.durationSeconds;
      const { stderr } = await renderService.runFfmpegCapture(
        boundaryCheckArguments(staging, boundary),
        "verify",
      );
      if (BOUNDARY_FAILURE.test(stderr))
        return giveUp(
          `the copied join does not decode at ${boundary.toFixed(2)}s`,
          stderr.trim().slice(-500),
        );
    }
    const joined = await renderService.probe(staging, "The merged source");
    const { durationSeconds } = joined;
    if (Math.abs(durationSeconds - expected) > joinTolerance(expected))
      return giveUp(
        `the copied join is ${durationSeconds.toFixed(2)}s of an expected ${expected.toFixed(2)}s`,
      );
    return joined;
  }

  private async normalizeJoin(
    parts: readonly MergeJoinPart[],
    staging: string,
    expected: number,
    onProgress: (progress: RenderProgress) => void,
  ): Promise<MediaProbe> {
    const { renderService, platform = process.platform } = this.options;
    const encode = (decodeOnHardware: boolean) =>
      renderService.runFfmpeg(
        buildNormalizeJoinArguments(parts, staging, decodeOnHardware),
        "concat",
        expected,
        onProgress,
      );
    const hardware = platform === "darwin" && canUseHardwarePipeline(await renderService.ffmpegEncoders());
    try {
      await encode(hardware);
    } catch (error) {
      if (!hardware) throw error;
      console.warn("[merge] the hardware-decoded join failed; retrying in software", error);
      await removeQuietly(staging);
      await encode(false);
    }
    const joined = await renderService.probe(staging, "The merged source");
    if (Math.abs(joined.durationSeconds - expected) > joinTolerance(expected))
      throw new MergeFailure(
        `The joined clip is ${joined.durationSeconds.toFixed(2)}s but the parts add up to ${expected.toFixed(2)}s. FFmpeg finished while losing footage, so the merge is not usable.`,
        "join",
      );
    return joined;
  }

  private async runProbe(path: string, name: string): Promise<ProbeAnswer> {
    const entries =
      "stream=codec_type,codec_name,profile,level,width,height,pix_fmt,r_frame_rate,avg_frame_rate:format=duration";
    const args = ["-v", "error", "-show_entries", entries, "-of", "json", path];
    const output = await new Promise<string>((resolve, reject) => {
      execFile(
        this.options.ffprobePath,
        args,
        { timeout: PROBE_TIMEOUT_MS, windowsHide: true },
        (error, stdout, stderr) => {
          if (!error) return resolve(stdout);
          const reason = stderr.trim().slice(-500) || describeError(error);
          reject(new MergeFailure(`Could not measure ${name}: ${reason}`, "prepare", error));
        },
      );
    });
    try {
      return (JSON.parse(output) as ProbeAnswer | null) ?? {};
    } catch (error) {
      throw new MergeFailure(`Could not read what ffprobe said about ${name}.`, "prepare", error);
    }
  }
}

interface ProbeAnswer {
  streams?: Record<string, unknown>[];
  format?: { duration?: unknown };
}

const removeQuietly = (path: string): Promise<void> => rm(path, { force: true }).catch(() => {});

/** A number, also when it is written as text; 0 when it is neither. */
function numberIn(value: unknown): number {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : 0;
}

function parseFrameRate(value: unknown): number {
  if (typeof value !== "string") return 0;
  const [numerator, denominator = "1"] = value.split("/");
  return numberIn(Number(numerator) / Number(denominator));
}

/** Passes a ratio on only when it is further than all before it. */
export function forwardOnly(onProgress: Report): Report {
  let furthest = Number.NEGATIVE_INFINITY;
  return (ratio) => {
    if (ratio <= furthest) return;
    furthest = ratio;
    onProgress(ratio);
  };
}

const progressWithin =
  (report: Report, from: number, to: number) =>
  ({ ratio }: RenderProgress): void =>
    report(from + (to - from) * ratio);

const boundaryCheckArguments = (path: string, boundarySeconds: number): string[] => {
  const start = filterNumber(Math.max(0, boundarySeconds - 1));
  return ["-v", "error", "-ss", start, "-t", String(BOUNDARY_CHECK_SECONDS), "-i", path, "-f", "null", "-"];
};

/** The capture region, when it really crops. */
const effectiveRegion = (region: Rect | undefined) =>
  regionCropFilters(region).length > 0 ? region : undefined;

/** Alike recordings can be joined without encoding them again. */
export function sourcesAreAlike(parts: readonly MergeJoinPart[]): boolean {
  const first = parts[0];
  if (!first) return false;
  return parts.every(
    ({ probe, region }) =>
      (["codec", "profile", "level", "width", "height", "pixFmt"] as const).every(
        (field) => probe[field] === first.probe[field],
      ) &&
      Math.abs(probe.frameRate - first.probe.frameRate) <= first.probe.frameRate * 0.01 &&
      regionsMatch(effectiveRegion(region), effectiveRegion(first.region)),
  );
}

function croppedSize({ probe, region }: MergeJoinPart): Size {
  const crop = effectiveRegion(region);
  if (!crop) return probe;
  const share = (size: number, start: number) => {
    const from = Math.min(1, Math.max(0, start));
    return Math.min(1 - from, Math.max(0, size));
  };
  return {
    width: probe.width * share(crop.width, crop.x),
    height: probe.height * share(crop.height, crop.y),
  };
}

const fitInto = ({ width, height }: Size, frameRate: number): string =>
  [
    `scale=${width}:${height}:force_original_aspect_ratio=decrease:flags=bicubic`,
    `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2`,
    "setsar=1",
    `fps=${filterNumber(frameRate)}`,
    "format=yuv420p",
  ].join(",");

export function buildNormalizeJoinArguments(
  parts: readonly MergeJoinPart[],
  outputPath: string,
  decodeOnHardware: boolean,
): string[] {
  const sizes = parts.map(croppedSize);
  const target = {
    width: evenDown(largest(sizes.map(({ width }) => width))),
    height: evenDown(largest(sizes.map(({ height }) => height))),
  };
  const fit = fitInto(target, largest(parts.map(({ probe }) => probe.frameRate)));
  const chains = parts.map(({ region }, i) => {
    const filters = [...regionCropFilters(region), fit, "setpts=PTS-STARTPTS"];
    return `[${i}:v]${filters.join(",")}[v${i}]`;
  });
  const graph = [...chains, `${parts.map((_, i) => `[v${i}]`).join("")}concat=n=${parts.length}:v=1:a=0[v]`];
  return [
    "-y",
    ...parts.flatMap(({ path }) => [...(decodeOnHardware ? ["-hwaccel", "videotoolbox"] : []), "-i", path]),
    "-filter_complex",
    graph.join(";"),
    ...["-map", "[v]", "-an", "-c:v", "libx264", "-preset", "veryfast", "-crf", "18", "-pix_fmt", "yuv420p"],
    ...["-movflags", "+faststart", outputPath],
  ];
}

/** Black before the camera starts, the camera's own footage, black after it stopped. */
export function cameraPieces({ durationSeconds, camera }: MergeCameraPart) {
  const duration = Math.max(0, durationSeconds);
  if (!camera) return { lead: 0, bodyStart: 0, body: 0, tail: duration };
  const { offsetSeconds, probe } = camera;
  const lead = Math.min(duration, Math.max(0, offsetSeconds));
  const end = Math.min(duration, offsetSeconds + probe.durationSeconds);
  const body = Math.min(duration - lead, Math.max(0, end - Math.max(0, offsetSeconds)));
  return { lead, bodyStart: Math.max(0, -offsetSeconds), body, tail: duration - lead - body };
}

export function buildCameraMergeArguments(
  parts: readonly MergeCameraPart[],
  outputPath: string,
): { args: string[]; hasAudio: boolean } {
  const cameras = parts.flatMap(({ camera }) => camera ?? []);
  if (cameras.length === 0) throw new Error("A camera merge needs at least one part with a camera");
  const hasAudio = cameras.some(({ probe }) => probe.hasAudio);
  const size = {
    width: evenDown(largest(cameras.map(({ probe }) => probe.width))),
    height: evenDown(largest(cameras.map(({ probe }) => probe.height))),
  };
  const fit = fitInto(size, CAMERA_FRAME_RATE);

  const chains: string[] = [];
  let pieces = 0;
  const silence = (seconds: string) =>
    chains.push(`anullsrc=r=${CAMERA_SAMPLE_RATE}:cl=stereo:d=${seconds}[a${pieces}]`);
  const addBlack = (length: number) => {
    const seconds = filterNumber(length);
    if (Number(seconds) <= 0) return;
    const picture = `color=c=black:s=${size.width}x${size.height}:r=${CAMERA_FRAME_RATE}:d=${seconds}`;
    chains.push(`${picture},setsar=1,format=yuv420p[c${pieces}]`);
    if (hasAudio) silence(seconds);
    pieces++;
  };
  let input = 0;
  for (const part of parts) {
    const { lead, bodyStart, body, tail } = cameraPieces(part);
    addBlack(lead);
    if (part.camera && body > 0) {
      const [start, seconds] = [filterNumber(bodyStart), filterNumber(body)];
      const span = `start=${start}:duration=${seconds}`;
      chains.push(`[${input}:v]trim=${span},setpts=PTS-STARTPTS,${fit}[c${pieces}]`);
      if (hasAudio && part.camera.probe.hasAudio) {
        const format = `aformat=sample_rates=${CAMERA_SAMPLE_RATE}:channel_layouts=stereo`;
        chains.push(`[${input}:a]atrim=${span},asetpts=PTS-STARTPTS,${format}[a${pieces}]`);
      } else if (hasAudio) silence(seconds);
      pieces++;
    }
    addBlack(tail);
    if (part.camera) input++;
  }
  if (pieces === 0) throw new Error("A camera merge needs at least one second of footage");

  const labels = Array.from({ length: pieces }, (_, i) => (hasAudio ? `[c${i}][a${i}]` : `[c${i}]`)).join("");
  const concat = `${labels}concat=n=${pieces}:v=1:a=${hasAudio ? "1[v][a]" : "0[v]"}`;
  const sound = ["-c:a", "aac", "-b:a", "128k", "-ar", String(CAMERA_SAMPLE_RATE), "-ac", "2"];
  const args = [
    "-y",
    ...cameras.flatMap(({ path }) => ["-i", path]),
    "-filter_complex",
    [...chains, concat].join(";"),
    ...["-map", "[v]", ...(hasAudio ? ["-map", "[a]"] : [])],
    ...["-c:v", "libx264", "-preset", "veryfast", "-crf", "23", "-pix_fmt", "yuv420p"],
    ...(hasAudio ? sound : []),
    ...["-movflags", "+faststart", outputPath],
  ];
  return { args, hasAudio };
}
