import type { PnlUnit } from "#model/clip.ts";
import { classifyInstrument } from "#model/instruments.ts";
import type { PriceAxis } from "./priceAxis.ts";

/**
 * What a position has made follows from its entry and the current price, which the axis shows in a tag. A take-profit's
 * or stop-loss' amount follows from the position's entry, so it would ask for a price that nothing on the chart has.
 */

interface Row {
  size?: number;
  amount: number;
  line: { y: number };
  label: { amount: { unit?: PnlUnit } };
}

const UNITS_OF_A_LOT = 100_000;
/** Dollars, euros and pounds have been worth this much of each other for many years. */
const EXCHANGE_RATES = [0.65, 1.55] as const;
/** Of a level's distance, beyond which its place tells too little about the price. */
const MAX_RATIO = 4;

/** `others` may be its levels, and what else stands on `lines` has tags of its own. */
export function isMadeAtCurrentPrice(
  row: Row,
  others: Row[],
  lines: number[],
  axis: PriceAxis,
  symbol?: string,
): boolean {
  if (!row.size || row.amount === 0) return false;
  const entry = axis.priceAt(row.line.y);
  const play = axis.toleranceAt(row.line.y);
  const free = axis.tags.filter(({ y }) => lines.every((line) => Math.abs(line - y) > axis.textHeight * 0.5));
  const isTagged = (distances: number[], doubt: number) => {
    const [low, high] = [Math.min(...distances) - doubt, Math.max(...distances) + doubt];
    return free.some(
      ({ price }) => price - entry >= low && price - entry <= high && Math.abs(price - entry) > play,
    );
  };
  const levels = others.filter(
    ({ size, label }) =>
      label.amount.unit === row.label.amount.unit &&
      (size === undefined || Math.abs(size) === Math.abs(row.size!)),
  );
  for (const level of levels) {
    const ratio = row.amount / level.amount;
    const distance = axis.priceAt(level.line.y) - entry;
    const isOnItsSide = Math.sign(distance * level.amount) === Math.sign(row.size);
    if (
      isOnItsSide &&
      Math.abs(ratio) <= MAX_RATIO &&
      isTagged([ratio * distance], play * (1 + Math.abs(ratio)))
    )
      return true;
  }
  return worthOfOne(row, entry, symbol).some((worths) =>
    isTagged(
      worths.map((worth) => row.amount / worth / Math.sign(row.size!)),
      play,
    ),
  );
}

/** What a row's position makes when the price rises by one: the ways to count it, each with its bounds. */
function worthOfOne({ size, label }: Row, entry: number, symbol?: string): number[][] {
  const instrument = symbol ? classifyInstrument(symbol) : undefined;
  const { unit } = label.amount;
  switch (unit) {
    case "POINTS":
      return [[1]];
    case "PERCENT":
      return [[100 / entry]];
    case "TICKS":
      return instrument?.kind === "futures" ? [[1 / instrument.contract.tickSize]] : [];
    case "PIPS":
      return instrument?.kind === "forex" ? [[instrument.symbol.endsWith("JPY") ? 100 : 10_000]] : [];
    case undefined:
      return [];
    default: {
      if (!instrument || instrument.kind === "futures-unknown" || !instrument.currency) return [];
      const rates = instrument.currency === unit ? [1] : EXCHANGE_RATES;
      const lots = instrument.kind === "forex" ? [1, UNITS_OF_A_LOT] : [1];
      return lots.map((lot) => rates.map((rate) => rate * lot * instrument.pointValue * Math.abs(size!)));
    }
  }
}
