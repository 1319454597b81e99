import { existsSync, rmSync } from "node:fs";
import type {
  CaptureManifest,
  EndTradePayload,
  MarkTradePayload,
  StartCapturePayload,
} from "#contract/helperProtocol.ts";
import { type Frame, SILENCE_PATIENCE_MS } from "../feed.ts";
import { type Size, sameSize } from "../picture.ts";
import { Cache } from "./cache.ts";
import { flushSoon } from "./flushSoon.ts";
import { type Segment, Take } from "./take.ts";

/** Between two segments; anything longer is a hole in the footage. */
const GAP_SECONDS = 0.25;
const ROUNDING_SECONDS = 0.01;
/** A window that is being dragged to another size is followed once it has kept one for so long. */
const RESIZE_REST_MS = 400;
const RETRY_MS = 2_000;
/** How the system names a full disk. */
const NO_ROOM = "ENOSPC";
const DISK_FULL = "The disk is full. Velmora records again as soon as there is room.";
/** On a nearly full disk the same trouble ends and begins again every few seconds. */
const TROUBLE_IS_OVER_MS = 60_000;

/** All times in epoch seconds. */
interface Trade {
  sessionId: string;
  occurredAt: number;
  keepFrom: number;
  exitOccurredAt?: number;
  retainThrough: number;
  segments: Segment[];
}

export interface RecorderListener {
  wantsFrames(wanted: boolean): void;
  completed(manifest: CaptureManifest): void;
  failed(message: string): void;
}

/**
 * Records frames into segments, keeps a ring of them and pins what a trade needs. In "on-trade" mode nothing is
 * written until a trade is marked.
 */
export class Recorder {
  framesDropped = 0;
  restarts = 0;
  /** Why nothing is being written, until footage arrives again. */
  failure: string | undefined;
  /**
   * Since when the chart has shown no position, in epoch milliseconds. Until it shows one, segments are short: entries and
   * exits are told late, and a trade's footage begins and ends with a whole segment.
   */
  flatSince: number | undefined;
  private readonly cache: Cache;
  private clipFiles: string[];
  /** When each trouble was last met. */
  private readonly troubles = new Map<string, number>();
  private isRunning = false;
  private take: Take | undefined;
  /** The takes that may still write, the oldest first. */
  private readonly unfinished = new Set<Take>();
  private flushed: Promise<void> = Promise.resolve();
  private retryAt = 0;
  private opening: Frame | undefined;
  /** The video's size, and the moment since which the footage has it. */
  private video = { width: 0, height: 0, since: 0 };
  private source = { width: 0, height: 0, since: 0 };
  private ring: Segment[] = [];
  /** Segments that a manifest names: the cache decides how long they stay. */
  private readonly pinned = new WeakSet<Segment>();
  private readonly trades = new Map<string, Trade>();
  /** Finished, but the disk has not taken their manifests yet. Without its manifest footage is tidied away. */
  private unwritten: Trade[] = [];

  constructor(
    private readonly settings: Omit<Required<StartCapturePayload>, "sourceType" | "sourceId" | "now">,
    private readonly listener: RecorderListener,
    private readonly now: () => number,
  ) {
    this.cache = new Cache(settings.outputDirectory);
    this.clipFiles = settings.clipFiles;
  }

  get activeTrade(): string | undefined {
    return [...this.trades.keys()].at(-1);
  }

  get phase(): "buffering" | "in-trade" | "post-roll" {
    const trade = [...this.trades.values()].at(-1);
    if (!trade) return "buffering";
    return trade.exitOccurredAt === undefined ? "in-trade" : "post-roll";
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
    return this.isRunning && (this.settings.recordMode === "rolling" || this.trades.size > 0);
  }

  start(): void {
    this.tidy();
    this.isRunning = true;
    this.listener.wantsFrames(this.wantsFrames);
  }

  /** Keeps what has been recorded, and finishes every trade with it. */
  async stop(): Promise<void> {
    this.isRunning = false;
    this.listener.wantsFrames(false);
    this.endTake();
    await this.flushed;
    for (const trade of this.trades.values()) this.complete(trade);
    this.ring = [];
    this.tidy();
    // There is room now that the ring has gone.
    this.onDisk(() => this.writeFinished());
  }

  record(frame: Frame): void {
    if (!this.wantsFrames) return;
    if (this.take?.open) this.failure = undefined;
    const { picture, takenAt } = frame;
    if (!sameSize(picture, this.source)) this.source = { ...sizeOf(picture), since: takenAt };
    const pause = takenAt - (this.take?.last.takenAt ?? takenAt);
    // The computer has slept, or its clock was set forward.
    if (pause > SILENCE_PATIENCE_MS) this.interrupt();
    if (this.take && !this.take.write(frame)) this.framesDropped += 1;
    if (
      this.take &&
      !sameSize(picture, this.take.last.picture) &&
      takenAt - this.source.since >= RESIZE_REST_MS
    )
      this.endTake();
    if (this.take) return;
    if (takenAt < this.retryAt) {
      this.interrupt();
      return;
    }
    const { opening } = this;
    this.opening = undefined;
    const take = this.beginTake(opening ?? frame);
    // It stands until now, however long the entry took to be believed.
    if (opening) take.write(frame);
  }

