import type { ChartObservation, ChartWatcherStatus } from "#contract/capture.ts";
import type { OpenPosition } from "#model/clip.ts";
import { type GuardRelease, TradeCloseGuard } from "./closeGuard.ts";
import { MissedClose } from "./missedClose.ts";
import type { ChartPosition } from "./readings.ts";
import { isSameTrade, type Sighting } from "./sameTrade.ts";
import { TradeEngine, type TradeEngineResult } from "./tradeEngine.ts";

/** Most positions are closed out of sight, and their instruments may never be traded again. */
const MOST_LEFT = 50;
/** A size that shows for so long is no misread one. */
const SURE_MS = 3000;

/** What a reading that was believed did to the trade. */
export interface Ruling extends TradeEngineResult {
  reading?: ChartPosition;
  /** The position that an earlier session left on the chart, when the opened trade goes on with it. */
  continues?: OpenPosition;
}

/** Decides which of the chart's readings are believed, and what they do to the trade. */
export class TradeDesk {
  private readonly engine = new TradeEngine();
  private readonly guard: TradeCloseGuard;
  /** The position was really gone from the chart since the last reading that showed one. */
  private wasGone = false;
  /** The latest reading, if its size was dismissed as a misread one. */
  private dismissed?: ChartPosition;
  /** Looks for the end of a trade whose position the watcher has not seen yet, and so would never report as gone. */
  private firstLook: MissedClose | null;

  constructor(
    private readonly holdSeconds: number,
    onMisread: (message: string) => void,
    /** The position that an earlier session has left open, until this one has seen the chart. */
    public leftOpen?: OpenPosition,
    /** The positions that were open when the trader turned to another one, in this session or an earlier one. */
    public left: readonly OpenPosition[] = [],
  ) {
    this.guard = new TradeCloseGuard(holdSeconds, onMisread);
    this.firstLook = new MissedClose(leftOpen);
  }

  /** When the position left the chart, while its close is not confirmed yet. */
  get goneSince(): number | undefined {
    return this.guard.heldSince ?? (this.guard.isOpen() ? this.firstLook?.goneSince : undefined);
  }

  /** The open trade's position, while the chart shows it. */
  get position(): Sighting | undefined {
    return this.goneSince === undefined ? this.engine.getSighting() : undefined;
  }

  /** The open trade's average entry price, as the chart showed it last. */
  get entryPrice(): number | undefined {
    return this.engine.getObservedEntryPrice();
  }

  remainingHoldSeconds(now: number): number | undefined {
    return this.guard.remainingSeconds(now);
  }

  /** Ends the open trade, whose position was last seen then. If that shows again, a trade goes on with it. */
  leave(leftAt: number, position: OpenPosition | undefined, reading: ChartPosition): Ruling | undefined {
    if (position && reading.position !== 0) this.left = [...this.left, position];
    const closed = this.stop(leftAt);
    const opened = this.onPosition(reading);
    return opened && closed ? { ...opened, closedSessions: closed.closedSessions } : (opened ?? closed);
  }

  onPosition(reading: ChartPosition, isSure = false): Ruling | undefined {
    const { goneSince } = this;
    const verdict = this.guard.observe(reading.position, reading.occurredAt, isSure);
    this.dismissed = verdict.type === "misread" ? reading : undefined;
    if (verdict.type === "misread") return undefined;
    this.firstLook = null;
    if (verdict.type === "hold") return undefined;
    if (goneSince !== undefined) this.wasGone = true;
    return this.believe(verdict.release, reading, goneSince);
  }

  onScan(status: ChartWatcherStatus, now: number): Ruling | undefined {
    if (status.lastObservation?.positionOffScreen) this.wasGone = true;
    if (status.positionOpen) this.firstLook = null;
    this.firstLook?.observe(status, now);
    if (this.firstLook?.goneSince !== undefined) this.wasGone = true;
    if (!this.firstLook?.hasStood(this.holdSeconds))
      return this.dismissed
        ? this.takeUpDismissed(this.dismissed, status.lastObservation)
        : this.recognisePosition(status, now);
    // Until then the chart may still have been loading.
    this.leftOpen = undefined;
    return this.stop(now);
  }

