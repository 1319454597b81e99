import { rmSync, statfsSync, statSync } from "node:fs";
import type {
  CaptureManifest,
  EndTradePayload,
  FollowSettingsPayload,
  MarkTradePayload,
  StartCapturePayload,
} from "#contract/helperProtocol.ts";
import { regionIn } from "#model/captureRegion.ts";
import { isWithin } from "#model/geometry.ts";
import { type Frame, SILENCE_PATIENCE_MS } from "../feed.ts";
import { type Size, sameSize } from "../picture.ts";
import { Cache } from "./cache.ts";
import { DiskTroubles, isFullDisk } from "./diskTroubles.ts";
import { KeptTrades } from "./keptTrades.ts";
import { type Segment, Take } from "./take.ts";

const ROUNDING_SECONDS = 0.01;
/** While a window is being resized, the video repeats its last picture, until the new size has stayed for this long. */
const RESIZE_REST_MS = 400;
/** An open position's line may be gone for a moment, too, as when contracts are added. */
const EXIT_REST_MS = 2_000;
const RETRY_MS = 2_000;
/** While nothing is recorded, so many pictures wait in memory for a trade to be marked. */
const MOST_OPENING_FRAMES = 8;
/** They go once the chart has shown no position for this long: even a busy core has marked its trade by then. */
const MARKED_WITHIN_MS = 10_000;
/** There should always be room on the disk for this many segments of the largest size so far. */
const SEGMENTS_AHEAD = 3;

export interface RecorderListener {
  wantsFrames(wanted: boolean): void;
  completed(manifest: CaptureManifest): void;
  failed(message: string): void;
}

/**
 * Records frames into short files, the segments. It keeps a ring of the newest ones, out of which each trade takes
 * those that show it. In "on-trade" mode nothing is written until a trade is marked.
 */
export class Recorder {
  framesDropped = 0;
  restarts = 0;
  /**
   * Since when the chart has shown no position, in epoch milliseconds. Until it shows one, segments are short: entries and
   * exits are told late, and a trade's footage begins and ends with a whole segment.
   */
  flatSince: number | undefined;
  private readonly cache: Cache;
  private readonly troubles: DiskTroubles;
  private readonly trades: KeptTrades;
  private clipFiles: string[];
  private isRunning = false;
  private writeFailure: string | undefined;
  private take: Take | undefined;
  /** The takes that may still write, the oldest first. */
  private readonly unfinished = new Set<Take>();
  private flushed: Promise<void> = Promise.resolve();
  private nextTakeAt = 0;
  /** Since when a position shows whose trade is not marked yet, with the frames of it that are not recorded. */
  private opening: { since: number; frames: Frame[] } | undefined;
  private lastRecorded: Frame | undefined;
  /** The video's size, and the moment since which the footage has it. */
  private video: Size & { since: number } = { width: 0, height: 0, since: 0 };
  private source: Size & { since: number } = { width: 0, height: 0, since: 0 };
  private ring: Segment[] = [];
  private largestSegment = 0;

  constructor(
    private readonly settings: Omit<
      Required<StartCapturePayload>,
      "sourceType" | "sourceId" | "owner" | "now" | "goesOn"
    >,
    private readonly listener: RecorderListener,
    private readonly now: () => number,
  ) {
    this.cache = new Cache(settings.outputDirectory);
    this.clipFiles = settings.clipFiles;
    this.troubles = new DiskTroubles((message) => listener.failed(message), now);
    this.trades = new KeptTrades(this.cache, this.troubles, now, (manifest) => this.completed(manifest));
  }

  get activeTrade(): string | undefined {
    return this.trades.latest?.sessionId;
  }

  get phase(): "buffering" | "in-trade" | "post-roll" {
    const { latest } = this.trades;
    if (!latest) return "buffering";
    return latest.hasEnded ? "post-roll" : "in-trade";
  }

  /** Why nothing is being written that should be, until footage arrives again. */
  get failure(): string | undefined {
    return this.wantsFrames ? this.writeFailure : undefined;
  }

  get segmentCount(): number {
    return this.ring.length;
  }

  get retainedSeconds(): number {
    return this.ring.reduce(
      (sum, { durationSeconds }) => sum + durationSeconds,
      this.take?.open?.durationSeconds ?? 0,
    );
  }

  private get wantsFrames(): boolean {
    // The next trade may have begun before the last one's end was certain.
    const mayGoOn = this.take !== undefined && this.awaitsTrade;
    const hasTrade = this.trades.latest !== undefined || mayGoOn;
    return this.isRunning && (this.settings.recordMode === "rolling" || hasTrade);
  }

  private get awaitsTrade(): boolean {
    return this.opening !== undefined && this.flatSince === undefined;
  }

