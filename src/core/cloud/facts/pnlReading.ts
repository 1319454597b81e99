import type { PnlReading } from "#contract/service/clips.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { type Currency, isMoney, PNL_UNITS, type PnlUnit } from "#model/pnlUnits.ts";
import { isEstimated } from "#model/positionResult.ts";

const OTHER_THAN_MONEY: Record<Exclude<PnlUnit, Currency>, PnlReading["unit"]> = {
  TICKS: "ticks",
  POINTS: "points",
  PERCENT: "percent",
  PIPS: "unknown",
};

export const serviceUnit = (unit: PnlUnit): PnlReading["unit"] =>
  isMoney(unit) ? "currency" : OTHER_THAN_MONEY[unit];

export function toPnlReading(amount: number | null, local: PnlUnit | undefined, proof: boolean): PnlReading {
  const unit = local ? serviceUnit(local) : "unknown";
  const currency = local && unit === "currency" ? local : null;
  return { amount, unit, currency, proven: proof && amount !== null && unit !== "unknown" };
}

export const toPnl = (clip: ListedClip): PnlReading =>
  toPnlReading(finiteOrNull(clip.pnl), clip.pnlUnit, wasReadFromChart(clip) && !isEstimated(clip));

/** The reading as a clip stores it. An amount in an unknown unit is left out, as it would be taken for dollars. */
export function fromPnlReading(reading: PnlReading | undefined): Pick<ClipRecord, "pnl" | "pnlUnit"> {
  const named = reading?.unit === "currency" ? reading.currency : reading?.unit;
  const pnlUnit = PNL_UNITS.find((unit) => unit === named?.toUpperCase());
  return pnlUnit ? { pnl: reading?.amount ?? undefined, pnlUnit } : {};
}

export const wasReadFromChart = (clip: ListedClip) => clip.detection?.source === "tradingview-position-label";

export const finiteOrNull = (value: number | undefined): number | null =>
  value !== undefined && Number.isFinite(value) ? value : null;
