/*
 * Picks one of two ways to make a video file with ffmpeg and carries it out. runWithFallback
 * settles the pipeline and passes its name to the caller's compose function; runExport turns such
 * a name into one of two renderers. Both cut the segments into pieces, build a FilterGraph for
 * each ffmpeg process and take the output length from the pieces' frame counts. In the chunked
 * renderer all pieces must be encoded before the joining run starts, and only that run adds the
 * sound.
 */
import { availableParallelism } from "node:os";
import type { EditSegment } from "#model/editSegments.ts";
import type { ExportPipeline } from "#model/exportEstimate.ts";
import type { ExportQuality } from "#model/exportSettings.ts";
import { type CameraSound, playCameraSound } from "./cameraSound.ts";
import { buildAudioArguments, buildVideoArguments } from "./encodeArguments.ts";
import { CHUNK_LIMITS, cutIntoPieces, type ExportPiece, NO_LIMITS, totalFrames } from "./exportPieces.ts";
import { FilterGraph, type WorkFiles } from "./filterGraph.ts";
import { filterNumber } from "./filterText.ts";
import type { ProgressListener } from "./mediaTools.ts";
import { buildConcatManifest, CONCAT_INPUT_ARGUMENTS } from "./recordingJoin.ts";
import type { RenderRuntime } from "./runtime.ts";

/**
 * Writes the finished video. "chunked" draws and encodes pieces of the edit side by side at their final quality and
 * joins them by copying; "legacy" does everything in one ffmpeg run.
 */

/** What an export shows: draws any piece of the edit and names the stream it ends in. */
export type ExportPicture = (graph: FilterGraph, piece: ExportPiece) => string;

export interface ExportRun {
  picture: ExportPicture;
  sound?: CameraSound;
  segments: readonly EditSegment[];
  frameRate: number;
  quality: ExportQuality;
  /** Work files of the export; its chunks lie beside them. */
  files: WorkFiles;
  outputPath: string;
  onProgress?: ProgressListener;
}

/** Whether an ffmpeg with these encoders can spread an export over processes on macOS. */
export const canUseHardwarePipeline = (encoders: string): boolean => /\bh264_videotoolbox\b/.test(encoders);

export async function exportPipeline({ tools }: RenderRuntime): Promise<ExportPipeline> {
  // Linux is settled before the environment variable is read, so the variable has an effect on
  // macOS alone, and only with the exact value "legacy".
  const { platform } = tools.options;
  if (platform === "linux") return "chunked";
  if (platform !== "darwin" || process.env.VELMORA_EXPORT_PIPELINE === "legacy") return "legacy";
  return canUseHardwarePipeline(await tools.ffmpegEncoders()) ? "chunked" : "legacy";
}

const FALLBACK_WARNING = "The fast export path failed; this export used the standard path.";

/** Runs the export on the platform's pipeline. Where there is another one, a failed chunked attempt is repeated. */
export async function runWithFallback<T>(
  runtime: RenderRuntime,
  compose: (pipeline: ExportPipeline) => Promise<T>,
  warnings: string[],
): Promise<{ pipeline: ExportPipeline; value: T }> {
  const pipeline = await exportPipeline(runtime);
  // The array may already hold warnings from earlier steps. With 2 entries here and 3 more from a
  // failed attempt, the splice below removes those 3 and leaves the 2 plus the fallback notice.
  const warningsBefore = warnings.length;
  try {
    // The await has to stand inside the try: a promise returned as it is would reject past the
    // catch, and no second attempt would be made.
    return { pipeline, value: await compose(pipeline) };
  } catch (error) {
    if (pipeline === "legacy" || runtime.tools.options.platform === "linux") throw error;
    console.warn("[render] the chunked export pipeline failed; falling back to the legacy path", error);
    warnings.splice(warningsBefore, Infinity, FALLBACK_WARNING);
    // compose runs a second time here, so it must bear being repeated after a half-finished
    // attempt. If this one fails too, its error goes to the caller.
    return { pipeline: "legacy", value: await compose("legacy") };
  }
}

