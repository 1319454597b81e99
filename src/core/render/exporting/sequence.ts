import { BLACK } from "#model/colors.ts";
import { framedPixels } from "#model/exporting/exportCanvas.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { fitInside } from "../drawing/chartShape.ts";
import { drawCanvas } from "../drawing/paint.ts";
import { hasPicture, type Media } from "../playing/media.ts";
import {
  framesShowing,
  type Piece,
  type PlayedStretch,
  pieceSeconds,
  placeOnOutput,
} from "../playing/pieces.ts";
import { playVideo } from "../playing/playback.ts";
import { playSound, silence } from "../playing/sound.ts";
import { aacArguments, x264Arguments } from "../programs/encodeArguments.ts";
import { FilterGraph, WorkFiles } from "../programs/filterGraph.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, type RenderRuntime } from "../programs/runtime.ts";
import { SOUND_BYTES } from "./exportSound.ts";
import { type ExportPicture, exportPipeline, writeVideo } from "./writeVideo.ts";

/** Encodes parts of several videos one behind the other. */

export interface SequencePart {
  seconds: number;
  /** Without one the part is black and silent, and without a picture in it black. */
  video?: Media;
  /** The video's second at which the part begins. */
  from?: number;
  region?: Rect;
}

export interface Sequence {
  parts: readonly SequencePart[];
  size: Size;
  frameRate: number;
  crf: number;
  /** Without one the sequence has no sound. */
  audioBitrate?: string;
  decodeOnVideoToolbox?: boolean;
}

/** As often as in a recording: a player that jumps to a moment decodes everything from the last key frame on. */
const KEY_FRAME_SECONDS = 2;

export const renderSequence = (
  runtime: RenderRuntime,
  sequence: Sequence,
  outputPath: string,
  onProgress?: ProgressListener,
): Promise<void> =>
  inWorkingFolder(runtime, "render", async (folder) => {
    const { parts, size, frameRate, crf, audioBitrate } = sequence;
    let seconds = 0;
    const ranges = parts.map((part) => {
      const start = seconds;
      seconds += part.seconds;
      return { start, end: seconds, speed: 1 };
    });
    const edit = placeOnOutput(ranges, frameRate);
    const files = new WorkFiles(folder);
    const joined = {
      picture: drawSequence(sequence, edit.stretches),
      sound: audioBitrate
        ? (tell?: ProgressListener) => renderSequenceSound(runtime, sequence, edit, files, audioBitrate, tell)
        : undefined,
      ...{
        edit,
        isSequence: true,
        canvas: size,
        quality: "balanced" as const,
        files,
        outputPath,
        onProgress,
      },
      colors: parts.find(({ video }) => video?.picture)?.video?.picture?.colors,
      encoder: [...x264Arguments("veryfast", crf), "-g", String(KEY_FRAME_SECONDS * frameRate)],
    };
    await writeVideo(runtime, joined, await exportPipeline(runtime));
  });

const drawSequence =
  ({ parts, size, decodeOnVideoToolbox }: Sequence, stretches: readonly PlayedStretch[]): ExportPicture =>
  (graph, piece) => {
    const inputOptions = decodeOnVideoToolbox ? ["-hwaccel", "videotoolbox"] : [];
    const pictures = parts.flatMap(({ video, from = 0, region }, index) => {
      const stretch = stretches[index]!;
      const shown = framesShowing(piece, stretch);
      if (!shown) return [];
      const startSeconds = stretch.start - from;
      const picture =
        video && hasPicture(video)
          ? playVideo(graph, video, shown, {
              startSeconds,
              region,
              shape: fitInside(framedPixels(video.picture, region), size),
              inputOptions,
            })
          : drawCanvas(graph, BLACK, size, shown);
      return graph.chain([picture], ["setpts=PTS-STARTPTS"]);
    });
    return graph.chain(pictures, [`concat=n=${pictures.length}`, `settb=1/${piece.frameRate}`, "setpts=N"]);
  };

async function renderSequenceSound(
  { tools }: RenderRuntime,
  { parts }: Sequence,
  edit: Piece,
  files: WorkFiles,
  bitrate: string,
  onProgress?: ProgressListener,
): Promise<string> {
  const graph = new FilterGraph(files);
  const sounds = parts.map(({ seconds, video, from = 0 }, index) => {
    const stretch = edit.stretches[index]!;
    return video?.hasAudio
      ? playSound(graph, video, stretch.start - from, [stretch])
      : silence(graph, seconds);
  });
  const joined = graph.chain(sounds, [`concat=n=${sounds.length}:v=0:a=1`]);
  const path = files.pathOf("sound.mp4");
  const args = [...(await graph.arguments()), ...aacArguments(joined, bitrate), path];
  await tools.encode(SOUND_BYTES, args, "chunk", pieceSeconds(edit), onProgress);
  return path;
}
