import type { PnlReading } from "#contract/service/clips.ts";
import { type ClipRecord, PNL_UNITS, type PnlUnit } from "#model/clip.ts";

export const SERVICE_UNITS: Record<PnlUnit, PnlReading["unit"]> = {
  USD: "currency",
  EUR: "currency",
  GBP: "currency",
  TICKS: "ticks",
  POINTS: "points",
  PERCENT: "percent",
  PIPS: "unknown",
};

export function toPnlReading(amount: number | null, local: PnlUnit | undefined, proof: boolean): PnlReading {
  const unit = local ? SERVICE_UNITS[local] : "unknown";
  const currency = local && unit === "currency" ? local : null;
  return { amount, unit, currency, proven: proof && amount !== null && unit !== "unknown" };
}

export const toPnl = (clip: ClipRecord): PnlReading =>
  toPnlReading(finiteOrNull(clip.pnl), clip.pnlUnit, wasReadFromChart(clip));

/** Nothing for an amount of no known unit, which would pass for dollars. */
export function fromPnlReading(reading: PnlReading | undefined): Pick<ClipRecord, "pnl" | "pnlUnit"> {
  const named = reading?.unit === "currency" ? reading.currency : reading?.unit;
  const pnlUnit = PNL_UNITS.find((unit) => unit === named?.toUpperCase());
  return pnlUnit ? { pnl: reading?.amount ?? undefined, pnlUnit } : {};
}

export const wasReadFromChart = (clip: ClipRecord) => clip.detection?.source === "tradingview-position-label";

export const finiteOrNull = (value: number | undefined): number | null =>
  value !== undefined && Number.isFinite(value) ? value : null;
