import type { ChartObservation } from "#contract/capture.ts";
import { isPerContract } from "#model/positionResult.ts";
import type { Held } from "./held.ts";

/**
 * Whether contracts were added to a position that nobody could see meanwhile, and have moved its entry price. That tells
 * what was paid for them, which has to be a price that the market has passed. Where the market has passed the new entry
 * price, too, another position may have been opened there.
 */
export function wasAddedTo(before: Held, now: ChartObservation): boolean {
  const { size, anchor, seen, lost } = before;
  const { position = 0, entryPrice = Number.NaN, entryPriceTolerance = 0 } = now;
  const added = position - size;
  if (added * size <= 0 || seen.currency !== now.currency) return false;
  const { worthOfPoint } = lost ?? {};
  // Only a P&L of nothing tells the last price then: the new entry price. A result of contracts that may still be held
  // would count twice.
  if (worthOfPoint === undefined) return now.pnl !== 0;

  const lastPriceOf = ({ pnl = Number.NaN, currency }: ChartObservation, entry: number, contracts: number) =>
    entry + pnl / (worthOfPoint * (isPerContract(currency) ? Math.sign(contracts) : contracts));
  const { entryPrice: entryBefore = Number.NaN } = anchor;
  const passed = [lastPriceOf(seen, entryBefore, size), lastPriceOf(now, entryPrice, position)];
  const wasPassed = (price: number, leeway: number) =>
    price >= Math.min(...passed) - leeway && price <= Math.max(...passed) + leeway;
  const paid = (entryPrice * position - entryBefore * size) / added;
  return (
    wasPassed(paid, (entryPriceTolerance * (position + size)) / added) &&
    !wasPassed(entryPrice, entryPriceTolerance)
  );
}
