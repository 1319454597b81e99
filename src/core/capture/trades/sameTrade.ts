import { NO_SYMBOL } from "#model/trade.ts";

/** A position as the chart shows it. */
export interface Sighting {
  symbol: string;
  /** Signed size. */
  position: number;
  /** Where its line stands: its average entry price. */
  price?: number | null;
  /** How far that price may be off. */
  entryPriceTolerance?: number | null;
}

/**
 * What lies between two sightings. "gone": the chart was without the position, but too briefly to end the trade.
 * "unwatched": nobody looked at the chart, perhaps for days.
 */
type Between = "in sight" | "gone" | "unwatched";

/** Whether the chart still shows the trade that it showed before. Whoever needs to know that asks here. */
export function isSameTrade(before: Sighting, now: Sighting, between: Between): boolean {
  const hasTurned = before.position > 0 !== now.position > 0;
  const isRenamed = before.symbol !== now.symbol && before.symbol !== NO_SYMBOL && now.symbol !== NO_SYMBOL;
  // A price that was not measured proves neither that the position's line has moved nor that it has stayed.
  const distance = Math.abs((now.price ?? Number.NaN) - (before.price ?? Number.NaN));
  const tolerance = Math.max(before.entryPriceTolerance ?? Number.NaN, now.entryPriceTolerance ?? Number.NaN);
  const [hasMoved, hasStayed] = [distance > tolerance, distance <= tolerance];
  switch (between) {
    // Adding to a position moves its average entry, and with it the line on the chart.
    case "in sight":
      return true;
    case "gone":
      if (isOtherInstrument(before, now)) return false;
      return isRenamed ? !hasMoved && before.position === now.position : !hasMoved || hasTurned;
    case "unwatched":
      return hasStayed && !hasTurned && !isRenamed;
  }
}

/** One other letter may be misread. ES and MES have the same prices, and are two instruments. */
export function isOtherInstrument(
  { symbol: before }: Pick<Sighting, "symbol">,
  { symbol: now }: Pick<Sighting, "symbol">,
): boolean {
  const misread = [...before].filter((letter, index) => letter !== now[index]).length;
  return before !== NO_SYMBOL && now !== NO_SYMBOL && (misread > 1 || before.length !== now.length);
}
