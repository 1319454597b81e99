import type { ChartWatcherStatus } from "#contract/capture.ts";
import { type GuardRelease, TradeCloseGuard } from "./closeGuard.ts";
import { MissedClose } from "./missedClose.ts";
import type { ChartPosition } from "./readings.ts";
import { TradeEngine, type TradeEngineResult } from "./tradeEngine.ts";

/** What a believed reading did. */
export interface Ruling extends TradeEngineResult {
  reading?: ChartPosition;
}

/** Decides which of the chart's readings are believed, and what they do to the trade. */
export class TradeDesk {
  private readonly engine = new TradeEngine();
  private readonly guard: TradeCloseGuard;
  /** The position was really gone from the chart since the last reading that showed one. */
  private absence: { since?: number } | null = null;
  /** Dismissed as a misread while the open trade's end was being confirmed. */
  private dismissed?: ChartPosition;
  private missedClose: MissedClose | null = null;
  /** A new watcher tells of a position, but never that there is none. */
  private readonly emptyChart = new MissedClose(undefined);
  /** The chart was without a position since this desk first looked, or stopped a trade that was still on it. */
  wasFlat = false;

  constructor(
    private readonly holdSeconds: number,
    onMisread: (message: string) => void,
  ) {
    this.guard = new TradeCloseGuard(holdSeconds, onMisread);
  }

  /** When the position left the chart, while its close is not confirmed yet. */
  get goneSince(): number | undefined {
    return this.guard.heldSince ?? this.missedClose?.goneSince;
  }

  /** The price the open trade stands at now. */
  get entryPrice(): number | undefined {
    return this.engine.getObservedEntryPrice();
  }

  remainingHoldSeconds(now: number): number | undefined {
    return this.guard.remainingSeconds(now);
  }

  onPosition(reading: ChartPosition): Ruling | undefined {
    // Any other reading may be of the next trade.
    if (reading.position === 0) this.engine.nameTrade(reading.symbol);
    const since = this.guard.heldSince;
    const verdict = this.guard.observe(reading.position, reading.occurredAt);
    this.dismissed = verdict.type === "misread" && since !== undefined ? reading : undefined;
    if (verdict.type === "misread") return undefined;
    this.missedClose = null;
    if (verdict.type === "hold") return undefined;
    if (since !== undefined) this.absence = { since };
    return this.believe(verdict.release, reading);
  }

  onScan(status: ChartWatcherStatus, now: number): Ruling | undefined {
    if (status.lastObservation?.positionOffScreen) this.absence ??= {};
    this.emptyChart.observe(status, now);
    if (this.emptyChart.goneSince !== undefined) this.wasFlat = true;
    if (status.positionOpen) this.missedClose = null;
    this.missedClose?.observe(status, now);
    const since = this.missedClose?.goneSince;
    if (since !== undefined) this.absence = { since };
    return this.missedClose?.hasStood(this.holdSeconds)
      ? this.stop(now)
      : (this.takeUpDismissed(status) ?? this.recognisePosition(status, now));
  }

  /** Closes the trade once a held flat has stood long enough. */
  tick(now: number): Ruling | undefined {
    const release = this.guard.tick(now);
    return release && this.believe(release);
  }

  /** Ends the open trade, as of the moment its position went if it has. */
  stop(now: number): Ruling | undefined {
    const { goneSince } = this;
    this.dismissed = undefined;
    const release = this.guard.release(goneSince ?? now);
    const ruling = release && this.believe(release);
    if (ruling) this.wasFlat = goneSince !== undefined;
    return ruling;
  }

  /** A new helper looks at the chart from now on, and knows nothing of the open trade. */
  watcherRestarted(): void {
    this.absence = null;
    if (this.guard.isOpen() && !this.guard.isHolding()) this.missedClose ??= new MissedClose(this.entryPrice);
  }

  /** The trade has ended, and the chart still shows the size: it was the next trade's, which is told only once. */
  private takeUpDismissed({ currentPosition }: ChartWatcherStatus): Ruling | undefined {
    const { dismissed } = this;
    return dismissed && !this.guard.isOpen() && currentPosition === dismissed.position
      ? this.onPosition(dismissed)
      : undefined;
  }

  /**
   * A position line that scrolled away and came back at the same size sends no reading of its own. Without this
   * look the next add, at its new average price, would pass for another trade.
   */
  private recognisePosition(status: ChartWatcherStatus, now: number): Ruling | undefined {
    const seen = status.lastObservation;
    if (!this.absence || !seen?.detected || seen.positionOffScreen || !seen.priceAxisReadable)
      return undefined;
    const symbol = this.engine.getActiveSession()?.symbol;
    const { entryPrice: price, entryPriceTolerance, observedAt: occurredAt = now } = seen;
    const position = status.currentPosition ?? seen.position;
    if (!symbol || price === undefined || entryPriceTolerance === undefined || !position) return undefined;
    const ruling = this.onPosition({ symbol, position, occurredAt, price, entryPriceTolerance });
    // The scan's figures are taken as those of any scan, and must not count twice.
    return ruling && { ...ruling, reading: undefined };
  }

  private believe({ position, timestamp }: GuardRelease, reading?: ChartPosition): Ruling | undefined {
    const symbol = reading?.symbol ?? this.engine.getActiveSession()?.symbol;
    if (!symbol) return undefined;
    const whereItStands = position !== 0 && {
      price: reading?.price,
      entryPriceTolerance: reading?.entryPriceTolerance,
      afterAbsence: this.absence !== null,
      absentSince: this.absence?.since,
    };
    this.absence = this.missedClose = null;
    const result = this.engine.ingestPosition({ symbol, position, timestamp, ...whereItStands });
    if (position === 0 || result.closedSessions.length > 0) this.wasFlat = true;
    return { ...result, reading };
  }
}