export const runExport = (runtime: RenderRuntime, run: ExportRun, pipeline: ExportPipeline): Promise<void> =>
  pipeline === "chunked" ? renderChunked(runtime, run) : renderInOnePass(runtime, run);

const RUN_ARGUMENTS = ["-hide_banner", "-nostdin", "-y"];

async function renderInOnePass({ tools }: RenderRuntime, run: ExportRun): Promise<void> {
  const { picture, sound, segments, quality, frameRate, files } = run;
  const pieces = cutIntoPieces(segments, frameRate, NO_LIMITS);
  const graph = new FilterGraph(files);
  // The concat filter expects each part to begin at timestamp zero, so every piece's clock is
  // reset first.
  const drawn = pieces.map((piece) => graph.chain([picture(graph, piece)], ["setpts=PTS-STARTPTS"]));
  const video = graph.chain(drawn, [`concat=n=${drawn.length}:v=1:a=0`]);
  const outputSeconds = totalFrames(pieces) / frameRate;
  // The sound goes onto the same graph as the picture, so this has to come before args reads the
  // graph's inputs and text.
  const audio = sound && playCameraSound(graph, sound, segments, outputSeconds);
  const args = [
    ...RUN_ARGUMENTS,
    ...graph.inputArguments,
    ...(await graphArguments(graph, "export")),
    ...["-map", `[${video}]`],
    ...buildAudioArguments(audio, quality),
    ...buildVideoArguments(quality, { hardware: false }),
    ...["-r", String(frameRate), "-t", filterNumber(outputSeconds), "-movflags", "+faststart"],
    run.outputPath,
  ];
  await tools.runFfmpeg(args, "render", outputSeconds, run.onProgress);
}

/** Share of the progress that the pieces make up; joining them is the rest. */
const CHUNK_PROGRESS_SHARE = 0.7;

async function renderChunked(runtime: RenderRuntime, run: ExportRun): Promise<void> {
  const { sound, segments, quality, frameRate, files, onProgress } = run;
  const pieces = cutIntoPieces(segments, frameRate, CHUNK_LIMITS);
  const paths = await renderPieces(runtime, run, pieces);

  // Paths and pieces match by index. The durations come from whole frames: 45 frames at 30 per
  // second are listed as 1.5 seconds.
  const entries = pieces.map(({ frames }, index) => ({
    path: paths[index]!,
    durationSeconds: frames / frameRate,
  }));
  const manifestPath = files.add("chunks.ffconcat", () => buildConcatManifest(entries));

  const outputSeconds = totalFrames(pieces) / frameRate;
  const graph = new FilterGraph(files);
  // The manifest must be the graph's first input, because "-map 0:v:0" below takes the picture
  // from input 0. The sound's input follows it.
  graph.input(manifestPath, CONCAT_INPUT_ARGUMENTS);
  const audio = sound && playCameraSound(graph, sound, segments, outputSeconds);
  const args = [
    ...RUN_ARGUMENTS,
    ...graph.inputArguments,
    ...(await graphArguments(graph, "sound")),
    ...["-map", "0:v:0", "-c:v", "copy"],
    ...buildAudioArguments(audio, quality),
    ...["-t", filterNumber(outputSeconds), "-movflags", "+faststart", run.outputPath],
  ];
  // Fits the joining run into the last part of the progress: half of it done gives 0.7 + 0.3 * 0.5
  // = 0.85.
  const assembling: ProgressListener | undefined =
    onProgress &&
    ((progress) =>
      onProgress({
        ...progress,
        ratio: CHUNK_PROGRESS_SHARE + (1 - CHUNK_PROGRESS_SHARE) * progress.ratio,
      }));
  await runtime.tools.runFfmpeg(args, "assemble", outputSeconds, assembling);
}