  start(): void {
    this.tidy();
    this.isRunning = true;
    this.listener.wantsFrames(this.wantsFrames);
  }

  /** Keeps what has been recorded, and finishes every trade with it. */
  async stop(): Promise<void> {
    this.isRunning = false;
    this.opening = undefined;
    this.listener.wantsFrames(false);
    this.endTake();
    await this.flushed;
    this.trades.completeAll();
    this.ring = [];
    this.tidy();
    // Deleting the ring has made room on a full disk.
    this.trades.writeManifests();
  }

  /** Nothing stays of what was written while the user only watched, once that is no longer wanted. */
  follow(settings: FollowSettingsPayload): void {
    Object.assign(this.settings, settings);
    this.listener.wantsFrames(this.wantsFrames);
    if (this.wantsFrames) return;
    this.endTake();
    void this.flushed.then(() => this.wantsFrames || this.drop(this.ring));
  }

  record(frame: Frame): void {
    const { picture, takenAt } = frame;
    if (!sameSize(picture, this.source)) {
      // Its program may still draw the window for the last screen, with larger panels than this one's scale tells.
      if ((picture.scale ?? 1) < (this.source.scale ?? 0))
        this.nextTakeAt = Math.max(this.nextTakeAt, takenAt + RESIZE_REST_MS);
      this.source = { ...sizeOf(picture), since: takenAt };
    }
    if (!this.wantsFrames) {
      // What showed after the last trade was no other one.
      this.endTake();
      this.listener.wantsFrames(false);
      if (this.awaitsTrade && this.opening!.frames.length < MOST_OPENING_FRAMES)
        this.opening!.frames.push(frame);
      if (frame.takenAt - (this.flatSince ?? Infinity) > MARKED_WITHIN_MS) this.opening = undefined;
      return;
    }
    if (this.take?.open) this.writeFailure = undefined;
    const pause = takenAt - (this.take?.last.takenAt ?? takenAt);
    // The computer has slept.
    if (pause > SILENCE_PATIENCE_MS) this.interrupt();
    if (this.take && !this.take.write(frame)) this.framesDropped += 1;
    const isResized =
      this.take && (!sameSize(picture, this.take.last.picture) || !sameSize(this.sizeFor(frame), this.video));
    if (isResized && takenAt - this.source.since >= RESIZE_REST_MS) this.endTake();
    if (this.take) return;
    if (takenAt < this.nextTakeAt) {
      this.interrupt();
      return;
    }
    const [first = frame, ...others] = this.opening?.frames.splice(0) ?? [];
    const take = this.beginTake(first);
    // They come all at once, and have been in memory until now.
    for (const each of others) take.write(each, true);
    // After a pause this one begins a take of its own, as after any other.
    if (first !== frame) this.record(frame);
  }

  /**
   * No frames come for now, so the footage has a hole from here. A trade whose post-roll is over by now is finished at
   * once: otherwise it would wait for footage from after it.
   */
  interrupt(): void {
    this.endTake();
    // No footage from before this moment is still to come.
    void this.flushed.then(() => {
      const [next] = this.unfinished;
      this.trades.completeThrough((next?.startedAt ?? this.now()) / 1000);
    });
  }

  /** Remembers the frames since a position first showed: its trade is marked later, and begins with them. */
  mayOpenWith([first, ...others]: [Frame, ...Frame[]]): void {
    const { lastRecorded } = this;
    // The footage of the last trade may show it already.
    const from = lastRecorded && lastRecorded.takenAt > first.takenAt ? lastRecorded : first;
    const frames = [from, ...others.filter(({ takenAt }) => takenAt > from.takenAt)];
    this.opening = {
      since: first.takenAt,
      frames: this.wantsFrames ? [] : frames.slice(0, MOST_OPENING_FRAMES),
    };
  }

  mark(trade: MarkTradePayload): void {
    const { opening } = this;
    const [first] = opening?.frames ?? [];
    if (first) this.fitTo(first);
    this.trades.mark(trade, this.video.since, this.ring);
    if (this.take || opening?.since !== trade.occurredAt) this.opening = undefined;
    this.listener.wantsFrames(this.wantsFrames);
  }

  end(trade: EndTradePayload): void {
    this.trades.end(trade);
    this.makeRoom(this.freeBytes());
  }

  keepClipFiles(paths: string[]): void {
    this.clipFiles = paths;
  }

  release(sessionId: string): void {
    if (this.trades.release(sessionId))
      this.troubles.attempt(() => this.cache.forget(sessionId, this.filesInUse()));
  }

