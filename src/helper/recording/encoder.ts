import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { type CaptureRegion, regionIn } from "#model/captureRegion.ts";
import { framedBox } from "#model/exporting/exportCanvas.ts";
import type { Picture, Size } from "../picture.ts";

export const CODEC = "libx264";
/** By itself ffmpeg would convert to BT.601 without saying so, while players take a large picture for BT.709. */
const TO_BT709 = "scale=out_color_matrix=bt709,format=yuv420p";
const TIMESCALE = 90_000;
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
/** An ending encoder is killed after this long without output. On a busy computer it may still have much to encode. */
const END_PATIENCE_MS = 60_000;

/** One independently playable second of video. */
export interface Fragment {
  data: Buffer;
  /** Seconds since the encoder's first frame. */
  start: number;
  duration: number;
}

interface TimedPicture {
  picture: Picture;
  /** Since the first one. */
  milliseconds: number;
}

export interface EncoderOptions {
  ffmpegPath: string;
  input: Size;
  output: Size;
  region: CaptureRegion;
  fps: number;
  onInitialization(data: Buffer): void;
  onFragment(fragment: Fragment): void;
  /** The encoder has ended without being asked to. */
  onFailure(reason: string): void;
}

/**
 * Turns pictures into fragmented MP4, one fragment each second. Each picture travels with its time, in an IVF
 * stream, and stays until the next one's: the video keeps the clock's pace however the pictures come.
 */
export class Encoder {
  private readonly ffmpeg: ChildProcessWithoutNullStreams;
  private readonly ended: Promise<void>;
  private received = Buffer.alloc(0);
  private boxes: Buffer[] = [];
  /** The newest picture, when the encoder was too far behind to take it. */
  private missed: TimedPicture | undefined;
  private readonly waiting: TimedPicture[] = [];
  private isSending = false;
  private isEnding = false;

  constructor(private readonly options: EncoderOptions) {
    const { input, fps } = options;
    this.ffmpeg = spawn(
      options.ffmpegPath,
      [
        ...["-hide_banner", "-loglevel", "error", "-probesize", "32", "-analyzeduration", "0"],
        ...["-f", "ivf", "-c:v", "rawvideo", "-i", "pipe:0"],
        ...["-vf", `${fitInto(options)},${TO_BT709},fps=${fps}`, "-filter_threads", "1", "-threads", "2"],
        ...["-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709", "-color_range", "tv"],
        ...["-c:v", CODEC, "-preset", "ultrafast", "-tune", "zerolatency", "-crf", "21"],
        ...["-g", String(fps), "-keyint_min", String(fps), "-sc_threshold", "0"],
        ...["-video_track_timescale", String(TIMESCALE)],
        ...["-movflags", "frag_keyframe+empty_moov+default_base_moof+skip_trailer"],
        ...["-flush_packets", "1", "-f", "mp4", "pipe:1"],
      ],
      { windowsHide: true },
    );
    let complaint = "";
    this.ffmpeg.on("error", (error) => {
      complaint = error.message;
    });
    this.ffmpeg.stderr.on("data", (text) => {
      complaint ||= String(text).split("\n")[0]!;
    });
    this.ffmpeg.stdin.on("error", () => {});
    this.ffmpeg.stdout.on("data", (chunk: Buffer) => this.receive(chunk));
    this.ended = new Promise((resolve) =>
      this.ffmpeg.on("close", (code, signal) => {
        if (code !== 0) options.onFailure(complaint || `ffmpeg ended with ${signal ?? code}`);
        resolve();
      }),
    );
    this.ffmpeg.stdin.write(streamHeader(input));
  }

  /** False when the encoder is so far behind that the picture was dropped, unless it `isKept`. */
  write(picture: Picture, milliseconds: number, isKept = false): boolean {
    const hasRoom = isKept || this.waiting.length * picture.pixels.length <= MAX_WAITING_BYTES;
    this.missed = hasRoom ? undefined : { picture, milliseconds };
    if (hasRoom) this.send({ picture, milliseconds });
    return hasRoom;
  }

