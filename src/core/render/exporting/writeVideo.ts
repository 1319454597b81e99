import type { ExportPipeline } from "#model/exporting/exportEstimate.ts";
import type { ExportQuality } from "#model/exporting/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import type { PictureColors } from "../playing/media.ts";
import { cutBetweenFiles, cutIntoChunks, type Piece, pieceSeconds } from "../playing/pieces.ts";
import { buildConcatManifest, CONCAT_INPUT_ARGUMENTS, type ConcatEntry } from "../programs/concatList.ts";
import { exportEncoder, pictureArguments } from "../programs/encodeArguments.ts";
import { FilterGraph, type WorkFiles } from "../programs/filterGraph.ts";
import { type MediaTools, type ProgressListener, progressBetween } from "../programs/mediaTools.ts";
import { type RenderRuntime, whenAllEnded } from "../programs/runtime.ts";
import { drawStill, stillSecond } from "../recording/stills.ts";
import { chunkProcesses, processBytes, threadsFor } from "./chunkProcesses.ts";

/**
 * Writes the finished video. "chunked" draws and encodes pieces of the edit side by side at their final quality and
 * joins them by copying, unless the export is too short for that; "legacy" draws all of it in one ffmpeg run.
 */

/** What an export shows: draws any piece of the edit and names the stream it ends in. */
export type ExportPicture = (graph: FilterGraph, piece: Piece) => string;

