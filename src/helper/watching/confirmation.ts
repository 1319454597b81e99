import type { ChartObservation } from "#contract/capture.ts";
import { NO_SYMBOL } from "#model/trade.ts";
import type { Anchor } from "../reader/heldPosition.ts";
import type { Scan } from "../reader/readChart.ts";

export const CONFIRMATIONS = { open: 2, change: 2, close: 4 };
/** So often a position's place was seen empty by whoever then turns to another chart. */
const LEFT_FLAT = 2;

/** The "position" event. */
interface PositionReading
  extends Pick<
    ChartObservation,
    "entryPriceTolerance" | "pnl" | "currency" | "confidence" | "takeProfit" | "stopLoss"
  > {
  symbol: string;
  position: number;
  /** When the chart first showed it. */
  occurredAt: number;
  price?: number;
}

export interface Verdict {
  /** Without a position that is not believed yet. */
  observation: ChartObservation;
  reading?: PositionReading;
}

/** Believes a position, a change of its size or its end only once enough scans agree. */
export class Confirmation {
  held: { size: number; anchor: Anchor; seen: ChartObservation } | undefined;
  private pending:
    | { size: number; symbol?: string; since: number; scans: number; first: ChartObservation }
    | undefined;

  /** A size waits for the scan that agrees with it. */
  get isInDoubt(): boolean {
    return this.pending !== undefined && this.pending.size !== 0;
  }

  /** The chart shows no position, believed or not. */
  get isFlat(): boolean {
    return (this.pending ?? this.held ?? { size: 0 }).size === 0;
  }

  /** When the chart first showed what is not believed yet. */
  get pendingSince(): number | undefined {
    return this.pending?.since;
  }

  judge(scan: Scan, at: number): Verdict {
    const { held } = this;
    const { observation, anchor } = scan;
    const size = anchor ? observation.position : scan.isGone || this.wasLeftFlat(scan) ? 0 : undefined;
    if (size === undefined || size === (held?.size ?? 0)) {
      // A scan that cannot tell says nothing against an end, but an open is not pieced together from glimpses.
      if (size !== undefined || this.isInDoubt) this.pending = undefined;
      if (held && anchor) this.hold(held.size, anchor, observation);
      return { observation };
    }

    const before = this.pending?.size === size && mayBeOne(this.pending, anchor) ? this.pending : undefined;
    const since = before?.since ?? at;
    const first = before?.first ?? observation;
    const scans = (before?.scans ?? 0) + 1;
    const symbol = held?.anchor.symbol ?? anchor?.symbol ?? before?.symbol;
    this.pending = { size, symbol, since, scans, first };
    if (scans < CONFIRMATIONS[size === 0 ? "close" : held ? "change" : "open"])
      return { observation: held && size !== 0 ? withoutPosition(observation) : observation };

    this.pending = undefined;
    const common = { symbol: symbol ?? NO_SYMBOL, position: size, occurredAt: since };
    if (!anchor) {
      this.held = undefined;
      return { observation, reading: { ...common, pnl: held?.seen.pnl, currency: held?.seen.currency } };
    }
    this.hold(size, { ...anchor, symbol }, observation);
    const { entryPrice: price, entryPriceTolerance, confidence, takeProfit, stopLoss } = observation;
    // It has moved since then.
    const { pnl, currency } = first;
    return {
      observation,
      reading: { ...common, price, entryPriceTolerance, pnl, currency, confidence, takeProfit, stopLoss },
    };
  }

  /** The trader has gone on to the next instrument before four scans could agree that the last trade is over. */
  private wasLeftFlat({ symbol }: Scan): boolean {
    const { held, pending } = this;
    const isElsewhere =
      symbol !== undefined && held?.anchor.symbol !== undefined && symbol !== held.anchor.symbol;
    return isElsewhere && pending?.size === 0 && pending.scans >= LEFT_FLAT;
  }

  private hold(size: number, anchor: Anchor, seen: ChartObservation): void {
    const before = this.held?.anchor;
    const entryPrice = anchor.entryPrice ?? (size === this.held?.size ? before?.entryPrice : undefined);
    this.held = { size, seen, anchor: { ...anchor, entryPrice, symbol: before?.symbol ?? anchor.symbol } };
  }
}

/** Charts of other symbols are ignored from the open on, so one misread symbol would hide the trade's end. */
const mayBeOne = (a: { symbol?: string }, b?: { symbol?: string }): boolean =>
  !a.symbol || !b?.symbol || a.symbol === b.symbol;

/** The core would take the figures of another size for those of the open trade. */
function withoutPosition(observation: ChartObservation): ChartObservation {
  const {
    pnl: _pnl,
    currency: _currency,
    entryPrice: _price,
    takeProfit: _target,
    stopLoss: _stop,
    ...rest
  } = observation;
  return { ...rest, detected: false };
}
