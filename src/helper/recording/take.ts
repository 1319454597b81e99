import { appendFileSync, existsSync, truncateSync, writeFileSync } from "node:fs";
import type { ManifestSegment } from "#contract/helperProtocol.ts";
import { type CaptureRegion, mayShowPanel, pointsOf, regionIn } from "#model/captureRegion.ts";
import type { Frame } from "../feed.ts";
import { type Size, sameSize } from "../picture.ts";
import { Encoder, type Fragment } from "./encoder.ts";

export type Segment = Required<ManifestSegment>;

export interface TakeOptions {
  ffmpegPath: string;
  fps: number;
  size: Size;
  region: CaptureRegion;
  /** What the paths of its files begin with. */
  stem: string;
  /** Resolves when the take before has handed over its last segment. */
  after: Promise<void>;
  isFull(segment: Segment): boolean;
  /** Called before more is written, with the segment as it will then be. */
  beforeGrowth(segment: Segment): void;
  onSegment(segment: Segment): void;
  onFailure(reason: string): void;
}

/** One run of the encoder, cut into segment files that share one initialisation file. */
export class Take {
  /** The segment that is being written. */
  open: Segment | undefined;
  last: Frame;
  private readonly encoder: Encoder;
  /** Epoch milliseconds. */
  readonly startedAt: number;
  private readonly initializationPath: string;
  private segments = 0;
  private hasFailed = false;

  constructor(
    first: Frame,
    private readonly options: TakeOptions,
  ) {
    this.last = first;
    this.startedAt = first.takenAt;
    this.initializationPath = `${options.stem}-init.mp4`;
    this.encoder = new Encoder({
      ffmpegPath: options.ffmpegPath,
      fps: options.fps,
      input: first.picture,
      output: options.size,
      region: options.region,
      onInitialization: (data) => this.store(() => writeFileSync(this.initializationPath, data)),
      onFragment: (fragment) => this.store(() => this.append(fragment)),
      onFailure: (reason) => this.fail(reason),
    });
    this.write(first);
  }

  get stem(): string {
    return this.options.stem;
  }

  /** A picture of another size repeats the one before. False when the frame was dropped. */
  write({ picture, takenAt }: Frame, isKept?: boolean): boolean {
    this.last = { picture: sameSize(picture, this.last.picture) ? picture : this.last.picture, takenAt };
    return this.encoder.write(this.last.picture, takenAt - this.startedAt, isKept);
  }

  /** Resolves when its last segment has been handed over. */
  async end(): Promise<void> {
    await this.encoder.end();
    await this.options.after;
    this.close();
  }

  private store(write: () => void): void {
    void this.options.after
      .then(() => this.hasFailed || write())
      .catch((error: Error) => this.fail(error.message));
  }

  private fail(reason: string): void {
    if (!this.hasFailed) this.options.onFailure(reason);
    this.hasFailed = true;
  }

  private append({ data, start, duration }: Fragment): void {
    // Without its initialisation file nothing of this take can be played.
    if (!existsSync(this.initializationPath)) throw new Error("its files were deleted");
    const startedAt = this.startedAt / 1000 + start;
    const { region, size } = this.options;
    const segment = this.open ?? {
      path: `${this.options.stem}-${String(++this.segments).padStart(5, "0")}.m4s`,
      initializationPath: this.initializationPath,
      startedAt,
      endedAt: startedAt,
      durationSeconds: 0,
      byteCount: 0,
      region: regionIn(region, size),
      mayShowPanel: mayShowPanel(region, this.last.picture),
      window: pointsOf(this.last.picture),
    };
    const grown = {
      ...segment,
      byteCount: segment.byteCount + data.length,
      durationSeconds: segment.durationSeconds + duration,
      endedAt: startedAt + duration,
    };
    this.options.beforeGrowth(grown);
    this.open = undefined;
    try {
      appendFileSync(segment.path, data);
    } catch (error) {
      // A full disk cuts the file off in the middle of a fragment; the seconds before it are whole.
      if (segment.byteCount > 0) {
        truncateSync(segment.path, segment.byteCount);
        this.open = segment;
      }
      throw error;
    }
    this.open = grown;
    if (this.options.isFull(grown)) this.close();
  }

  private close(): void {
    const segment = this.open;
    this.open = undefined;
    if (segment) this.options.onSegment(segment);
  }
}
