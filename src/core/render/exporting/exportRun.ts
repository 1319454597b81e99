import { availableParallelism } from "node:os";
import type { EditSegment } from "#model/editSegments.ts";
import type { ExportPipeline } from "#model/exportEstimate.ts";
import type { ExportQuality } from "#model/exportSettings.ts";
import { buildAudioArguments, buildVideoArguments } from "../programs/encodeArguments.ts";
import { FilterGraph, type WorkFiles } from "../programs/filterGraph.ts";
import { filterNumber } from "../programs/filterText.ts";
import type { MediaTools, ProgressListener } from "../programs/mediaTools.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { buildConcatManifest, CONCAT_INPUT_ARGUMENTS, type ConcatEntry } from "../recording/recordingJoin.ts";
import { type CameraSound, playCameraSound } from "./cameraSound.ts";
import { cutIntoChunks, cutIntoPieces, type ExportPiece, framesOf, placeOnOutput } from "./exportPieces.ts";

/**
 * Writes the finished video. "chunked" draws and encodes pieces of the edit side by side at their final quality and
 * joins them by copying, unless the export is too short for that; "legacy" does everything in one ffmpeg run.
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
  const warningsBefore = warnings.length;
  try {
    return { pipeline, value: await compose(pipeline) };
  } catch (error) {
    if (pipeline === "legacy" || runtime.tools.options.platform === "linux") throw error;
    console.warn("[render] the chunked export pipeline failed; falling back to the legacy path", error);
    warnings.splice(warningsBefore, Infinity, FALLBACK_WARNING);
    return { pipeline: "legacy", value: await compose("legacy") };
  }
}

export async function runExport(
  { tools }: RenderRuntime,
  run: ExportRun,
  pipeline: ExportPipeline,
): Promise<void> {
  const { segments, frameRate } = run;
  const hardware = pipeline === "chunked" && canEncodeInHardware(tools);
  const chunks =
    pipeline === "chunked"
      ? cutIntoChunks(segments, frameRate, chunkConcurrency())
      : [cutIntoPieces(placeOnOutput(segments), frameRate)];
  if (chunks.length === 1) await renderInOnePass(tools, run, chunks[0]!, hardware);
  else await renderChunked(tools, run, chunks, hardware);
}

const canEncodeInHardware = ({ options }: MediaTools): boolean =>
  options.platform === "darwin" && process.arch === "arm64";

async function renderInOnePass(
  tools: MediaTools,
  run: ExportRun,
  pieces: readonly ExportPiece[],
  hardware: boolean,
): Promise<void> {
  const { sound, segments, quality, frameRate, files, outputPath } = run;
  const outputSeconds = framesOf(pieces) / frameRate;
  const graph = new FilterGraph(files);
  const video = drawPieces(graph, run.picture, pieces);
  const audio = sound && playCameraSound(graph, sound, segments, outputSeconds);
  const args = [
    ...graph.inputArguments,
    ...(await graphArguments(graph, "export")),
    ...["-map", `[${video}]`, ...buildVideoArguments(quality, { hardware }), "-r", String(frameRate)],
    ...buildAudioArguments(audio, quality),
    ...["-t", filterNumber(outputSeconds), "-movflags", "+faststart", outputPath],
  ];
  await tools.runFfmpeg(args, "render", outputSeconds, run.onProgress);
}

function drawPieces(graph: FilterGraph, picture: ExportPicture, pieces: readonly ExportPiece[]): string {
  const drawn = pieces.map((piece) => graph.chain([picture(graph, piece)], ["setpts=PTS-STARTPTS"]));
  return drawn.length === 1 ? drawn[0]! : graph.chain(drawn, [`concat=n=${drawn.length}:v=1:a=0`]);
}

/** Share of the progress that the chunks make up; joining them is the rest. */
const CHUNK_PROGRESS_SHARE = 0.7;

