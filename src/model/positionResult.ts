import type { PositionShare } from "./clip.ts";
import { isMoney, type PnlUnit } from "./pnlUnits.ts";

export const isPerContract = (unit: PnlUnit | undefined): boolean => unit !== undefined && !isMoney(unit);

/** What so many of a position's contracts have made. */
export const shareOf = (whole: PositionShare, quantity: number): PositionShare => ({
  ...whole,
  quantity,
  pnl: isPerContract(whole.unit) ? whole.pnl : (whole.pnl * quantity) / whole.quantity,
});

/** A position that was only hidden goes on near its last result, a new one near zero. */
export const beginsAnew = (before: PositionShare, pnl: number): boolean =>
  Math.abs(pnl) < Math.abs(pnl - before.pnl);
