import { SerialQueue } from "#core/common/index.ts";
import { RenderFailure, type RenderStage } from "../renderFailure.ts";
import { addressOf, BYTE_LIST_EXTENSION } from "./concatList.ts";
import { EncoderMemory } from "./encoderMemory.ts";
import { GRAPH_FILE_OPTION } from "./filterGraph.ts";
import { withKnownFormats } from "./knownFormats.ts";
import { assertSafeAbsoluteMediaPath, CAMERA_EXTENSIONS, MEDIA_EXTENSIONS } from "./mediaPaths.ts";
import { assertMeasurableFile, type MediaProbe, PROBE_QUESTION, parseProbeOutput } from "./mediaProbe.ts";
import { assertSucceeded, type ProcessEnd, type ProcessSpawner, runProcess } from "./mediaProcess.ts";
import {
  applyWindowsExportPolicy,
  type HardwareEncoder,
  windowsEncoderProbeArguments,
  windowsHardwareEncoderCandidates,
} from "./windowsEncoder.ts";

interface RenderProgress {
  /** Output seconds done. */
  seconds: number;
  totalSeconds: number;
  /** 0 to 1. */
  ratio: number;
}
export type ProgressListener = (progress: RenderProgress) => void;

/** Tells the progress of a part of the work, which begins and ends at these ratios of the whole. */
export const progressBetween =
  (from: number, to: number, tell?: ProgressListener): ProgressListener =>
  (progress) =>
    tell?.({ ...progress, ratio: from + (to - from) * progress.ratio });

export interface MediaToolsOptions {
  ffmpegPath: string;
  ffprobePath: string;
  spawn: ProcessSpawner;
  platform: string;
}

const ENCODER_TRIAL_MS = 10_000;
/** libavfilter's version in ffmpeg 7, which is the first that can read any option from a file. */
const LIBAVFILTER_OF_7 = 10;

/** ffmpeg writes only its progress and its errors: the last of it goes into the message of a failure. */
const REPORT_ARGUMENTS = ["-hide_banner", "-loglevel", "error", "-stats", "-nostdin", "-y"];

export interface JobReport {
  /** The decoder met damaged pictures, and went on with wrong ones. */
  metBrokenPictures: boolean;
}

const BROKEN_PICTURE = /error while decoding MB/;

/** What all work with ffmpeg on this computer shares. */
class Machine {
  encoderList: Promise<string> | undefined;
  readsOptionsFromFiles: Promise<boolean> | undefined;
  windowsEncoder: HardwareEncoder | undefined;
  readonly rejectedWindowsEncoders = new Set<HardwareEncoder>();
  readonly memory = new EncoderMemory();
  /** On Windows videos are encoded one after the other, as each takes the whole computer. */
  readonly windowsQueue = new SerialQueue();
}

/** ffmpeg and ffprobe as this computer runs them. */
export class MediaTools {
  constructor(
    readonly options: Readonly<MediaToolsOptions>,
    private readonly stop?: AbortSignal,
    private readonly machine = new Machine(),
    private readonly isUnasked = false,
  ) {}

  /** The same programs for work that ends with the signal. What nobody has asked for lets other work encode first. */
  until(stop?: AbortSignal, isUnasked = false): MediaTools {
    return new MediaTools(this.options, stop, this.machine, isUnasked);
  }

  /** The work was called off. */
  get isStopped(): boolean {
    return this.stop?.aborted ?? false;
  }

  /** As `runFfmpeg`, for a job that needs this much memory and waits until it is free. */
  encode(bytes: number, ...job: Parameters<MediaTools["runFfmpeg"]>): Promise<JobReport> {
    return this.machine.memory.run(bytes, () => this.runFfmpeg(...job), this.isUnasked);
  }

  /** One ffmpeg job; reports progress against the expected output seconds. */
  runFfmpeg(
    args: readonly string[],
    stage: RenderStage,
    totalSeconds?: number,
    onProgress?: ProgressListener,
  ): Promise<JobReport> {
    const progress = { totalSeconds, onProgress };
    if (this.options.platform !== "win32") return this.runOnce(args, stage, progress);
    const run = () => this.runOnWindows(args, stage, progress);
    return args.includes("libx264") ? this.machine.windowsQueue.run(run) : run();
  }

  private async runOnWindows(
    args: readonly string[],
    stage: RenderStage,
    progress: { totalSeconds?: number; onProgress?: ProgressListener },
  ): Promise<JobReport> {
    const failed = new Set<HardwareEncoder>();
    while (args.includes("libx264")) {
      const encoder = await this.availableWindowsEncoder(failed);
      if (!encoder) break;
      try {
        return await this.runOnce(applyWindowsExportPolicy(args, encoder), stage, progress);
      } catch (error) {
        this.stop?.throwIfAborted();
        failed.add(encoder);
        console.warn(`[render] ${encoder} failed; trying another Windows encoder`, error);
      }
    }
    return this.runOnce(applyWindowsExportPolicy(args), stage, progress);
  }

  /** Completes whatever the exit code: for callers that read ffmpeg's complaints. */
  runFfmpegCapture(args: readonly string[], stage: RenderStage): Promise<ProcessEnd> {
    return runProcess({ ...this.ffmpeg, args: withKnownFormats(args), stage, signal: this.stop });
  }

