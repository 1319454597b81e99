import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { SegmentRef } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { segmentOutputSeconds } from "#model/editing/outputTime.ts";
import { ffmpeg, ffmpegOutput, LIVE_VP8, recordFragments } from "./testFootage.ts";

/** Footage whose every frame carries its number and whose sound tells its second, and the means to read both back. */

export const TIMED = { width: 192, height: 96, rate: 30 };
const BITS = 12;
const KEY_FRAME_SECONDS = 2;
export type Rgb = readonly [number, number, number];
export const CHART_GREEN: Rgb = [37, 166, 154];

const BT709 = [
  "-colorspace",
  "bt709",
  "-color_primaries",
  "bt709",
  "-color_trc",
  "bt709",
  "-color_range",
  "tv",
];

/** The upper quarter holds the frame's number as black and white cells; the rest is green. */
function numberedFrames(seconds: number, matrix: string): string {
  const [r, g, b] = CHART_GREEN.map((part) => `'if(Y,${part},255*mod(floor(N/pow(2,X)),2))'`);
  const cells = `nullsrc=s=${BITS}x4:r=${TIMED.rate}:d=${seconds},format=gbrp,geq=r=${r}:g=${g}:b=${b}`;
  const toVideo = `scale=flags=accurate_rnd:out_color_matrix=${matrix},format=yuv444p`;
  return `${cells},${toVideo},scale=${TIMED.width}:${TIMED.height}:flags=neighbor,format=yuv420p`;
}

/** Seconds between which a recorder wrote no frame. */
export type Stills = readonly (readonly [number, number])[];

const without = (stills: Stills) =>
  `select='not(${["0", ...stills.map(([from, to]) => `gt(n,${from * TIMED.rate})*lt(n,${to * TIMED.rate})`)].join("+")})'`;

/** The number of the last frame recorded at or before a second. */
export function frameInForce(second: number, stills: Stills): number {
  const frame = Math.floor((second + 0.001) * TIMED.rate);
  const still = stills.find(([from, to]) => frame > from * TIMED.rate && frame < to * TIMED.rate);
  return still ? still[0] * TIMED.rate : frame;
}

/** ffmpeg's arguments for a screen recording with reordered frames and, while anything moves, a key frame every 2 s. */
export const timedScreen = (seconds: number, stills: Stills): string[] => [
  ...["-f", "lavfi", "-i", `${numberedFrames(seconds, "bt709")},${without(stills)}`, "-vsync", "vfr"],
  ...["-c:v", "libx264", "-preset", "veryfast", "-crf", "10", "-threads", "1", ...BT709],
  ...["-force_key_frames", `expr:gte(t,prev_forced_t+${KEY_FRAME_SECONDS})+eq(n,0)`, "-sc_threshold", "0"],
];

/** Records a single fragment: ffmpeg would move the first frame of a further one to the end of the frame before it. */
export const recordTimedScreen = (folder: string, seconds: number, stills: Stills): Promise<SegmentRef[]> =>
  recordFragments(folder, timedScreen(seconds, stills), seconds);

export interface LiveSegment extends SegmentRef {
  /** How many of its bytes hold its first two seconds, its first four and so on. */
  fragmentEnds: number[];
}

/** The same screen in files of several fragments each, which is how the capture helper records. */
export async function recordLiveScreen(
  folder: string,
  seconds: number,
  perFile: number,
): Promise<LiveSegment[]> {
  await mkdir(folder, { recursive: true });
  const stream = join(folder, "stream.mp4");
  const fragmented = ["-movflags", "frag_keyframe+empty_moov+default_base_moof+skip_trailer"];
  await ffmpeg(...timedScreen(seconds, []), "-tune", "zerolatency", ...fragmented, stream);
  const recorded = await readFile(stream);
  const ends: number[] = [];
  for (let at = 0; at < recorded.length; at += recorded.readUInt32BE(at))
    if (recorded.toString("latin1", at + 4, at + 8) !== "moof") ends.push(at + recorded.readUInt32BE(at));
  const [, initializationEnd, ...fragmentEnds] = ends as [number, number, ...number[]];
  const initializationPath = join(folder, "init.mp4");
  await writeFile(initializationPath, recorded.subarray(0, initializationEnd));
  const segments: LiveSegment[] = [];
  let from = initializationEnd;
  for (let first = 0; first < fragmentEnds.length; first += perFile) {
    const own = fragmentEnds.slice(first, first + perFile);
    const [path, began] = [join(folder, `part-${first}.m4s`), from];
    from = own.at(-1)!;
    await writeFile(path, recorded.subarray(began, from));
    const startedAt = 1_000 + first * KEY_FRAME_SECONDS;
    const durationSeconds = own.length * KEY_FRAME_SECONDS;
    segments.push({
      ...{ path, initializationPath, startedAt, endedAt: startedAt + durationSeconds, durationSeconds },
      fragmentEnds: own.map((end) => end - began),
    });
  }
  return segments;
}

