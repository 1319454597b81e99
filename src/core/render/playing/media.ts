import type { Size } from "#model/geometry.ts";
import { BYTE_LIST_EXTENSION } from "../programs/concatList.ts";
import { assertSafeAbsoluteMediaPath, MEDIA_EXTENSIONS } from "../programs/mediaPaths.ts";
import { measuredNumber, type ProbeStream } from "../programs/mediaProbe.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import { RenderFailure } from "../renderFailure.ts";

/** What has to be known of a file to play any moment of it, measured once. */

export interface Media {
  path: string;
  /** The files that hold it one behind the other, where it is not one. */
  files?: readonly MediaFile[];
  /** The time stamp of its second 0, which is its first frame. */
  origin: number;
  /** 0 when it cannot be told. */
  durationSeconds: number;
  /** Written as it was recorded, without an index by which a moment is found. */
  isLive: boolean;
  hasAudio: boolean;
  picture?: Picture;
}

export type Video = Media & Required<Omit<Media, "files">>;

export interface MediaFile {
  path: string;
  /** The media's time stamp at which the file begins. */
  from: number;
  /** What the file's own time stamps lack to the media's. */
  shift: number;
}

/** The size is that of the first frames; a recorded window may be resized later. */
export interface Picture extends Size {
  frameRate: number;
  /** Equal for pictures that are encoded alike. */
  encoding: string;
  colors: PictureColors;
  /** In the order of time. */
  keyFrames: KeyFrame[];
  /** Some frames depend on others beyond a key frame, so that a running decoder cannot skip to one. */
  openGroups: boolean;
  /** Known never to change its size. */
  oneSize?: boolean;
}

export interface PictureColors {
  matrix: "bt709" | "bt601" | "bt2020";
  range: "tv" | "pc";
  primaries: "bt709" | "smpte432";
  transfer: "bt709" | "iec61966-2-1";
}

/** The time stamps at which a key frame is shown, and decoded before. After a still picture that may be long before. */
interface KeyFrame {
  shown: number;
  decoded: number;
}

export const hasPicture = (media: Media): media is Video => media.picture !== undefined;

const ENTRIES = [
  "format=duration,start_time",
  "stream=index,start_time,codec_type,codec_name,profile,level,width,height,pix_fmt,color_space,color_range,color_primaries,color_transfer",
  "packet=stream_index,pts_time,dts_time,duration_time,flags",
].join(":");

/** A file that ends this much before its declared length is an unfinished copy. */
const CUT_OFF_SECONDS = 1;

export async function measureMedia(tools: MediaTools, path: string): Promise<Media> {
  const question = ["-show_entries", ENTRIES, "-of", "compact"];
  const tracks = new Map<number, PacketReader>();
  // One line for each frame of a recording that may last for days.
  const answer = await tools.ffprobe(path, question, undefined, (line) => {
    const packet = PACKET.exec(line);
    if (!packet) return false;
    const index = Number(packet[1]);
    const track = tracks.get(index) ?? new PacketReader();
    tracks.set(index, track);
    track.read(packet);
    return true;
  });
  const [format] = sectionsOf(answer, "format");
  const streams = sectionsOf(answer, "stream");
  const stream = streams.find(({ codec_type }) => codec_type === "video");
  const packets = (tracks.get(Number(stream?.index)) ?? new PacketReader()).packets;
  // A recording that was written live declares no length, and fragments count theirs from the recorder's start.
  const declared = (!path.endsWith(BYTE_LIST_EXTENSION) && measuredNumber(format?.duration)) || 0;
  const isCutOff = packets.seconds > 0 && declared - packets.seconds > CUT_OFF_SECONDS;
  return {
    path,
    origin: measuredNumber(stream?.start_time) ?? measuredNumber(format?.start_time) ?? 0,
    durationSeconds: isCutOff ? packets.seconds : declared || packets.seconds,
    isLive: !declared,
    hasAudio: streams.some(({ codec_type }) => codec_type === "audio"),
    picture: stream && pictureOf(stream, packets),
  };
}

export async function measureVideo(tools: MediaTools, path: string, label: string): Promise<Video> {
  assertSafeAbsoluteMediaPath(path, "Probe path", [...MEDIA_EXTENSIONS, BYTE_LIST_EXTENSION]);
  const media = await measureMedia(tools, path).catch(() => undefined);
  if (media && hasPicture(media)) return media;
  // The probe has the better words for a file that cannot be read.
  await tools.probe(path, label);
  throw new RenderFailure("verify", `${label} contains no video stream`);
}