  /** What ffmpeg can encode with, asked once; empty when it cannot tell. */
  ffmpegEncoders(): Promise<string> {
    this.machine.encoderList ??= this.capture(
      this.options.ffmpegPath,
      ["-hide_banner", "-encoders"],
      "validate",
    ).then(
      ({ stdout, stderr }) => `${stdout}\n${stderr}`,
      () => "",
    );
    return this.machine.encoderList;
  }

  async probe(
    mediaPath: string,
    label = mediaPath,
    extensions: readonly string[] = MEDIA_EXTENSIONS,
  ): Promise<MediaProbe> {
    await assertMeasurableFile(mediaPath, label);
    const answer = await this.ffprobe(mediaPath, PROBE_QUESTION, extensions);
    if (!answer.trim()) throw new RenderFailure("verify", `ffprobe returned nothing for ${label}`);
    return parseProbeOutput(answer, label);
  }

  /** What ffprobe answers to a question about a file, without the lines that are taken as they come. */
  async ffprobe(
    mediaPath: string,
    question: readonly string[],
    extensions: readonly string[] = CAMERA_EXTENSIONS,
    takeLine?: (line: string) => boolean,
  ): Promise<string> {
    assertSafeAbsoluteMediaPath(mediaPath, "Probe path", [...extensions, BYTE_LIST_EXTENSION]);
    const input = withKnownFormats(["-i", addressOf(mediaPath)]);
    const args = ["-hide_banner", "-loglevel", "error", ...question, ...input];
    return (await this.capture(this.options.ffprobePath, args, "verify", this.stop, takeLine)).stdout;
  }

  private get ffmpeg() {
    return { spawn: this.options.spawn, command: this.options.ffmpegPath, name: "FFmpeg" };
  }

  private async runOnce(
    args: readonly string[],
    stage: RenderStage,
    options: { totalSeconds?: number; onProgress?: ProgressListener; timeoutMs?: number } = {},
  ): Promise<JobReport> {
    const { totalSeconds = 0, onProgress, timeoutMs } = options;
    let reached = -1;
    const report = (seconds: number) => {
      if (!(totalSeconds > 0) || !onProgress || seconds <= reached) return;
      reached = seconds;
      const done = Math.min(seconds, totalSeconds);
      onProgress({ seconds: done, totalSeconds, ratio: done / totalSeconds });
    };
    const understood = [...REPORT_ARGUMENTS, ...withKnownFormats(await this.inWordsOfItsVersion(args))];
    const run = { ...this.ffmpeg, args: understood, stage, timeoutMs, reports: true, signal: this.stop };
    let metBrokenPictures = false;
    const end = await runProcess({
      ...run,
      onStderr: (kept) => {
        const seconds = parseFfmpegProgress(kept);
        if (seconds !== undefined) report(seconds);
        metBrokenPictures ||= BROKEN_PICTURE.test(kept);
      },
    });
    assertSucceeded(end, run);
    if (reached < totalSeconds) report(totalSeconds);
    return { metBrokenPictures };
  }

  /** Newer versions no longer know the option that reads a filter graph from a file. */
  private async inWordsOfItsVersion(args: readonly string[]): Promise<readonly string[]> {
    const option = args.indexOf(GRAPH_FILE_OPTION);
    if (option < 0) return args;
    this.machine.readsOptionsFromFiles ??= this.capture(
      this.options.ffmpegPath,
      ["-version"],
      "validate",
    ).then(({ stdout }) => Number(/libavfilter +(\d+)/.exec(stdout)?.[1]) >= LIBAVFILTER_OF_7);
    return (await this.machine.readsOptionsFromFiles) ? args.with(option, "-/filter_complex") : args;
  }

  private async capture(
    command: string,
    args: readonly string[],
    stage: RenderStage,
    signal?: AbortSignal,
    takeLine?: (line: string) => boolean,
  ): Promise<ProcessEnd> {
    const { spawn } = this.options;
    const run = { spawn, command, name: command, args, stage, keepStdout: true, takeLine, signal };
    const end = await runProcess(run);
    assertSucceeded(end, run);
    return end;
  }

  /** The hardware encoder to try next: each is trusted after a short trial, and tried only once. */
  private async availableWindowsEncoder(
    failedForJob: ReadonlySet<HardwareEncoder>,
  ): Promise<HardwareEncoder | undefined> {
    if (this.machine.windowsEncoder && !failedForJob.has(this.machine.windowsEncoder))
      return this.machine.windowsEncoder;
    for (const candidate of windowsHardwareEncoderCandidates(await this.ffmpegEncoders())) {
      if (this.machine.rejectedWindowsEncoders.has(candidate) || failedForJob.has(candidate)) continue;
      try {
        await this.runOnce(windowsEncoderProbeArguments(candidate), "validate", {
          timeoutMs: ENCODER_TRIAL_MS,
        });
        this.machine.windowsEncoder = candidate;
        console.info(`[render] Windows exports using ${candidate}`);
        return candidate;
      } catch (error) {
        this.stop?.throwIfAborted();
        this.machine.rejectedWindowsEncoders.add(candidate);
        console.warn(`[render] ${candidate} is unavailable`, error);
      }
    }
    console.info("[render] Windows exports using libx264 with limited CPU threads");
    return undefined;
  }
}

/** The latest elapsed time in ffmpeg's progress lines. */
function parseFfmpegProgress(output: string): number | undefined {
  const last = [...output.matchAll(/time=(\d+):(\d{2}):(\d{2}(?:\.\d+)?)/g)].at(-1);
  return last && Number(last[1]) * 3600 + Number(last[2]) * 60 + Number(last[3]);
}
