import { existsSync } from "node:fs";
import type { CaptureManifest, EndTradePayload, MarkTradePayload } from "#contract/helperProtocol.ts";
import type { Cache } from "./cache.ts";
import type { DiskTroubles } from "./diskTroubles.ts";
import { flushSoon } from "./flushSoon.ts";
import type { Segment } from "./take.ts";

/** Between two segments; anything longer is a hole in the footage. */
const GAP_SECONDS = 0.25;

/** All times in epoch seconds. */
interface Trade {
  sessionId: string;
  occurredAt: number;
  keepFrom: number;
  exitOccurredAt?: number;
  retainThrough: number;
  segments: Segment[];
}

/** The trades that one recorder keeps footage for, and the manifests by which others find it. */
export class KeptTrades {
  /** Those that still take footage. */
  private readonly running = new Map<string, Trade>();
  /** Those whose footage nobody has taken over yet. */
  private finished: Trade[] = [];
  /** The disk has not taken their last manifests yet. Without its manifest footage is tidied away. */
  private readonly unwritten = new Set<Trade>();

  constructor(
    private readonly cache: Cache,
    private readonly troubles: DiskTroubles,
    private readonly now: () => number,
    private readonly completed: (manifest: CaptureManifest) => void,
  ) {}

  get latest(): { sessionId: string; hasEnded: boolean } | undefined {
    const trade = [...this.running.values()].at(-1);
    return trade && { sessionId: trade.sessionId, hasEnded: trade.exitOccurredAt !== undefined };
  }

  /** Whether footage of a running trade has been written. */
  get haveFootage(): boolean {
    return [...this.running.values()].some(({ segments }) => segments.length > 0);
  }

  /** Whether a trade's post-roll is over by then. */
  anyEndsBy(moment: number): boolean {
    return [...this.running.values()].some(({ retainThrough }) => moment >= retainThrough);
  }

  /** `ring`: what was recorded before the trade was known. */
  mark({ sessionId, occurredAt, preRollSeconds }: MarkTradePayload, since: number, ring: Segment[]): void {
    if (this.running.has(sessionId)) return;
    const entry = occurredAt / 1000;
    const trade: Trade = {
      sessionId,
      occurredAt: entry,
      keepFrom: Math.max(entry - preRollSeconds, since + GAP_SECONDS),
      retainThrough: Number.POSITIVE_INFINITY,
      segments: [],
    };
    this.running.set(sessionId, trade);
    this.pin(trade, ring);
  }

  end({ sessionId, occurredAt, postRollSeconds }: Omit<EndTradePayload, "clipFiles">): void {
    const trade = this.running.get(sessionId);
    if (!trade) throw new Error(`No trade ${sessionId} is being kept.`);
    trade.exitOccurredAt = occurredAt / 1000;
    trade.retainThrough = trade.exitOccurredAt + postRollSeconds;
    // The exit is told late, when all this and more has long been recorded.
    trade.segments = trade.segments.filter(({ startedAt }) => startedAt < trade.retainThrough);
    this.writeManifest(trade);
  }

  /** Names the segment that is about to grow, should this process end before it is full. */
  secure(segment: Segment): void {
    const trades = [...this.running.values()].filter(({ keepFrom }) => segment.endedAt > keepFrom);
    this.cache.writeUnfinished(trades.map((trade) => this.describe(trade, [segment])));
    if (trades.length > 0) flushSoon(segment.initializationPath, segment.path);
  }

  add(segment: Segment): void {
    for (const trade of this.running.values()) this.pin(trade, [segment]);
    this.completeThrough(segment.endedAt);
    this.writeManifests();
  }

  /** Finishes every trade that wants nothing recorded after this moment, in epoch seconds. */
  completeThrough(moment: number): void {
    for (const trade of this.running.values()) if (trade.retainThrough <= moment) this.complete(trade);
  }

  completeAll(): void {
    for (const trade of this.running.values()) this.complete(trade);
  }

  /** Whoever wanted the footage has it. Answers whether the trade can go: one that is still running stays. */
  release(sessionId: string): boolean {
    const released = this.finished.filter((trade) => trade.sessionId === sessionId);
    this.finished = this.finished.filter((trade) => !released.includes(trade));
    for (const trade of released) this.unwritten.delete(trade);
    return !this.running.has(sessionId);
  }

  /** That no manifest on disk may tell of yet. */
  get segments(): Segment[] {
    return [...this.running.values(), ...this.unwritten].flatMap(({ segments }) => segments);
  }

  /** Whether a trade needs it: then its manifests decide how long it stays. */
  need(segment: Segment): boolean {
    return [...this.running.values(), ...this.finished].some(({ segments }) => segments.includes(segment));
  }

  /** Those that the disk has not taken yet. */
  writeManifests(): void {
    this.troubles.attempt(() => {
      for (const trade of this.unwritten) {
        // As the disk is now: a drive that was away when the trade ended is back with its footage.
        const manifest = this.describe(trade);
        this.cache.write(manifest);
        // Until then they alone would tell the next start of the last segment.
        if (this.finished.includes(trade)) this.cache.dropUnfinished(trade.sessionId);
        else this.cache.secure(manifest);
        this.unwritten.delete(trade);
      }
    });
  }

  private pin(trade: Trade, segments: Segment[]): void {
    const { keepFrom, retainThrough } = trade;
    for (const segment of segments)
      if (segment.endedAt > keepFrom && segment.startedAt < retainThrough) {
        trade.segments.push(segment);
        flushSoon(segment.initializationPath, segment.path);
      }
    this.writeManifest(trade);
  }

  private complete(trade: Trade): void {
    this.running.delete(trade.sessionId);
    trade.exitOccurredAt ??= this.now() / 1000;
    this.finished.push(trade);
    this.unwritten.add(trade);
    this.writeManifests();
    this.completed(this.describe(trade));
  }

  private writeManifest(trade: Trade): void {
    this.unwritten.add(trade);
    this.writeManifests();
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
}