export function chunkConcurrency(processors: number): number {
  // A third of the processors, held between 2 and 4: 1 gives 2, 10 give 3, and 12 or more give 4.
  return Math.min(4, Math.max(2, Math.floor(processors / 3)));
}

/** Encodes the pieces, several at a time in their order. After a failure no further one starts. */
async function renderPieces(
  { tools }: RenderRuntime,
  run: ExportRun,
  pieces: readonly ExportPiece[],
): Promise<string[]> {
  const { quality, frameRate, files, onProgress } = run;
  const { platform } = tools.options;
  // An Intel Mac can take the chunked path as well, but its pieces are encoded with hardware off.
  const hardware = platform === "darwin" && process.arch === "arm64";
  const paths = pieces.map((_, index) => files.pathOf(`chunk-${String(index).padStart(3, "0")}.mp4`));
  const sourceSeconds = pieces.map(({ start, end }) => end - start);
  const totalSourceSeconds = sourceSeconds.reduce((sum, seconds) => sum + seconds, 0);
  const totalSeconds = totalFrames(pieces) / frameRate;
  // One slot for each piece, as several report at the same time. With pieces of 30 and 10 source
  // seconds, half of the first alone is 15 / 40 = 0.375, reported as 0.7 * 0.375 = 0.2625.
  const done = pieces.map(() => 0);

  const render = async (index: number) => {
    const piece = pieces[index]!;
    const graph = new FilterGraph(files);
    const video = graph.chain([run.picture(graph, piece)], ["setpts=PTS-STARTPTS"]);
    // "-frames:v" stops the piece at its planned frame count, from which the joining manifest
    // reckons its duration.
    const args = [
      ...RUN_ARGUMENTS,
      ...graph.inputArguments,
      ...(await graphArguments(graph, `chunk-${index}`)),
      ...["-map", `[${video}]`, "-an"],
      ...buildVideoArguments(quality, { hardware }),
      ...["-r", String(frameRate), "-frames:v", String(piece.frames), paths[index]!],
    ];
    await tools.runFfmpeg(args, "chunk", piece.frames / frameRate, ({ ratio }) => {
      done[index] = ratio * sourceSeconds[index]!;
      const share = done.reduce((sum, seconds) => sum + seconds, 0) / totalSourceSeconds;
      const reached = CHUNK_PROGRESS_SHARE * Math.min(1, share);
      onProgress?.({ seconds: reached * totalSeconds, totalSeconds, ratio: reached });
    });
  };

  // All workers draw from this one iterator, so each index is handed out once. An iterator of its
  // own for each worker would have every piece encoded several times.
  const untaken = pieces.keys();
  let failed = false;
  const worker = async () => {
    for (const index of untaken) {
      if (failed) return;
      try {
        await render(index);
      } catch (error) {
        failed = true;
        throw error;
      }
    }
  };
  const workers = Array.from({ length: chunkConcurrency(availableParallelism()) }, worker);
  // Waits for the workers that are still encoding even after one has failed. With Promise.all the
  // error would get out, and a fallback could start, while other processes still write their
  // chunks.
  const outcomes = await Promise.allSettled(workers);
  const failure = outcomes.find((outcome) => outcome.status === "rejected");
  if (failure) throw failure.reason;
  return paths;
}

/** Systems limit the length of a command line; a long graph goes through a file. */
const LONGEST_INLINE_GRAPH = 8_000;

/**
 * An empty graph gives no arguments, as when pieces are joined without sound. The name keeps the
 * graph files of processes that run side by side apart.
 */
async function graphArguments(graph: FilterGraph, name: string): Promise<string[]> {
  const { text, files } = graph;
  const args = !text
    ? []
    : text.length > LONGEST_INLINE_GRAPH
      ? ["-filter_complex_script", files.add(`${name}.graph`, () => text)]
      : ["-filter_complex", text];
  // Awaited in every case, also without a graph file, since the chunk manifest is added to the
  // same work files and ffmpeg reads it next.
  await files.ready();
  return args;
}