  /** Resolves when the last fragment has been handed over. */
  async end(): Promise<void> {
    // Otherwise the video would end at the last picture for which there was room.
    if (this.missed) this.send(this.missed);
    this.isEnding = true;
    if (!this.isSending) this.sendNext();
    const limit = setTimeout(() => this.ffmpeg.kill("SIGKILL"), END_PATIENCE_MS);
    this.ffmpeg.stdout.on("data", () => limit.refresh());
    await this.ended;
    clearTimeout(limit);
  }

  private send(picture: TimedPicture): void {
    this.waiting.push(picture);
    if (!this.isSending) this.sendNext();
  }

  /**
   * Sends one picture at a time. The stream would write all waiting ones together and free their room only at the end,
   * so that a slow encoder's video would stand still for seconds in place of skipping some pictures.
   */
  private sendNext(): void {
    const { stdin } = this.ffmpeg;
    const next = this.waiting.shift();
    this.isSending = next !== undefined;
    if (!next) {
      if (this.isEnding) stdin.end();
      return;
    }
    const { pixels } = next.picture;
    const header = Buffer.alloc(12);
    header.writeUInt32LE(pixels.length, 0);
    header.writeBigUInt64LE(BigInt(Math.round(next.milliseconds)), 4);
    stdin.write(header);
    stdin.write(pixels, () => this.sendNext());
  }

  private receive(chunk: Buffer): void {
    this.received = Buffer.concat([this.received, chunk]);
    while (this.received.length >= 8) {
      const size = this.received.readUInt32BE(0);
      if (this.received.length < size) return;
      const type = this.received.toString("latin1", 4, 8);
      this.boxes.push(this.received.subarray(0, size));
      this.received = this.received.subarray(size);
      if (type === "moov") this.options.onInitialization(this.takeBoxes());
      if (type === "mdat") this.options.onFragment(this.readFragment(this.takeBoxes()));
    }
  }

  private takeBoxes(): Buffer {
    const data = Buffer.concat(this.boxes);
    this.boxes = [];
    return data;
  }

  private readFragment(data: Buffer): Fragment {
    const decodeTime = data.indexOf("tfdt") + 4;
    const wide = data.readUInt8(decodeTime) === 1;
    const start = wide ? Number(data.readBigUInt64BE(decodeTime + 4)) : data.readUInt32BE(decodeTime + 4);
    const samples = data.readUInt32BE(data.indexOf("trun") + 8);
    return { data, start: start / TIMESCALE, duration: samples / this.options.fps };
  }
}

/**
 * A window of another size than the video's is seen through the region alone, and that lies where clips look for it. Of
 * the whole window, the region would show what lies beside it.
 */
function fitInto({ input, output, region }: EncoderOptions): string {
  const { width, height, scale } = output;
  if (input.width >> 1 === width >> 1 && input.height >> 1 === height >> 1 && input.scale === scale)
    return `crop=${width}:${height}:0:0`;
  const framed = framedBox(input, regionIn(region, input));
  const box = framedBox(output, regionIn(region, output));
  return [
    `crop=${framed.width}:${framed.height}:${framed.x}:${framed.y}`,
    `scale=${box.width}:${box.height}:force_original_aspect_ratio=decrease`,
    `pad=${box.width}:${box.height}:-1:-1`,
    `pad=${width}:${height}:${box.x}:${box.y}`,
    "setsar=1",
  ].join();
}

/** Raw pixels, timed in thousandths of a second. */
function streamHeader({ width, height }: Size): Buffer {
  const header = Buffer.alloc(32);
  header.write("DKIF", 0);
  header.writeUInt16LE(header.length, 6);
  header.write("RGBA", 8);
  header.writeUInt16LE(width, 12);
  header.writeUInt16LE(height, 14);
  header.writeUInt32LE(1000, 16);
  header.writeUInt32LE(1, 20);
  return header;
}
