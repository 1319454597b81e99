import { framedBox } from "#model/exporting/exportCanvas.ts";
import type { Rect } from "#model/geometry.ts";
import { CONCAT_INPUT_ARGUMENTS, concatFileLine, concatList } from "../programs/concatList.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { filterNumber } from "../programs/filterText.ts";
import type { Picture, Video } from "./media.ts";
import { type Piece, type Shot, shotsOf } from "./pieces.ts";

/**
 * Plays a video on the output's clock. Whatever was recorded, what comes out has exactly the piece's frames, each the
 * last one recorded at or before its moment, of one size and in BT.709. However many cuts there are, one decoder reads.
 */

export interface Playback {
  /** The source second at which the video began. */
  startSeconds?: number;
  /** The part of the picture to show. */
  region?: Rect;
  /** A window that was resized keeps its right edge in place instead of its middle. */
  keepRight?: boolean;
  inputOptions?: readonly string[];
}

/** Containers round time stamps, some to milliseconds. */
export const STAMP_SLACK = 0.001;

export const playVideo = (
  graph: FilterGraph,
  video: Video,
  piece: Piece,
  { shape = [], ...playback }: Playback & { shape?: readonly string[] | undefined } = {},
): string =>
  // The colours are converted last, as a small picture takes less time. By then its width and height must be even
  // numbers, or ffmpeg writes beyond the picture.
  graph.chain([playFrames(graph, video, piece, playback)], [...shape, ...settleColors(video.picture)]);

/** The video's framed part as it was recorded. */
function playFrames(graph: FilterGraph, video: Video, piece: Piece, playback: Playback): string {
  const { startSeconds = 0, inputOptions = [] } = playback;
  const shots = shotsOf(piece);
  const toStamp = video.origin - startSeconds + STAMP_SLACK;
  const reads = planReads(video, shots, toStamp);
  const list = graph.files.addNumbered("reads", ".ffconcat", readList(video, reads));
  // When the frame size changes, ffmpeg would build the graph anew and begin the piece again.
  const input = graph.input(list, [...inputOptions, "-reinit_filter", "0", ...CONCAT_INPUT_ARGUMENTS]);
  const frame = frameExpression(shots, toStamp - reads[0]!.from);
  return graph.chain(
    [`${input}:v:0`],
    [
      "settb=AVTB",
      // Between two frames "fps" repeats the earlier one as it is needed. At the end of a file it would make all
      // repetitions at once, and a still minute would fill the memory. So one more frame is put there.
      "tpad=stop_mode=clone:stop=1",
      // A quarter of a frame late, so that the end of the file rounds up and lets the last frame out.
      `setpts='(${frame}+0.25)/${piece.frameRate}/TB'`,
      `fps=${piece.frameRate}:start_time=${filterNumber(piece.firstFrame / piece.frameRate)}:eof_action=pass`,
      `tpad=stop_mode=clone:stop=${piece.frames}`,
      `trim=end_frame=${piece.frames}`,
      ...settleSize(video.picture, playback),
    ],
  );
}

/** Time stamps of the file between which it is read. */
interface Read {
  from: number;
  to: number;
}

/** Reading on through a shorter cut costs less than opening the file again behind it. */
const LONGEST_CUT_READ_THROUGH_SECONDS = 0.5;
/** ffmpeg stops at the first packet after a read's end, and sound may be stored this far ahead of its picture. */
const SOUND_LEAD_SECONDS = 1;

/** Each read begins at the key frame before its shot, which may be long before when the picture stood still. */
function planReads({ picture, hasAudio }: Video, shots: readonly Shot[], toStamp: number): Read[] {
  const { keyFrames, openGroups } = picture;
  const reads: Read[] = [];
  let key = 0;
  for (const { first, last } of shots) {
    while (key + 1 < keyFrames.length && keyFrames[key + 1]!.shown <= first + toStamp) key++;
    const { shown, decoded } = keyFrames[key]!;
    // ffmpeg seeks by the time of decoding, and must not be sent to that of the next key frame.
    const from = Math.min(shown + STAMP_SLACK, (keyFrames[key + 1]?.decoded ?? Infinity) - STAMP_SLACK);
    const to = Math.max(shown, last + toStamp) + STAMP_SLACK + (hasAudio ? SOUND_LEAD_SECONDS : 0);
    const previous = reads.at(-1);
    // The key frame after a still picture is decoded when the stillness begins, and must not be read a second time.
    const isNear = previous && decoded - previous.to <= LONGEST_CUT_READ_THROUGH_SECONDS;
    if (previous && (isNear || openGroups || from < shown)) previous.to = to;
    else reads.push({ from, to });
  }
  return reads;
}

/** Each entry lasts until the next begins, so the frames keep their distances in the recording. */
function readList({ path, files = [{ path, from: -Infinity, shift: 0 }] }: Video, reads: readonly Read[]) {
  const entries = reads.flatMap((read) =>
    files.flatMap((file, index) => {
      const from = Math.max(read.from, file.from + STAMP_SLACK);
      const to = Math.min(read.to, files[index + 1]?.from ?? Infinity);
      return from < to ? [{ ...file, from, to }] : [];
    }),
  );
  return concatList(
    entries.flatMap(({ path, shift, from, to }, index) => [
      concatFileLine(path),
      `inpoint ${filterNumber(from - shift)}`,
      `outpoint ${filterNumber(to - shift)}`,
      `duration ${filterNumber((entries[index + 1]?.from ?? to) - from)}`,
    ]),
  );
}

/**
 * The output frame on which a frame read at T falls: the first that is due then or later. Where several fall on one, the
 * last is shown. ffmpeg refuses an expression a hundred levels deep, so the shots are halved rather than listed.
 */
function frameExpression(shots: readonly Shot[], toT: number): string {
  if (shots.length === 1) {
    const { firstFrame, frames, first, step } = shots[0]!;
    return `${firstFrame}+clip(ceil((T-(${filterNumber(first + toT)}))/${step.toFixed(12)}),0,${frames})`;
  }
  const [earlier, later] = [shots.slice(0, shots.length >> 1), shots.slice(shots.length >> 1)];
  const last = filterNumber(earlier.at(-1)!.last + toT);
  return `if(lte(T,${last}),${frameExpression(earlier, toT)},${frameExpression(later, toT)})`;
}

/**
 * Cuts the region out of every frame. Where the window was resized, its region is another, and is then fitted into the
 * size of the first one.
 */
function settleSize(picture: Picture, { region, keepRight }: Playback): string[] {
  const { x, y, width, height } = framedBox(picture, region);
  const cut = [`scale=${picture.width}:${picture.height}:eval=frame`, `crop=${width}:${height}:${x}:${y}`];
  if (picture.oneSize) return cut;
  return [
    "setsar=1",
    ...cut,
    // The first "scale" has distorted such a frame, and "sar" tells how much.
    `scale='${width}*min(1,sar)':'${height}/max(1,sar)':eval=frame`,
    `pad=${width}:${height}:(ow-iw)*${keepRight ? 1 : 0.5}:(oh-ih)/2:eval=frame`,
  ];
}

function settleColors({ colors: { matrix, range } }: Picture): string[] {
  return [
    ...(range === "tv" ? [] : ["scale=out_range=tv"]),
    "format=yuv420p",
    ...(matrix === "bt709" ? [] : [`colormatrix=${matrix}:bt709`]),
    "setparams=colorspace=bt709:range=tv",
    "setsar=1",
  ];
}
