import type { PnlUnit } from "#model/clip.ts";
import { classifyInstrument } from "#model/instruments.ts";
import type { PriceAxis } from "./priceAxis.ts";

/**
 * What a position has made follows from its entry and the current price, which has a tag on the axis. The amount of a
 * take-profit or stop-loss follows from its own price and the position's entry, and so asks for a price without a tag.
 */

interface Row {
  size?: number;
  amount: number;
  line: { y: number };
  label: { amount: { unit?: PnlUnit; text: string } };
}

/** How far the price has come from the entry, if the row is a position. */
interface Move {
  low: number;
  high: number;
}

/** No one trades so many lots; it is the number of units. */
const LEAST_UNITS = 1000;
const UNITS_OF_A_LOT = 100_000;
/** In dollars, for many years within an eighth. */
const WORTH = { USD: 1, EUR: 1.1, GBP: 1.28 };
const [LEAST_RATE, HIGHEST_RATE] = [0.88, 1.13];
/** In heights of its text. */
const TAG_HEIGHT = 2.2;
/** Of the price's way to that of a level, beyond which the level's place tells too little. */
const MAX_RATIO = 4;

/**
 * `others` may be its levels, and whatever stands on `lines` has tags of its own. Nothing where the amount cannot be
 * converted, or no tag may be that of the price.
 */
export function isMadeAtCurrentPrice(
  row: Row,
  others: Row[],
  lines: number[],
  axis: PriceAxis,
  symbol?: string,
): boolean | undefined {
  const { y } = row.line;
  const entry = axis.priceAt(y);
  const heightsTo = (place: number) => Math.abs(place - y) / axis.textHeight;
  const neighbours = lines.filter((line) => line !== y);
  const ways = axis.tags
    .filter((tag) => heightsTo(axis.yOf(tag.price)) > TAG_HEIGHT)
    .filter((tag) => neighbours.every((line) => Math.abs(line - tag.y) > axis.textHeight * 0.5))
    .map(({ price }) => price - entry);
  const { byWorth, byLevels } = movesOf(row, others, axis, symbol);
  // It may as well be the level of what stands there.
  const isLevelOfOther = ({ low, high }: Move) =>
    neighbours.map((line) => entry - axis.priceAt(line)).some((way) => way >= low && way <= high);
  // The position's own tag hides that of the price, and a level so near to its entry would have the position beside it.
  const isFresh = ({ low, high }: Move) =>
    [low, high].every((way) => heightsTo(axis.yOf(entry + way)) < TAG_HEIGHT) &&
    neighbours.every((line) => heightsTo(line) > TAG_HEIGHT * 2);
  const moves = [...byWorth, ...byLevels];
  if (byWorth.some(isFresh)) return true;
  if (ways.length === 0 || moves.length === 0) return undefined;
  return moves.some(
    (move) => ways.some((way) => way >= move.low && way <= move.high) && !isLevelOfOther(move),
  );
}

function movesOf(
  row: Row,
  others: Row[],
  axis: PriceAxis,
  symbol?: string,
): Record<"byWorth" | "byLevels", Move[]> {
  const { size, amount, label, line } = row;
  if (!size) return { byWorth: [], byLevels: [] };
  const entry = axis.priceAt(line.y);
  const play = axis.toleranceAt(line.y);
  const levels = others
    .filter((level) => level.label.amount.unit === label.amount.unit)
    .filter((level) => level.size === undefined || Math.abs(level.size) === Math.abs(size))
    .map((level) => ({ amount: level.amount, distance: axis.priceAt(level.line.y) - entry }));

  const decimals = /[.,](\d{1,2})(?!\d)/.exec(label.amount.text)?.[1]?.length ?? 0;
  const byWorth = worthsOfOne(row, entry, symbol)
    .map((worths) => worths.map((worth) => worth * Math.sign(size)))
    .filter((worths) =>
      levels.every(({ amount: made, distance }) => {
        const isBeyond = (worth: number, doubt: number) => made / worth > distance + doubt;
        const doubt = play * 3;
        return (
          worths.some((worth) => !isBeyond(worth, doubt)) && worths.some((worth) => isBeyond(worth, -doubt))
        );
      }),
    )
    .map((worths) => {
      const moves = worths.map((worth) => amount / worth);
      const doubt = play + (0.5 * 0.1 ** decimals) / Math.abs(worths[0]!);
      return { low: Math.min(...moves) - doubt, high: Math.max(...moves) + doubt };
    });
  const byLevels = levels.map((level) => {
    const ratio = amount / level.amount;
    const isItsLevel = Math.sign(level.distance * level.amount) === Math.sign(size);
    const doubt = isItsLevel && Math.abs(ratio) <= MAX_RATIO ? play * (1 + Math.abs(ratio)) : Number.NaN;
    return { low: ratio * level.distance - doubt, high: ratio * level.distance + doubt };
  });
  const shared = {
    low: Math.max(...byLevels.map(({ low }) => low)),
    high: Math.min(...byLevels.map(({ high }) => high)),
  };
  return { byWorth, byLevels: levels.length > 0 ? [shared] : [] };
}

/** What a position of this size makes when the price rises by one: each way to count it, with its bounds. */
function worthsOfOne({ size, label }: Row, entry: number, symbol?: string): number[][] {
  const instrument = symbol ? classifyInstrument(symbol) : undefined;
  const { unit } = label.amount;
  if (unit === "POINTS") return [[1]];
  if (unit === "PERCENT") return [[100 / entry]];
  if (unit === "TICKS") return instrument?.kind === "futures" ? [[1 / instrument.contract.tickSize]] : [];
  if (unit === "PIPS")
    return instrument?.kind === "forex" ? [[instrument.symbol.endsWith("JPY") ? 100 : 10_000]] : [];
  if (!unit || !instrument || instrument.kind === "futures-unknown" || !instrument.currency) return [];
  const isInLots = instrument.kind === "forex" && Math.abs(size!) < LEAST_UNITS;
  const worth = Math.abs(size!) * instrument.pointValue * (isInLots ? UNITS_OF_A_LOT : 1);
  if (instrument.currency === unit) return [[worth]];
  const converted = (worth * WORTH[instrument.currency]) / WORTH[unit];
  return [[worth], [converted * LEAST_RATE, converted * HIGHEST_RATE]];
}