  /** No frames come for now: the footage has a hole from here, and no finished trade waits for its end. */
  interrupt(): void {
    this.endTake();
    // What is still to come shows nothing earlier than its first frame.
    void this.flushed.then(() => {
      const [next] = this.unfinished;
      this.completeThrough((next?.startedAt ?? this.now()) / 1000);
    });
  }

  /** The frame that first showed a position. Its trade is marked later, and would begin without its entry. */
  mayOpenWith(frame: Frame): void {
    this.opening = this.wantsFrames ? undefined : frame;
  }

  mark({ sessionId, occurredAt, preRollSeconds }: MarkTradePayload): void {
    if (this.trades.has(sessionId)) return;
    const entry = occurredAt / 1000;
    const keepFrom = Math.max(entry - preRollSeconds, this.video.since + GAP_SECONDS);
    const trade = {
      sessionId,
      occurredAt: entry,
      keepFrom,
      retainThrough: Number.POSITIVE_INFINITY,
      segments: [],
    };
    this.trades.set(sessionId, trade);
    this.pin(trade, this.ring);
    if (this.opening?.takenAt !== occurredAt) this.opening = undefined;
    this.listener.wantsFrames(this.wantsFrames);
  }

  end({ sessionId, occurredAt, postRollSeconds, clipFiles }: EndTradePayload): void {
    this.clipFiles = clipFiles;
    const trade = this.trades.get(sessionId);
    if (!trade) throw new Error(`No trade ${sessionId} is being kept.`);
    trade.exitOccurredAt = occurredAt / 1000;
    trade.retainThrough = trade.exitOccurredAt + postRollSeconds;
    this.writeManifest(trade);
  }

  release(sessionId: string, clipFiles: string[]): void {
    this.clipFiles = clipFiles;
    this.unwritten = this.unwritten.filter((trade) => trade.sessionId !== sessionId);
    if (!this.trades.has(sessionId)) this.onDisk(() => this.cache.forget(sessionId, this.filesInUse()));
  }

  private beginTake(frame: Frame): Take {
    // All footage of one trade has one size.
    const size = { width: frame.picture.width & ~1, height: frame.picture.height & ~1 };
    const isBound = [...this.trades.values()].some(({ segments }) => segments.length > 0);
    const follows = this.unfinished.size > 0 && this.trades.size > 0;
    if (!isBound && !follows && !sameSize(size, this.video))
      this.video = { ...size, since: frame.takenAt / 1000 };

    this.onDisk(() => this.cache.makeFolders());
    const take: Take = new Take(frame, {
      ffmpegPath: this.settings.ffmpegPath,
      fps: this.settings.fps,
      size: sizeOf(this.video),
      stem: this.cache.newStem(),
      after: this.flushed,
      isFull: ({ durationSeconds, endedAt }) =>
        endedAt * 1000 > (this.flatSince ?? Infinity) ||
        durationSeconds >= this.settings.segmentSeconds - ROUNDING_SECONDS ||
        [...this.trades.values()].some(({ retainThrough }) => endedAt >= retainThrough),
      beforeGrowth: (segment) => this.secure(segment),
      onSegment: (segment) => this.keep(segment),
      onFailure: (reason) => {
        this.fail(reason);
        if (reason.includes(NO_ROOM)) this.makeRoom();
        if (this.take !== take) return;
        this.restarts += 1;
        this.retryAt = this.now() + RETRY_MS;
        this.endTake();
      },
    });
    this.take = take;
    this.unfinished.add(take);
    return take;
  }

  private endTake(): void {
    const { take } = this;
    if (!take) return;
    this.take = undefined;
    this.flushed = take.end().then(() => void this.unfinished.delete(take));
  }

  private secure(segment: Segment): void {
    const trades = [...this.trades.values()].filter(({ keepFrom }) => segment.endedAt > keepFrom);
    this.cache.writeUnfinished(trades.map((trade) => this.describe(trade, [segment])));
    if (trades.length > 0) flushSoon(segment.initializationPath, segment.path);
  }