  /** Closes the trade once the chart has shown no position for long enough. */
  tick(now: number): Ruling | undefined {
    const release = this.guard.tick(now);
    return release && this.believe(release);
  }

  /** Ends the open trade: now, or as of the moment when its position left the chart. */
  stop(now: number): Ruling | undefined {
    this.dismissed = undefined;
    const release = this.guard.release(this.firstLook?.emptySince ?? now);
    return release && this.believe(release);
  }

  /** A new helper looks at the chart from now on, and knows nothing of the open trade. */
  watcherRestarted(): void {
    // A new price is another trade's only if the position had gone: else it may come from an add that no helper saw.
    this.wasGone = this.goneSince !== undefined;
    const { entryPrice: price } = this;
    if (!this.guard.isHolding())
      this.firstLook ??= new MissedClose({ symbol: this.engine.getActiveSession()?.symbol, price });
  }

  /**
   * A size that was dismissed and still shows is real, such as that of a small position that was added to many times
   * over. One that came while the trade's end was being confirmed is the next trade's. The watcher reports it only once.
   */
  private takeUpDismissed(
    dismissed: ChartPosition,
    { position, observedAt = 0 }: ChartObservation = {},
  ): Ruling | undefined {
    const shownMs = observedAt - dismissed.occurredAt;
    const isSure = !this.guard.isOpen() || (this.goneSince === undefined && shownMs >= SURE_MS);
    return isSure && position === dismissed.position ? this.onPosition(dismissed, true) : undefined;
  }

  /**
   * A position line that scrolled away and came back at the same size sends no reading of its own. Without this
   * look the next add, at its new average price, would pass for another trade.
   */
  private recognisePosition(status: ChartWatcherStatus, now: number): Ruling | undefined {
    const seen = status.lastObservation;
    if (!this.wasGone || !seen?.detected || seen.positionOffScreen || !seen.priceAxisReadable)
      return undefined;
    const symbol = this.engine.getActiveSession()?.symbol;
    const { entryPrice: price, entryPriceTolerance, observedAt: occurredAt = now } = seen;
    const position = status.currentPosition ?? seen.position;
    if (!symbol || price === undefined || entryPriceTolerance === undefined || !position) return undefined;
    const ruling = this.onPosition({ symbol, position, occurredAt, price, entryPriceTolerance });
    // The caller takes in the figures of every scan, also of this one. They must not count twice.
    return ruling && { ...ruling, reading: undefined };
  }

  private believe(
    { position, timestamp }: GuardRelease,
    reading?: ChartPosition,
    goneSince?: number,
  ): Ruling | undefined {
    const symbol = reading?.symbol ?? this.engine.getActiveSession()?.symbol;
    if (!symbol) return undefined;
    const { wasGone: afterAbsence, leftOpen } = this;
    const seen = {
      symbol,
      position,
      price: reading?.price,
      entryPriceTolerance: reading?.entryPriceTolerance,
    };
    const result = this.engine.ingestPosition(
      position === 0 ? { symbol, position, timestamp } : { ...seen, afterAbsence, goneSince, timestamp },
    );
    this.wasGone = false;
    this.firstLook = null;
    this.leftOpen = undefined;
    if (position === 0) return { ...result, reading };
    const earlier = leftOpen ? [leftOpen] : [];
    const mayGoOn = [...earlier, ...(reading?.isNew ? [] : this.left)];
    this.left = [...this.left, ...earlier].filter((each) => each.symbol !== symbol).slice(-MOST_LEFT);
    return { ...result, reading, continues: mayGoOn.find((each) => isSameTrade(each, seen, "unwatched")) };
  }
}
