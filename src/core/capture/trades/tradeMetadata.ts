import type { PnlUnit, ProtectiveLevel } from "#model/clip.ts";
import type { ChartLevels } from "./levelStabiliser.ts";

/** What the chart last said about one trade. */
export interface TradeMetadata extends ChartLevels {
  pnl?: number;
  pnlUnit?: PnlUnit;
  confidence?: number;
  evidence?: string[];
}

/** A figure that a scan missed stays. */
export const mergeMetadata = (current: TradeMetadata, seen: TradeMetadata): TradeMetadata => ({
  ...current,
  pnl: seen.pnl ?? current.pnl,
  pnlUnit: seen.pnlUnit ?? current.pnlUnit,
  confidence: seen.confidence ?? current.confidence,
  evidence: seen.evidence ?? current.evidence,
});

/** Whether nothing that people see has changed. */
export const sameMetadata = (a: TradeMetadata, b: TradeMetadata): boolean =>
  a.pnl === b.pnl &&
  a.pnlUnit === b.pnlUnit &&
  sameLevel(a.takeProfit, b.takeProfit) &&
  sameLevel(a.stopLoss, b.stopLoss);

export const sameLevel = (a: ProtectiveLevel | undefined, b: ProtectiveLevel | undefined): boolean =>
  a?.value === b?.value && a?.unit === b?.unit;
