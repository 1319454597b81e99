import { BLACK } from "#model/colors.ts";
import { framedPixels } from "#model/exporting/exportCanvas.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { fitInside } from "../drawing/chartShape.ts";
import { drawCanvas } from "../drawing/paint.ts";
import { aacArguments, pictureArguments, x264Arguments } from "../programs/encodeArguments.ts";
import { FilterGraph, WorkFiles } from "../programs/filterGraph.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, type RenderRuntime } from "../programs/runtime.ts";
import type { Video } from "./media.ts";
import { framesShowing, placeOnOutput } from "./pieces.ts";
import { playVideo } from "./playback.ts";
import { playSound, silence } from "./sound.ts";

/** Encodes parts of several videos one behind the other. */

export interface SequencePart {
  seconds: number;
  /** Without one the part is black and silent. */
  video?: Video;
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

/** As in a recording. A player decodes everything from the last key frame to the moment it is sent to. */
const KEY_FRAME_SECONDS = 2;

export const renderSequence = (
  runtime: RenderRuntime,
  { parts, size, frameRate, crf, audioBitrate, decodeOnVideoToolbox }: Sequence,
  outputPath: string,
  onProgress?: ProgressListener,
): Promise<void> =>
  inWorkingFolder(runtime, "render", async (folder) => {
    let seconds = 0;
    const ranges = parts.map((part) => {
      const start = seconds;
      seconds += part.seconds;
      return { start, end: seconds, speed: 1 };
    });
    const whole = placeOnOutput(ranges, frameRate);
    const graph = new FilterGraph(new WorkFiles(folder));
    const inputOptions = decodeOnVideoToolbox ? ["-hwaccel", "videotoolbox"] : [];
    const pictures: string[] = [];
    const sounds: string[] = [];
    for (const [index, { video, from = 0, region }] of parts.entries()) {
      const stretch = whole.stretches[index]!;
      const piece = framesShowing(whole, stretch);
      const startSeconds = stretch.start - from;
      if (piece) {
        const shape = video && fitInside(framedPixels(video.picture, region), size);
        const picture = video
          ? playVideo(graph, video, piece, { startSeconds, region, shape, inputOptions })
          : drawCanvas(graph, BLACK, size, piece);
        pictures.push(graph.chain([picture], ["setpts=PTS-STARTPTS"]));
      }
      if (!audioBitrate) continue;
      const length = stretch.end - stretch.start;
      sounds.push(
        video?.hasAudio ? playSound(graph, video, startSeconds, [stretch]) : silence(graph, length),
      );
    }
    const joined = [`concat=n=${pictures.length}`, `settb=1/${frameRate}`, "setpts=N"];
    const picture = graph.chain(pictures, joined);
    const sound = audioBitrate
      ? aacArguments(graph.chain(sounds, [`concat=n=${sounds.length}:v=0:a=1`]), audioBitrate)
      : [];
    const colors = parts.find(({ video }) => video)?.video?.picture.colors;
    const args = [
      ...(await graph.arguments()),
      ...pictureArguments(picture, x264Arguments("veryfast", crf), frameRate, colors),
      ...["-g", String(KEY_FRAME_SECONDS * frameRate)],
      ...sound,
      ...["-movflags", "+faststart", outputPath],
    ];
    await runtime.tools.runFfmpeg(args, "render", seconds, onProgress);
  });
