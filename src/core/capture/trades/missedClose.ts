import type { ChartObservation, ChartWatcherStatus } from "#contract/capture.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import { isOtherInstrument, type Sighting } from "./sameTrade.ts";

/** The helper's own watcher wants as many before it reports that a position is gone. */
const EMPTY_SCANS_FOR_ABSENCE = 4;

/**
 * A restarted watcher never reports the end of a position that it has not yet seen. Until it has, its scans are
 * looked at here.
 */
export class MissedClose {
  private firstEmptyAt = 0;
  private lastEmptyAt = 0;
  private emptyScans = 0;

  constructor(private readonly sought: Partial<Pick<Sighting, "symbol" | "price">> = {}) {}

  observe({ phase, positionOpen, lastObservation: seen }: ChartWatcherStatus, now: number): void {
    if (seen?.detected || seen?.positionLinePresent || seen?.positionOffScreen) this.emptyScans = 0;
    // A scan that failed, or could not see where the position would be, shows neither it nor its absence.
    else if (seen && this.wouldShow(seen) && phase === "watching" && !positionOpen) {
      this.lastEmptyAt = seen.observedAt ?? now;
      if (this.emptyScans === 0) this.firstEmptyAt = this.lastEmptyAt;
      this.emptyScans += 1;
    }
  }

  /** When the position's absence began, even if only a single scan has shown it so far. */
  get emptySince(): number | undefined {
    return this.emptyScans > 0 ? this.firstEmptyAt : undefined;
  }

  /** The same, but only once so many scans agree that the reader cannot just have missed the position's label. */
  get goneSince(): number | undefined {
    return this.emptyScans >= EMPTY_SCANS_FOR_ABSENCE ? this.firstEmptyAt : undefined;
  }

  hasStood(seconds: number): boolean {
    return this.goneSince !== undefined && this.lastEmptyAt - this.goneSince >= seconds * 1000;
  }

  /**
   * Whether an open position would be in sight. The new watcher knows neither its instrument nor its entry price, so it
   * cannot tell that this is another chart, or scrolled away from it.
   */
  private wouldShow({
    symbol: shown = NO_SYMBOL,
    priceAxisReadable,
    visiblePriceLow = -Infinity,
    visiblePriceHigh = Infinity,
  }: ChartObservation): boolean {
    const { symbol = NO_SYMBOL, price } = this.sought;
    return (
      priceAxisReadable !== false &&
      !isOtherInstrument({ symbol }, { symbol: shown }) &&
      (typeof price !== "number" || (price > visiblePriceLow && price < visiblePriceHigh))
    );
  }
}