async function renderChunked(
  tools: MediaTools,
  run: ExportRun,
  chunks: readonly ExportPiece[][],
  hardware: boolean,
): Promise<void> {
  const { sound, segments, quality, files, outputPath, onProgress } = run;
  const entries = await renderChunks(tools, run, chunks, hardware);
  const manifest = files.add("chunks.ffconcat", () => buildConcatManifest(entries));
  const outputSeconds = framesOf(chunks.flat()) / run.frameRate;
  const graph = new FilterGraph(files);
  graph.input(manifest, CONCAT_INPUT_ARGUMENTS);
  const audio = sound && playCameraSound(graph, sound, segments, outputSeconds);
  const args = [
    ...graph.inputArguments,
    ...(await graphArguments(graph, "sound")),
    ...["-map", "0:v:0", "-c:v", "copy"],
    ...buildAudioArguments(audio, quality),
    ...["-t", filterNumber(outputSeconds), "-movflags", "+faststart", outputPath],
  ];
  await tools.runFfmpeg(args, "assemble", outputSeconds, ({ ratio, ...progress }) =>
    onProgress?.({ ...progress, ratio: CHUNK_PROGRESS_SHARE + (1 - CHUNK_PROGRESS_SHARE) * ratio }),
  );
}

/** Several processes with few threads each use a machine better than one with many. */
export function chunkConcurrency(processors = availableParallelism()): number {
  return Math.min(4, Math.max(2, Math.floor(processors / 2)));
}

/** Encodes the chunks, several at a time in their order. After a failure no further one starts. */
async function renderChunks(
  tools: MediaTools,
  run: ExportRun,
  chunks: readonly ExportPiece[][],
  hardware: boolean,
): Promise<Required<ConcatEntry>[]> {
  const { quality, frameRate, files, onProgress } = run;
  const concurrency = chunkConcurrency();
  const entries = chunks.map((pieces, index) => ({
    path: files.pathOf(`chunk-${String(index).padStart(3, "0")}.mp4`),
    durationSeconds: framesOf(pieces) / frameRate,
  }));
  const totalSeconds = framesOf(chunks.flat()) / frameRate;
  const done = entries.map(() => 0);
  // Left alone, every decoder and encoder starts threads for the whole machine, and their memory costs more time than
  // they save.
  const threads = Math.ceil((1.5 * availableParallelism()) / concurrency);

  const render = async (index: number) => {
    const pieces = chunks[index]!;
    const { path, durationSeconds } = entries[index]!;
    const graph = new FilterGraph(files, threads);
    const video = drawPieces(graph, run.picture, pieces);
    const args = [
      ...graph.inputArguments,
      ...(await graphArguments(graph, `chunk-${index}`)),
      ...["-map", `[${video}]`, "-an", ...buildVideoArguments(quality, { hardware })],
      ...["-threads", String(threads), "-r", String(frameRate), "-frames:v", String(framesOf(pieces)), path],
    ];
    await tools.runFfmpeg(args, "chunk", durationSeconds, ({ seconds }) => {
      done[index] = seconds;
      const doneSeconds = done.reduce((sum, part) => sum + part, 0);
      const ratio = CHUNK_PROGRESS_SHARE * Math.min(1, doneSeconds / totalSeconds);
      onProgress?.({ seconds: ratio * totalSeconds, totalSeconds, ratio });
    });
  };

  const untaken = chunks.keys();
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
  const outcomes = await Promise.allSettled(Array.from({ length: concurrency }, worker));
  const failure = outcomes.find((outcome) => outcome.status === "rejected");
  if (failure) throw failure.reason;
  return entries;
}

/** Systems limit the length of a command line; a long graph goes through a file. */
const LONGEST_INLINE_GRAPH = 8_000;

async function graphArguments(graph: FilterGraph, name: string): Promise<string[]> {
  const { text, files } = graph;
  const args = !text
    ? []
    : text.length > LONGEST_INLINE_GRAPH
      ? ["-filter_complex_script", files.add(`${name}.graph`, () => text)]
      : ["-filter_complex", text];
  await files.ready();
  return args;
}
