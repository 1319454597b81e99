import { type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";

const TIMESCALE = 90_000;
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

/** One independently playable second of video. */
export interface Fragment {
  data: Buffer;
  /** Seconds since the encoder's first frame. */
  start: number;
  duration: number;
}

export interface EncoderOptions {
  ffmpegPath: string;
  width: number;
  height: number;
  /** Frames per second as they are written, and as they stand in the recording. */
  inputRate: number;
  outputRate: number;
  onInitialization(data: Buffer): void;
  onFragment(fragment: Fragment): void;
}

/** Turns raw frames into fragmented MP4, one fragment each second. */
export class Encoder {
  private readonly ffmpeg: ChildProcessByStdio<Writable, Readable, null>;
  private readonly ended: Promise<void>;
  private received = Buffer.alloc(0);
  private header: Buffer[] = [];

  constructor(private readonly options: EncoderOptions) {
    const { width, height, inputRate, outputRate } = options;
    this.ffmpeg = spawn(
      options.ffmpegPath,
      [
        ...["-hide_banner", "-loglevel", "error", "-f", "rawvideo", "-pix_fmt", "rgba"],
        ...["-video_size", `${width}x${height}`, "-framerate", String(inputRate), "-i", "pipe:0"],
        ...["-vf", `format=yuv420p,fps=${outputRate}`, "-threads", "2"],
        ...["-c:v", "libx264", "-preset", "ultrafast", "-tune", "zerolatency", "-crf", "23"],
        ...["-g", String(outputRate), "-keyint_min", String(outputRate), "-sc_threshold", "0"],
        ...["-video_track_timescale", String(TIMESCALE)],
        ...["-movflags", "frag_keyframe+empty_moov+default_base_moof+skip_trailer"],
        ...["-flush_packets", "1", "-f", "mp4", "pipe:1"],
      ],
      { stdio: ["pipe", "pipe", "inherit"] },
    );
    this.ffmpeg.stdin.on("error", () => {});
    this.ffmpeg.stdout.on("data", (chunk: Buffer) => this.receive(chunk));
    this.ended = new Promise((resolve) => {
      this.ffmpeg.on("close", () => resolve());
      this.ffmpeg.on("error", () => resolve());
    });
  }

  /** False when the encoder is so far behind that the frame was dropped. */
  write(frame: Buffer): boolean {
    if (this.ffmpeg.stdin.writableLength > MAX_WAITING_BYTES) return false;
    this.ffmpeg.stdin.write(frame);
    return true;
  }

  /** Resolves when the last fragment has been handed over. */
  async end(): Promise<void> {
    this.ffmpeg.stdin.end();
    await this.ended;
  }

  private receive(chunk: Buffer): void {
    this.received = Buffer.concat([this.received, chunk]);
    while (this.received.length >= 8) {
      const size = this.received.readUInt32BE(0);
      if (this.received.length < size) return;
      const type = this.received.toString("latin1", 4, 8);
      const box = Buffer.from(this.received.subarray(0, size));
      this.received = this.received.subarray(size);
      this.header.push(box);
      if (type === "moov") this.options.onInitialization(this.takeHeader());
      if (type === "mdat") this.options.onFragment(this.readFragment(this.takeHeader()));
    }
  }

  private takeHeader(): Buffer {
    const data = Buffer.concat(this.header);
    this.header = [];
    return data;
  }

  private readFragment(data: Buffer): Fragment {
    const decodeTime = data.indexOf("tfdt") + 4;
    const wide = data.readUInt8(decodeTime) === 1;
    const start = wide ? Number(data.readBigUInt64BE(decodeTime + 4)) : data.readUInt32BE(decodeTime + 4);
    const samples = data.readUInt32BE(data.indexOf("trun") + 8);
    return { data, start: start / TIMESCALE, duration: samples / this.options.outputRate };
  }
}
