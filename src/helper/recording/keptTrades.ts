import { existsSync } from "node:fs";
import type { CaptureManifest, EndTradePayload, MarkTradePayload } from "#contract/helperProtocol.ts";
import type { Cache } from "./cache.ts";
import type { DiskTroubles } from "./diskTroubles.ts";
import { flushSoon } from "./flushSoon.ts";
import type { Segment } from "./take.ts";

/** The longest gap between two segments that is no hole in the footage. */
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
  /** Trades that still need new footage. */
  private readonly running = new Map<string, Trade>();
  /** Finished trades whose footage the core has not taken over yet. */
  private finished: Trade[] = [];
  /** Trades whose newest manifest is not on disk yet. Until it is, their footage must not be tidied away. */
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

  /**
   * `ring` is the footage from before the trade was known, of which the trades that run now may have more. It has the
   * video's present size only from `since` on, and a pre-roll of another size is left out, but no entry.
   */
  mark({ sessionId, occurredAt, preRollSeconds }: MarkTradePayload, since: number, ring: Segment[]): void {
    if (this.running.has(sessionId)) return;
    const entry = occurredAt / 1000;
    const trade: Trade = {
      sessionId,
      occurredAt: entry,
      keepFrom: Math.max(entry - preRollSeconds, since > entry ? 0 : since + GAP_SECONDS),
      retainThrough: Number.POSITIVE_INFINITY,
      segments: [],
    };
    const recorded = new Set([...this.running.values()].flatMap(({ segments }) => segments).concat(ring));
    this.running.set(sessionId, trade);
    this.pin(
      trade,
      [...recorded].toSorted((a, b) => a.startedAt - b.startedAt),
    );
  }

  end({ sessionId, occurredAt, postRollSeconds }: EndTradePayload): void {
    const trade = this.running.get(sessionId);
    if (!trade) throw new Error(`No trade ${sessionId} is being kept.`);
    trade.exitOccurredAt = occurredAt / 1000;
    trade.retainThrough = trade.exitOccurredAt + postRollSeconds;
    // The exit is told late, so segments after the post-roll may have been added already. Then nothing is still to come.
    const segments = trade.segments.filter((segment) => isPartOf(trade, segment));
    const isWhole = segments.length < trade.segments.length;
    trade.segments = segments;
    if (isWhole) this.complete(trade);
    else this.writeManifest(trade);
  }

  /** Writes the growing segment into a manifest, so that its footage is found if this process ends before it is full. */
  secure(segment: Segment): void {
    const trades = [...this.running.values()].filter((trade) => isPartOf(trade, segment));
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

  /** The core has taken over the footage. Answers whether it may be deleted: not while the trade still runs. */
  release(sessionId: string): boolean {
    const released = this.finished.filter((trade) => trade.sessionId === sessionId);
    this.finished = this.finished.filter((trade) => !released.includes(trade));
    for (const trade of released) this.unwritten.delete(trade);
    return !this.running.has(sessionId);
  }

  /** The segments that may be in no manifest on disk yet. */
  get segments(): Segment[] {
    return [...this.running.values(), ...this.unwritten].flatMap(({ segments }) => segments);
  }

  /** Whether a trade needs the segment. If so, it is deleted only together with the trade's manifests. */
  need(segment: Segment): boolean {
    return [...this.running.values(), ...this.finished].some(({ segments }) => segments.includes(segment));
  }

  /** Writes the manifests that are not on disk yet. */
  writeManifests(): void {
    this.troubles.attempt(() => {
      for (const trade of this.unwritten) {
        // Described anew, since segments on a drive that was away for a while may be there again.
        const manifest = this.describe(trade);
        this.cache.write(manifest);
        // Only now: should this process end earlier, only the unfinished manifests would name the last segment.
        if (this.finished.includes(trade)) this.cache.dropUnfinished(trade.sessionId);
        else this.cache.secure(manifest);
        this.unwritten.delete(trade);
      }
    });
  }

  private pin(trade: Trade, segments: Segment[]): void {
    for (const segment of segments)
      if (isPartOf(trade, segment)) {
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

  /** Leaves out segments whose files are gone: a single one would make the whole trade unplayable. */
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

const isPartOf = ({ keepFrom, retainThrough }: Trade, { startedAt, endedAt }: Segment): boolean =>
  endedAt > keepFrom && startedAt < retainThrough;
