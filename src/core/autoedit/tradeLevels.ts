import { levelsInForce, type ShownMoment } from "#model/captions/shownMoment.ts";
import type { ClipRecord, ProtectiveLevel, Side } from "#model/clip.ts";
import { classifyInstrument, type Instrument } from "#model/instruments.ts";
import { isMoney } from "#model/pnlUnits.ts";
import type { MarketBar } from "./barsCache.ts";

/** A trade's entry, target and stop as prices. The chart shows the last two as amounts; what the trader typed wins. */

export interface TradeLevels {
  entryPrice?: number;
  takeProfitPrice?: number;
  stopLossPrice?: number;
}

export type TradeLevelsClip = Pick<
  ClipRecord,
  "symbol" | "side" | "quantity" | "openedAt" | "levels" | "takeProfit" | "stopLoss"
>;

const PIP = 0.0001;
const JPY_PIP = 0.01;

export function resolveTradeLevels(clip: TradeLevelsClip, bars?: readonly MarketBar[]): TradeLevels {
  const instrument = classifyInstrument(clip.symbol);
  const typed = clip.levels?.source === "manual" ? defined(clip.levels) : {};
  if (instrument.kind === "futures-unknown") return typed;

  const entryPrice = typed.entryPrice ?? entryPriceFromBars(bars, Date.parse(clip.openedAt));
  if (!isPrice(entryPrice)) return typed;
  const priceOf = (level: ProtectiveLevel | undefined) =>
    levelPrice(level, instrument, clip.side, clip.quantity, entryPrice);
  return defined({
    entryPrice,
    takeProfitPrice: typed.takeProfitPrice ?? priceOf(clip.takeProfit),
    stopLossPrice: isInProfit(clip.stopLoss) ? undefined : (typed.stopLossPrice ?? priceOf(clip.stopLoss)),
  });
}

export interface ProfitLevels {
  takeProfit?: number;
  stopLoss?: number;
}

/**
 * The levels at a second of the recording, as amounts of profit. One in another unit than the P&L readings cannot be
 * compared, and is left out.
 */
export function profitLevelsAt(clip: ShownMoment["clip"], second: number): ProfitLevels {
  const unit = clip.pnlTimeline?.[0]?.unit;
  const { takeProfit, stopLoss } = levelsInForce({ clip, at: second });
  const amountOf = (level: ProtectiveLevel | undefined) => (level?.unit === unit ? level?.value : undefined);
  return {
    takeProfit: amountOf(takeProfit),
    stopLoss: isInProfit(stopLoss) ? undefined : amountOf(stopLoss),
  };
}

/** Price had passed such a stop before it was moved there, so coming near it from the entry says nothing. */
const isInProfit = (stop: ProtectiveLevel | undefined): boolean => stop !== undefined && stop.value > 0;

const isPrice = (value: number | undefined): value is number => Number.isFinite(value);

function defined({ entryPrice, takeProfitPrice, stopLossPrice }: TradeLevels): TradeLevels {
  return {
    ...(isPrice(entryPrice) && { entryPrice }),
    ...(isPrice(takeProfitPrice) && { takeProfitPrice }),
    ...(isPrice(stopLossPrice) && { stopLossPrice }),
  };
}

/** The close of the first bar that starts at or after the opening. */
function entryPriceFromBars(bars: readonly MarketBar[] | undefined, openedAtMs: number): number | undefined {
  return bars?.find((bar) => bar.t >= openedAtMs && Number.isFinite(bar.t) && Number.isFinite(bar.c))?.c;
}

function levelPrice(
  level: ProtectiveLevel | undefined,
  instrument: Instrument,
  side: Side,
  quantity: number,
  entryPrice: number,
): number | undefined {
  const distance = level && priceDelta(level, instrument, quantity, entryPrice);
  return distance === undefined ? undefined : entryPrice + (side === "short" ? -distance : distance);
}

/** Positive amounts lie on the profitable side of the entry. */
function priceDelta(
  { value, unit }: ProtectiveLevel,
  instrument: Instrument,
  quantity: number,
  entryPrice: number,
): number | undefined {
  if (!Number.isFinite(value)) return undefined;
  if (isMoney(unit)) {
    const worth = (instrument.kind === "futures" ? instrument.pointValue : 1) * quantity;
    return worth > 0 ? value / worth : undefined;
  }
  switch (unit) {
    case "POINTS":
      return value;
    case "TICKS":
      return instrument.kind === "futures" ? value * instrument.contract.tickSize : undefined;
    case "PERCENT":
      return (entryPrice * value) / 100;
    case "PIPS":
      return value * (instrument.kind === "forex" && instrument.symbol.endsWith("JPY") ? JPY_PIP : PIP);
  }
}