  private beginTake(frame: Frame): Take {
    this.fitTo(frame);

    this.troubles.attempt(() => this.cache.makeFolders());
    const take: Take = new Take(frame, {
      ffmpegPath: this.settings.ffmpegPath,
      fps: this.settings.fps,
      size: sizeOf(this.video),
      region: this.settings.region,
      stem: this.cache.newStem(),
      after: this.flushed,
      isFull: ({ durationSeconds, endedAt }) =>
        endedAt * 1000 > (this.flatSince ?? Infinity) ||
        durationSeconds >= this.settings.segmentSeconds - ROUNDING_SECONDS ||
        this.trades.anyEndsBy(endedAt),
      beforeGrowth: (segment) => this.trades.secure(segment),
      onSegment: (segment) => this.keep(segment),
      onFailure: (reason) => {
        this.writeFailure = this.troubles.tell("The recording could not be written", reason);
        if (isFullDisk(reason)) this.makeRoom(0);
        if (this.take !== take) return;
        this.restarts += 1;
        this.nextTakeAt = this.now() + RETRY_MS;
        this.endTake();
      },
    });
    this.take = take;
    this.unfinished.add(take);
    return take;
  }

  /**
   * The video's size at this frame: the window's, but a trade keeps the size that it began with until the chart shows its
   * exit. It keeps that to its end if clips may show less of the window by now, as its whole clip would be cut to that.
   */
  private sizeFor({ picture, takenAt }: Frame): Size {
    const { trades, video, settings, flatSince = Infinity } = this;
    const size = { ...sizeOf(picture), width: picture.width & ~1, height: picture.height & ~1 };
    const isUnderWay = trades.haveFootage || (this.unfinished.size > 0 && trades.latest !== undefined);
    const showsLess = !isWithin(regionIn(settings.region, video), regionIn(settings.region, size));
    return isUnderWay && (showsLess || takenAt - flatSince < EXIT_REST_MS) ? sizeOf(video) : size;
  }

  private fitTo(frame: Frame): void {
    const size = this.sizeFor(frame);
    if (!sameSize(size, this.video)) this.video = { ...size, since: frame.takenAt / 1000 };
  }

  private endTake(): void {
    const { take } = this;
    if (!take) return;
    this.take = undefined;
    this.lastRecorded = take.last;
    this.flushed = take.end().then(() => void this.unfinished.delete(take));
  }

  private keep(segment: Segment): void {
    this.ring.push(segment);
    this.largestSegment = Math.max(this.largestSegment, segment.byteCount);
    this.trades.add(segment);
    const oldest = segment.endedAt - this.settings.bufferSeconds;
    this.drop(this.ring.filter(({ endedAt }) => endedAt < oldest));
    this.makeRoom(this.freeBytes());
  }

  private completed(manifest: CaptureManifest): void {
    this.listener.completed(manifest);
    this.listener.wantsFrames(this.wantsFrames);
    if (!this.wantsFrames) this.endTake();
    this.tidy();
  }

  /** Removes segments from the ring, and deletes the files of those that no trade needs. */
  private drop(segments: Segment[]): void {
    this.ring = this.ring.filter((segment) => !segments.includes(segment));
    for (const segment of segments)
      if (!this.trades.need(segment)) this.troubles.attempt(() => rmSync(segment.path, { force: true }));
  }

  /**
   * Makes room for the next segments when the disk is nearly full. The oldest segments that no trade needs go first,
   * then the oldest finished trades that never became clips.
   */
  private makeRoom(freeBytes: number): void {
    let missing = SEGMENTS_AHEAD * this.largestSegment - freeBytes;
    const spare: Segment[] = [];
    for (const segment of this.ring) {
      const bytes = missing > 0 && !this.trades.need(segment) ? roomOf(segment) : 0;
      if (bytes > 0) spare.push(segment);
      missing -= bytes;
    }
    this.drop(spare);
    if (missing > 0) this.tidy(missing);
    this.trades.writeManifests();
  }

  private freeBytes(): number {
    try {
      const { bavail, bsize } = statfsSync(this.settings.outputDirectory);
      return bavail * bsize;
    } catch {
      // A missing drive is reported when it is written to.
      return Infinity;
    }
  }

  private tidy(missingBytes = 0): void {
    this.troubles.attempt(() => this.cache.tidy(this.filesInUse(), missingBytes));
  }

  private filesInUse(): (path: string) => boolean {
    const paths = new Set([
      ...this.clipFiles,
      ...[...this.ring, ...this.trades.segments].flatMap(({ path, initializationPath }) => [
        path,
        initializationPath,
      ]),
    ]);
    const takes = [...this.unfinished];
    return (path) => paths.has(path) || takes.some(({ stem }) => path.startsWith(`${stem}-`));
  }
}

/** The bytes that deleting the segment frees: none while a clip has a hard link to the file. */
function roomOf({ path }: Segment): number {
  const file = statSync(path, { throwIfNoEntry: false });
  return file?.nlink === 1 ? file.size : 0;
}

const sizeOf = ({ width, height, scale }: Size): Size => ({ width, height, scale });