export function sourceSecondOf(plan: readonly EditSegment[], outputSecond: number): number {
  let left = outputSecond;
  for (const segment of plan) {
    if (left < segmentOutputSeconds(segment) - 1e-9) return segment.start + left * segment.speed;
    left -= segmentOutputSeconds(segment);
  }
  throw new Error(`The edit is over at ${outputSecond}s`);
}

/** The tone rises steadily and begins again after each period. A change of tempo keeps its pitch. */
export const TONE = { lowest: 1000, risePerSecond: 1000, period: 4 };

/** A camera as a browser records it: BT.601, and without a length or an index. */
export async function recordTimedCamera(path: string, seconds: number, stills: Stills): Promise<void> {
  const t = `mod(t,${TONE.period})`;
  const tone = `aevalsrc='0.5*sin(2*PI*(${TONE.lowest}+${TONE.risePerSecond / 2}*${t})*${t})':s=48000:d=${seconds}`;
  await ffmpeg(
    ...["-f", "lavfi", "-i", `${numberedFrames(seconds, "bt601")},${without(stills)}`],
    ...["-f", "lavfi", "-i", tone],
    ...["-vsync", "vfr", ...LIVE_VP8, "-qmax", "4", "-b:v", "1M", "-g", "100"],
    ...["-c:a", "libopus", "-compression_level", "0", "-f", "webm", "-live", "1", path],
  );
}

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const fractionsOf = ({ x, y, width, height }: Box) => ({
  x: x / TIMED.width,
  y: y / TIMED.height,
  width: width / TIMED.width,
  height: height / TIMED.height,
});

export interface Frame {
  colorAt(x: number, y: number): Rgb;
  /** The number of the timed frame that is drawn into the box. */
  numberIn(box?: Box): number;
}

const TO_RGB = `scale=${TIMED.width}:${TIMED.height}:flags=area+accurate_rnd+full_chroma_int,format=rgb24`;

/**
 * Every frame of a video as a player shows it, at the size of the timed footage. With a rate, a frame that stands still
 * is there as often as it is shown.
 */
export async function framesOf(path: string, rate?: number): Promise<Frame[]> {
  const { width, height } = TIMED;
  const timing = rate ? `fps=${rate},` : "";
  const toRgb = `${timing}${TO_RGB}`;
  const pixels = await ffmpegOutput("-i", path, "-vsync", "passthrough", "-vf", toRgb, "-f", "rawvideo");
  return Array.from({ length: pixels.length / (3 * width * height) }, (_, frame) => {
    const colorAt = (x: number, y: number): Rgb => {
      const at = 3 * ((frame * height + Math.floor(y)) * width + Math.floor(x));
      return [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!];
    };
    const numberIn = (box: Box = { x: 0, y: 0, width, height }) =>
      numberFrom((across) => colorAt(box.x + across * box.width, box.y + box.height / 8)[0]);
    return { colorAt, numberIn };
  });
}

/** The numbers of all frames, also of a video whose pictures would fill the memory. */
export async function numbersOf(path: string): Promise<number[]> {
  const { width, height } = TIMED;
  const line = `${TO_RGB},crop=${width}:1:0:${height / 8}`;
  const pixels = await ffmpegOutput("-i", path, "-vsync", "passthrough", "-vf", line, "-f", "rawvideo");
  return Array.from({ length: pixels.length / (3 * width) }, (_, frame) =>
    numberFrom((across) => pixels[3 * (frame * width + Math.floor(across * width))]!),
  );
}

function numberFrom(redAt: (across: number) => number): number {
  let number = 0;
  for (let bit = 0; bit < BITS; bit++) if (redAt((bit + 0.5) / BITS) > 128) number += 2 ** bit;
  return number;
}

export const colorDistance = (seen: Rgb, wanted: Rgb): number =>
  Math.max(...seen.map((part, index) => Math.abs(part - wanted[index]!)));

const SAMPLE_RATE = 48_000;
const LISTEN_SECONDS = 0.03;

/** Tells for a second of a file at which second of the tone's period its sound was recorded; nothing in silence. */
export async function toneOf(path: string): Promise<(second: number) => number | undefined> {
  const sound = await ffmpegOutput(
    "-i",
    path,
    "-af",
    "aresample=async=1:first_pts=0",
    "-ac",
    "1",
    "-f",
    "s16le",
  );
  return (second) => {
    const first = Math.round((second - LISTEN_SECONDS / 2) * SAMPLE_RATE);
    const samples = Array.from({ length: LISTEN_SECONDS * SAMPLE_RATE }, (_, n) =>
      sound.readInt16LE(2 * (first + n)),
    );
    if (Math.max(...samples) < 500) return undefined;
    const rises = samples.flatMap((sample, n) => {
      const next = samples[n + 1] ?? 0;
      return sample <= 0 && next > 0 ? [n + sample / (sample - next)] : [];
    });
    const waves = rises
      .slice(4)
      .map((rise, index) => (rise - rises[index]!) / 4)
      .sort((a, b) => a - b);
    return (SAMPLE_RATE / waves[waves.length >> 1]! - TONE.lowest) / TONE.risePerSecond;
  };
}