/** ffprobe writes a line for each: its kind, then "|name=value" for every entry. */
const sectionsOf = (answer: string, kind: "format" | "stream"): ProbeStream[] =>
  Array.from(answer.matchAll(new RegExp(`^${kind}\\|(.*)`, "gm")), ([, entries]) =>
    Object.fromEntries(entries!.split("|").map((entry) => entry.split("="))),
  );

interface Packets extends Pick<Picture, "frameRate" | "keyFrames" | "openGroups"> {
  seconds: number;
}

const PACKET =
  /^packet\|stream_index=(\d+)\|pts_time=(-?[\d.]+)\|dts_time=([^|]*)\|duration_time=([^|]*)\|flags=(K?)/;

/** The packets of one stream, as they come. */
class PacketReader {
  private readonly found: number[] = [];
  private readonly keyFrames: KeyFrame[] = [];
  private openGroups = false;
  private lastSeconds: number | undefined;

  read([, , pts, dts, duration, key]: RegExpExecArray): void {
    const { found, keyFrames } = this;
    const shown = Number(pts);
    found.push(shown);
    this.lastSeconds = measuredNumber(duration);
    if (key || keyFrames.length === 0) keyFrames.push({ shown, decoded: measuredNumber(dts) ?? shown });
    else this.openGroups ||= shown < keyFrames.at(-1)!.shown;
  }

  get packets(): Packets {
    const { found, keyFrames, openGroups, lastSeconds } = this;
    const times = Float64Array.from(found).sort();
    const frameRate = recordedFrameRate(times);
    const seconds = found.length > 0 ? times.at(-1)! - times[0]! + (lastSeconds || 1 / frameRate) : 0;
    return { frameRate, keyFrames, openGroups, seconds };
  }
}

function pictureOf(stream: ProbeStream, { frameRate, keyFrames, openGroups }: Packets): Picture | undefined {
  const [width, height] = [measuredNumber(stream.width), measuredNumber(stream.height)];
  if (!width || !height || keyFrames.length === 0) return undefined;
  const colors = colorsOf(stream, height);
  const { codec_name, profile, level, pix_fmt } = stream;
  const encoding = [codec_name, profile, level, width, height, pix_fmt, colors.matrix, colors.range].join();
  return { width, height, frameRate, encoding, colors, keyFrames, openGroups };
}

/** Players take an untagged picture of this height for BT.709 and a smaller one for BT.601. */
const HIGH_DEFINITION_ROWS = 720;

function colorsOf(stream: ProbeStream, height: number): PictureColors {
  const untagged = height >= HIGH_DEFINITION_ROWS ? "bt709" : "bt601";
  const matrices = { bt709: "bt709", bt470bg: "bt601", smpte170m: "bt601", bt2020nc: "bt2020" } as const;
  return {
    matrix: matrices[stream.color_space as keyof typeof matrices] ?? untagged,
    range: stream.color_range === "pc" ? "pc" : "tv",
    primaries: stream.color_primaries === "smpte432" ? "smpte432" : "bt709",
    transfer: stream.color_transfer === "iec61966-2-1" ? "iec61966-2-1" : "bt709",
  };
}

const DEFAULT_FRAME_RATE = 60;
const MAX_FRAME_RATE = 240;
/** When late frames make up more of its time than this, a recording has no constant rate. */
const STILL_SHARE = 0.02;

/**
 * Whole frames per second, from the frames' times in their order. A recorder writes nothing while the screen stands
 * still, so the average says little then: its quickest frames tell whether it ran at 30 or at 60.
 */
export function recordedFrameRate(times: Float64Array): number {
  const gaps = times
    .subarray(1)
    .map((time, index) => time - times[index]!)
    .sort();
  if (gaps.length === 0) return DEFAULT_FRAME_RATE;
  const seconds = times.at(-1)! - times[0]!;
  const usual = gaps[Math.floor((gaps.length - 1) / 2)]!;
  const stillSeconds = gaps.reduce((sum, gap) => (gap > 1.5 * usual ? sum + gap : sum), 0);
  if (stillSeconds > STILL_SHARE * seconds) return gaps[Math.floor(gaps.length / 10)]! < 1 / 45 ? 60 : 30;
  const rate = Math.round(gaps.length / seconds);
  return rate >= 1 && rate <= MAX_FRAME_RATE ? rate : DEFAULT_FRAME_RATE;
}
