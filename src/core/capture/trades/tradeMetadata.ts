import type { PnlUnit, ProtectiveLevel } from "#model/clip.ts";
import type { ChartLevels } from "./levelChanges.ts";

/** What the chart last said about one trade. */
export interface TradeMetadata extends ChartLevels {
  pnl?: number;
  pnlUnit?: PnlUnit;
  confidence?: number;
  evidence?: string[];
}

/**
 * A figure that a scan missed stays. Levels that arrive while the trade is live are already steady, so a missing
 * one is gone; the closing reading often shows none, and the trade keeps those it had.
 */
export function mergeMetadata(
  current: TradeMetadata | undefined,
  incoming: TradeMetadata,
  mode: "live" | "closing",
): TradeMetadata {
  const kept = mode === "closing" ? current : undefined;
  return {
    pnl: incoming.pnl ?? current?.pnl,
    pnlUnit: incoming.pnlUnit ?? current?.pnlUnit,
    confidence: incoming.confidence ?? current?.confidence,
    evidence: incoming.evidence ?? current?.evidence,
    takeProfit: incoming.takeProfit ?? kept?.takeProfit,
    stopLoss: incoming.stopLoss ?? kept?.stopLoss,
  };
}

/** Whether nothing that people see has changed. */
export const sameMetadata = (a: TradeMetadata | undefined, b: TradeMetadata): boolean =>
  a?.pnl === b.pnl &&
  a?.pnlUnit === b.pnlUnit &&
  sameLevel(a?.takeProfit, b.takeProfit) &&
  sameLevel(a?.stopLoss, b.stopLoss);

export const sameLevel = (a: ProtectiveLevel | undefined, b: ProtectiveLevel | undefined): boolean =>
  a?.value === b?.value && a?.unit === b?.unit;
