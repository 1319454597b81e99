import { Lane } from "#core/common/index.ts";
import { RenderFailure, type RenderStage } from "../renderFailure.ts";
import { addressOf } from "./concatList.ts";
import { GRAPH_FILE_OPTION } from "./filterGraph.ts";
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

export interface MediaToolsOptions {
  ffmpegPath: string;
  ffprobePath: string;
  spawn: ProcessSpawner;
  platform: string;
  /** How often a run is looked at that may hang; see `runProcess`. */
  silenceCheckMs: number;
}

const ENCODER_TRIAL_MS = 10_000;
/** Of ffmpeg 7, the first that reads every option from a file where it is asked to. */
const LIBAVFILTER_OF_7 = 10;

/** Progress and faults, nothing else: what ffmpeg writes last ends up in the sentence that tells of a failure. */
const REPORT_ARGUMENTS = ["-hide_banner", "-loglevel", "error", "-stats", "-nostdin", "-y"];

/** ffmpeg and ffprobe as this computer runs them. On Windows all ffmpeg jobs take turns. */
export class MediaTools {
  private encoderList: Promise<string> | undefined;
  private readsOptionsFromFiles: Promise<boolean> | undefined;
  private readonly windowsQueue = new Lane();
  private windowsEncoder: HardwareEncoder | undefined;
  private readonly rejectedWindowsEncoders = new Set<HardwareEncoder>();

  constructor(readonly options: Readonly<MediaToolsOptions>) {}

  /** One ffmpeg job; reports progress against the expected output seconds. */
  async runFfmpeg(
    args: readonly string[],
    stage: RenderStage,
    totalSeconds?: number,
    onProgress?: ProgressListener,
  ): Promise<void> {
    if (this.options.platform !== "win32") return this.runOnce(args, stage, { totalSeconds, onProgress });
    return this.windowsQueue.run(async () => {
      const failed = new Set<HardwareEncoder>();
      while (args.includes("libx264")) {
        const encoder = await this.availableWindowsEncoder(failed);
        if (!encoder) break;
        try {
          return await this.runOnce(applyWindowsExportPolicy(args, encoder), stage, {
            totalSeconds,
            onProgress,
          });
        } catch (error) {
          failed.add(encoder);
          console.warn(`[render] ${encoder} failed; trying another Windows encoder`, error);
        }
      }
      return this.runOnce(applyWindowsExportPolicy(args), stage, { totalSeconds, onProgress });
    });
  }

  /** Completes whatever the exit code: for callers that read ffmpeg's complaints. */
  async runFfmpegCapture(
    args: readonly string[],
    stage: RenderStage,
  ): Promise<{ code: number | undefined; stderr: string }> {
    const { code, stderr } = await runProcess({ ...this.ffmpeg, args, stage });
    return { code: code ?? undefined, stderr };
  }

  /** What ffmpeg can encode with, asked once; empty when it cannot tell. */
  ffmpegEncoders(): Promise<string> {
    this.encoderList ??= this.capture(
      this.options.ffmpegPath,
      ["-hide_banner", "-encoders"],
      "validate",
    ).then(
      ({ stdout, stderr }) => `${stdout}\n${stderr}`,
      () => "",
    );
    return this.encoderList;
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

  /** What ffprobe answers to a question about a file. */
  async ffprobe(
    mediaPath: string,
    question: readonly string[],
    extensions: readonly string[] = CAMERA_EXTENSIONS,
  ): Promise<string> {
    assertSafeAbsoluteMediaPath(mediaPath, "Probe path", extensions);
    const args = ["-hide_banner", "-loglevel", "error", ...question, addressOf(mediaPath)];
    return (await this.capture(this.options.ffprobePath, args, "verify")).stdout;
  }

  private get ffmpeg() {
    return { spawn: this.options.spawn, command: this.options.ffmpegPath, name: "FFmpeg" };
  }

  private async runOnce(
    args: readonly string[],
    stage: RenderStage,
    options: { totalSeconds?: number; onProgress?: ProgressListener; timeoutMs?: number } = {},
  ): Promise<void> {
    const { totalSeconds = 0, onProgress, timeoutMs } = options;
    let reached = -1;
    const report = (seconds: number) => {
      if (!(totalSeconds > 0) || !onProgress || seconds <= reached) return;
      reached = seconds;
      const done = Math.min(seconds, totalSeconds);
      onProgress({ seconds: done, totalSeconds, ratio: done / totalSeconds });
    };
    const { silenceCheckMs } = this.options;
    const understood = [...REPORT_ARGUMENTS, ...(await this.inWordsOfItsVersion(args))];
    const run = { ...this.ffmpeg, args: understood, stage, timeoutMs, silenceCheckMs };
    const end = await runProcess({
      ...run,
      onStderr: (kept) => {
        const seconds = parseFfmpegProgress(kept);
        if (seconds !== undefined) report(seconds);
      },
    });
    assertSucceeded(end, run);
    if (reached < totalSeconds) report(totalSeconds);
  }

  /** Newer versions no longer know the option that reads a filter graph from a file. */
  private async inWordsOfItsVersion(args: readonly string[]): Promise<readonly string[]> {
    const option = args.indexOf(GRAPH_FILE_OPTION);
    if (option < 0) return args;
    this.readsOptionsFromFiles ??= this.capture(this.options.ffmpegPath, ["-version"], "validate").then(
      ({ stdout }) => Number(/libavfilter +(\d+)/.exec(stdout)?.[1]) >= LIBAVFILTER_OF_7,
    );
    return (await this.readsOptionsFromFiles) ? args.with(option, "-/filter_complex") : args;
  }

  private async capture(command: string, args: readonly string[], stage: RenderStage): Promise<ProcessEnd> {
    const run = { spawn: this.options.spawn, command, name: command, args, stage, keepStdout: true };
    const end = await runProcess(run);
    assertSucceeded(end, run);
    return end;
  }

  /** The hardware encoder to try next: each is trusted after a short trial, and tried only once. */
  private async availableWindowsEncoder(
    failedForJob: ReadonlySet<HardwareEncoder>,
  ): Promise<HardwareEncoder | undefined> {
    if (this.windowsEncoder && !failedForJob.has(this.windowsEncoder)) return this.windowsEncoder;
    for (const candidate of windowsHardwareEncoderCandidates(await this.ffmpegEncoders())) {
      if (this.rejectedWindowsEncoders.has(candidate) || failedForJob.has(candidate)) continue;
      try {
        await this.runOnce(windowsEncoderProbeArguments(candidate), "validate", {
          timeoutMs: ENCODER_TRIAL_MS,
        });
        this.windowsEncoder = candidate;
        console.info(`[render] Windows exports using ${candidate}`);
        return candidate;
      } catch (error) {
        this.rejectedWindowsEncoders.add(candidate);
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