export interface VideoToWrite {
  picture: ExportPicture;
  /** Writes the finished sound track and answers its path. */
  sound?: (onProgress?: ProgressListener) => Promise<string>;
  edit: Piece;
  /** Every stretch of the edit is read from another file. */
  isSequence?: boolean;
  canvas: Size;
  colors?: PictureColors;
  quality: ExportQuality;
  /** When absent, the one that belongs to the quality. */
  encoder?: readonly string[];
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

/** Runs the export on the platform's pipeline. Except on Linux, a chunked attempt that fails is repeated in one pass. */
export async function runWithFallback<T>(
  runtime: RenderRuntime,
  compose: (pipeline: ExportPipeline) => Promise<T>,
): Promise<{ pipeline: ExportPipeline; value: T; warning?: string }> {
  const pipeline = await exportPipeline(runtime);
  try {
    return { pipeline, value: await compose(pipeline) };
  } catch (error) {
    const { isStopped, options } = runtime.tools;
    if (pipeline === "legacy" || options.platform === "linux" || isStopped) throw error;
    console.warn("[render] the chunked export pipeline failed; falling back to the legacy path", error);
    return { pipeline: "legacy", value: await compose("legacy"), warning: FALLBACK_WARNING };
  }
}

interface WrittenVideo {
  /** The path of the video's still among the work files, if one could be taken. */
  still?: string;
  /** Pieces for which broken pictures were read. */
  broken: readonly Piece[];
}

export async function writeVideo(
  runtime: RenderRuntime,
  video: VideoToWrite,
  pipeline: ExportPipeline,
): Promise<WrittenVideo> {
  const { tools } = runtime;
  const { edit, quality } = video;
  const hardware = pipeline === "chunked" && tools.options.platform === "darwin" && process.arch === "arm64";
  const encoder = video.encoder ?? exportEncoder(quality, { hardware });
  const cut = video.isSequence ? cutBetweenFiles : cutIntoChunks;
  const chunks = pipeline === "chunked" ? cut(edit, chunkProcesses(video)) : [edit];
  const [broken, still] = await whenAllEnded([
    chunks.length > 1 ? renderChunked(tools, video, chunks, encoder) : renderInOnePass(tools, video, encoder),
    video.isSequence ? undefined : takeStill(runtime, video),
  ]);
  return { still, broken };
}

/** Draws the thumbnail while the video is encoded, so that it takes no time at the end. */
async function takeStill(runtime: RenderRuntime, { edit, files, picture }: VideoToWrite) {
  const firstFrame = Math.floor(stillSecond(pieceSeconds(edit)) * edit.frameRate);
  const graph = new FilterGraph(files, 1);
  const drawn = picture(graph, { ...edit, firstFrame, frames: 1 });
  return drawStill(runtime, graph, drawn, files.pathOf("still.jpg")).catch(() => undefined);
}

/** For each decoder. A sequence has one for every file. */
const SEQUENCE_DECODER_THREADS = 2;

/** The sound is made first, and in much less time than the picture. */
const SOUND_PROGRESS_SHARE = 0.05;

async function renderInOnePass(
  tools: MediaTools,
  video: VideoToWrite,
  encoder: readonly string[],
): Promise<Piece[]> {
  const { edit, files, outputPath, onProgress } = video;
  const graph = new FilterGraph(files, video.isSequence ? SEQUENCE_DECODER_THREADS : undefined);
  const soundPath = await video.sound?.(progressBetween(0, SOUND_PROGRESS_SHARE, onProgress));
  const picture = drawAndEncode(graph, video, edit, encoder);
  const sound = soundPath ? ["-map", `${graph.input(soundPath)}:a:0`, "-c:a", "copy"] : [];
  const args = [...(await graph.arguments()), ...picture, ...sound, "-movflags", "+faststart", outputPath];
  const bytes = processBytes(video);
  const { metBrokenPictures } = await tools.encode(
    bytes,
    args,
    "render",
    pieceSeconds(edit),
    progressBetween(soundPath ? SOUND_PROGRESS_SHARE : 0, 1, onProgress),
  );
  return metBrokenPictures ? [edit] : [];
}

function drawAndEncode(
  graph: FilterGraph,
  video: VideoToWrite,
  piece: Piece,
  encoder: readonly string[],
): string[] {
  const drawn = graph.chain(
    [video.picture(graph, piece)],
    [`trim=end_frame=${piece.frames}`, "setpts=PTS-STARTPTS"],
  );
  return pictureArguments(drawn, encoder, piece.frameRate, video.colors);
}

/** Share of the progress that the chunks make up; joining them, which only copies, is the rest. */
const CHUNK_PROGRESS_SHARE = 0.95;

async function renderChunked(
  tools: MediaTools,
  video: VideoToWrite,
  chunks: readonly Piece[],
  encoder: readonly string[],
): Promise<Piece[]> {
  const { edit, files, outputPath, onProgress } = video;
  const [{ entries, broken }, soundPath] = await whenAllEnded([
    renderChunks(tools, video, chunks, encoder),
    video.sound?.(),
  ]);
  const manifest = files.add("chunks.ffconcat", () => buildConcatManifest(entries));
  await files.ready();
  const args = [
    ...[...CONCAT_INPUT_ARGUMENTS, "-i", manifest, ...(soundPath ? ["-i", soundPath] : [])],
    ...["-c", "copy", "-movflags", "+faststart", outputPath],
  ];
  const assembling = progressBetween(CHUNK_PROGRESS_SHARE, 1, onProgress);
  await tools.runFfmpeg(args, "assemble", pieceSeconds(edit), assembling);
  return broken;
}

/** Encodes the chunks, several at a time in their order. After a failure no further one starts. */
async function renderChunks(
  tools: MediaTools,
  video: VideoToWrite,
  chunks: readonly Piece[],
  encoder: readonly string[],
): Promise<{ entries: Required<ConcatEntry>[]; broken: Piece[] }> {
  const { edit, files, onProgress } = video;
  const processes = chunkProcesses(video);
  const entries = chunks.map((piece, index) => ({
    path: files.pathOf(`chunk-${String(index).padStart(3, "0")}.mp4`),
    durationSeconds: pieceSeconds(piece),
  }));
  const totalSeconds = pieceSeconds(edit);
  const done = entries.map(() => 0);
  const broken: Piece[] = [];

  const render = async (index: number) => {
    const { path, durationSeconds } = entries[index]!;
    const chunk = chunks[index]!;
    const threads = threadsFor(chunk, processes);
    const graph = new FilterGraph(files, threads.decoder);
    const picture = drawAndEncode(graph, video, chunk, encoder);
    const args = [
      "-filter_complex_threads",
      "1",
      ...(await graph.arguments()),
      ...picture,
      "-threads",
      String(threads.encoder),
      path,
    ];
    const report = ({ seconds }: { seconds: number }) => {
      done[index] = seconds;
      const doneSeconds = done.reduce((sum, part) => sum + part, 0);
      const ratio = CHUNK_PROGRESS_SHARE * Math.min(1, doneSeconds / totalSeconds);
      onProgress?.({ seconds: ratio * totalSeconds, totalSeconds, ratio });
    };
    const { metBrokenPictures } = await tools.encode(
      processBytes(video),
      args,
      "chunk",
      durationSeconds,
      report,
    );
    if (metBrokenPictures) broken.push(chunk);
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
  await whenAllEnded(Array.from({ length: processes }, worker));
  return { entries, broken };
}
