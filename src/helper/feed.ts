import { type Source, SourceGone } from "./desktop.ts";
import { isBlack, type Picture } from "./picture.ts";

/** Two pictures are taken at a time: the system makes one while the other is copied. */
const TAKES_UNDER_WAY = 2;
/** A source has stalled once it has failed for this long. */
const FAILURE_PATIENCE_MS = 500;
/** A source has stalled once it has been silent for this long. */
export const SILENCE_PATIENCE_MS = 4_000;

const BLACK =
  "The system shows only black in place of the chart, as behind a locked screen. Recording goes on once the chart is back.";

export interface Frame {
  picture: Picture;
  /** Epoch milliseconds. */
  takenAt: number;
}

export interface FedFrame extends Frame {
  /** When pictures began to come again after the last pause, as while the window was minimised or the computer slept. */
  inSightSince: number;
}

/** The pictures of one source: at full rate while they are recorded, otherwise only when somebody asks. */
export class Feed {
  latest: FedFrame | undefined;
  framesTaken = 0;
  private lastSeenAt: number;
  private failure: Error | undefined;
  private readonly underWay = new Set<Promise<void>>();
  private pace: NodeJS.Timeout | undefined;
  private lastRequested = 0;
  private lastDelivered = 0;

  constructor(
    private readonly source: Source,
    private readonly on: { frame(frame: Frame): void; stall(): void },
    private readonly now: () => number,
  ) {
    this.lastSeenAt = now();
  }

  /** Why no pictures come; nothing while they do. */
  get stall(): string | undefined {
    if (this.failure && this.quietFor > FAILURE_PATIENCE_MS) return this.failure.message;
    return this.quietFor > SILENCE_PATIENCE_MS ? "The source sends no pictures." : undefined;
  }

  /** Why no pictures may ever come again. Nothing while the source has only been out of sight for a moment. */
  get loss(): string | undefined {
    const isGone = this.failure instanceof SourceGone && this.quietFor > SILENCE_PATIENCE_MS;
    return isGone ? this.stall : undefined;
  }

  private get quietFor(): number {
    return this.now() - this.lastSeenAt;
  }

  /** The newest frame if it is young enough, else a new one; nothing while the source shows nothing. */
  async frame(maxAgeMs: number): Promise<FedFrame | undefined> {
    if (!this.latest || this.now() - this.latest.takenAt > maxAgeMs) await this.take();
    return this.failure ? undefined : this.latest;
  }

  /** Fails with the source's own sentence when it shows nothing. */
  async open(): Promise<void> {
    await this.take();
    if (this.failure) throw this.failure;
  }

  run(picturesPerSecond: number): void {
    if (this.pace) return;
    const interval = 1000 / picturesPerSecond;
    let due = performance.now();
    const next = () => {
      const isFree = this.underWay.size < TAKES_UNDER_WAY;
      if (isFree) {
        void this.take();
        due = Math.max(due + interval, performance.now());
      }
      this.pace = setTimeout(next, isFree ? due - performance.now() : interval / 4);
    };
    next();
  }

  rest(): void {
    clearTimeout(this.pace);
    this.pace = undefined;
  }

  private take(): Promise<void> {
    if (this.underWay.size >= TAKES_UNDER_WAY) return Promise.race(this.underWay);
    const taking = this.deliver().finally(() => this.underWay.delete(taking));
    this.underWay.add(taking);
    return taking;
  }

  private async deliver(): Promise<void> {
    const number = ++this.lastRequested;
    const takenAt = this.now();
    let picture: Picture;
    try {
      picture = await this.source.take();
      if (isBlack(picture)) throw new Error(BLACK);
    } catch (error) {
      this.failure = error as Error;
      if (this.stall) this.on.stall();
      return;
    }
    if (number < this.lastDelivered) return;
    this.lastDelivered = number;
    this.failure = undefined;
    this.lastSeenAt = this.now();
    this.framesTaken += 1;
    const before = this.latest ?? { takenAt, inSightSince: takenAt };
    const hasPaused = takenAt - before.takenAt > SILENCE_PATIENCE_MS;
    this.latest = { picture, takenAt, inSightSince: hasPaused ? takenAt : before.inSightSince };
    this.on.frame(this.latest);
  }
}
