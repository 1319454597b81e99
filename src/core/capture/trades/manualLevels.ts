import { type ProtectiveLevel, type Side, TYPED_LEVEL } from "#model/clip.ts";
import { type Instrument, levelPnl } from "#model/instruments.ts";
import type { ChartLevels } from "./levelStabiliser.ts";

/** Prices the trader typed for the trade that is open. */
export interface ManualLevels {
  /** The price the levels are measured from. */
  entryPrice: number;
  takeProfitPrice?: number;
  stopLossPrice?: number;
}

/** What the typed prices are worth for a position of this direction and size; a level without a price is absent. */
export function manualLevelAmounts(
  instrument: Instrument,
  levels: ManualLevels,
  direction: Side,
  quantity: number,
): ChartLevels {
  const amount = (targetPrice: number | undefined): ProtectiveLevel | undefined => {
    if (targetPrice === undefined) return undefined;
    const worth = levelPnl({
      instrument,
      direction,
      quantity,
      entryPrice: levels.entryPrice,
      targetPrice,
    });
    return worth && { ...worth, text: TYPED_LEVEL };
  };
  return { takeProfit: amount(levels.takeProfitPrice), stopLoss: amount(levels.stopLossPrice) };
}