  private keep(segment: Segment): void {
    this.ring.push(segment);
    for (const trade of this.trades.values()) this.pin(trade, [segment]);
    this.completeThrough(segment.endedAt);
    try {
      this.writeFinished();
    } catch {
      // The user has been told.
    }
    const oldest = segment.endedAt - this.settings.bufferSeconds;
    for (const old of this.ring.filter(({ endedAt }) => endedAt < oldest))
      if (!this.pinned.has(old)) this.onDisk(() => rmSync(old.path, { force: true }));
    this.ring = this.ring.filter(({ endedAt }) => endedAt >= oldest);
  }

  /** A trade's footage is worth more than moments that no trade has asked for. Their older half goes. */
  private makeRoom(): void {
    const spare = this.ring.filter((segment) => !this.pinned.has(segment));
    const given = new Set(spare.slice(0, Math.ceil(spare.length / 2)));
    for (const { path } of given) this.onDisk(() => rmSync(path, { force: true }));
    this.ring = this.ring.filter((segment) => !given.has(segment));
  }

  private pin(trade: Trade, segments: Segment[]): void {
    for (const segment of segments.filter(({ endedAt }) => endedAt > trade.keepFrom)) {
      trade.segments.push(segment);
      flushSoon(segment.initializationPath, segment.path);
      this.pinned.add(segment);
    }
    this.writeManifest(trade);
  }

  private completeThrough(moment: number): void {
    for (const trade of this.trades.values()) if (trade.retainThrough <= moment) this.complete(trade);
  }

  private complete(trade: Trade): void {
    this.trades.delete(trade.sessionId);
    trade.exitOccurredAt ??= this.now() / 1000;
    // The exit is told late, when its footage and more has long been recorded.
    trade.segments = trade.segments.filter(({ startedAt }) => startedAt < trade.retainThrough);
    this.unwritten.push(trade);
    this.onDisk(() => this.writeFinished());
    this.listener.completed(this.describe(trade));
    this.listener.wantsFrames(this.wantsFrames);
    if (!this.wantsFrames) this.endTake();
    this.tidy();
  }

  private writeFinished(): void {
    for (const trade of [...this.unwritten]) {
      // As the disk is now: a drive that was away when the trade ended is back with its footage.
      this.cache.write(this.describe(trade));
      // Until then they alone would tell the next start of the last segment.
      this.cache.dropUnfinished(trade.sessionId);
      this.unwritten.shift();
    }
  }

  private writeManifest(trade: Trade): void {
    const manifest = this.describe(trade);
    this.onDisk(() => this.cache.write(manifest));
    this.cache.secure(manifest);
  }

  /** One deleted file among its segments would make the whole trade unplayable. */
  private describe(
    { sessionId, occurredAt, exitOccurredAt, ...trade }: Trade,
    segments = trade.segments.filter(
      ({ path, initializationPath }) => existsSync(path) && existsSync(initializationPath),
    ),
  ): CaptureManifest {
    const secondsBeforeEntry = ({ startedAt, durationSeconds }: Segment) =>
      Math.min(durationSeconds, Math.max(0, occurredAt - startedAt));
    return {
      sessionId,
      segments,
      hasGaps: segments
        .slice(1)
        .some(({ startedAt }, index) => startedAt - segments[index]!.endedAt > GAP_SECONDS),
      effectivePreRollSeconds: segments.reduce((sum, segment) => sum + secondsBeforeEntry(segment), 0),
      manifestPath: this.cache.manifestPath(sessionId),
      occurredAt,
      exitOccurredAt,
    };
  }

  private tidy(): void {
    this.onDisk(() => this.cache.tidy(this.filesInUse()));
  }

  private filesInUse(): (path: string) => boolean {
    const kept = [...this.trades.values(), ...this.unwritten];
    const held = [...this.ring, ...kept.flatMap(({ segments }) => segments)];
    const paths = new Set([
      ...this.clipFiles,
      ...held.flatMap(({ path, initializationPath }) => [path, initializationPath]),
    ]);
    const takes = [...this.unfinished];
    return (path) => paths.has(path) || takes.some(({ stem }) => path.startsWith(`${stem}-`));
  }

  /** A disk that fails is told of, and ends nothing that could go on. */
  private onDisk(change: () => void): void {
    try {
      change();
    } catch (error) {
      this.tell("The capture cache could not be updated", (error as Error).message);
    }
  }

  private fail(reason: string): void {
    this.failure = this.tell("The recording could not be written", reason);
  }

  private tell(trouble: string, reason: string): string {
    const isFull = reason.includes(NO_ROOM);
    const [kind, message] = isFull ? [DISK_FULL, DISK_FULL] : [trouble, `${trouble}: ${reason}`];
    const [now, lastMet = -Infinity] = [this.now(), this.troubles.get(kind)];
    this.troubles.set(kind, now);
    if (now - lastMet > TROUBLE_IS_OVER_MS) this.listener.failed(message);
    return message;
  }
}

const sizeOf = ({ width, height }: Size): Size => ({ width, height });
