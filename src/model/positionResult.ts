import type { ClipRecord, PositionShare } from "./clip.ts";
import { isMoney, type PnlUnit } from "./pnlUnits.ts";

/** Stored with a clip whose result was not read in full. All versions know it by these very words, which never change. */
export const ESTIMATE_EVIDENCE =
  "The result is estimated: what a part of the position had made could not be read before it was closed.";

export const isEstimated = ({ merge, detection }: Pick<ClipRecord, "merge" | "detection">): boolean =>
  merge
    ? merge.parts.some((part) => part.isEstimated)
    : (detection?.evidence?.includes(ESTIMATE_EVIDENCE) ?? false);

export const isPerContract = (unit: PnlUnit | undefined): boolean => unit !== undefined && !isMoney(unit);

/** What so many of a position's contracts have made. */
export const shareOf = (whole: PositionShare, quantity: number): PositionShare => ({
  ...whole,
  quantity,
  pnl: isPerContract(whole.unit) ? whole.pnl : (whole.pnl * quantity) / whole.quantity,
});

/**
 * How many times nearer the P&L is to zero than to what the position was worth before: one that was only hidden goes on
 * near its last result, a new one near zero.
 */
export const newness = (before: PositionShare, pnl: number): number =>
  Math.abs(pnl - before.pnl) / Math.abs(pnl) || 0;
