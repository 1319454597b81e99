import { findFuturesContract, pointValue } from "#model/futuresContracts.ts";
import { classifyInstrument } from "#model/instruments.ts";
import { type Currency, isMoney, type PnlUnit } from "#model/pnlUnits.ts";
import { type PriceAxis, stepsInOne } from "../axis/priceAxis.ts";

/**
 * Tells a position from its take-profit and stop-loss by their amounts. What a position has made follows from its entry
 * and the current price, which has a tag on the axis. The amount of a level follows from the position's entry and the
 * level's own price: if the level were the position, the current price would have to be one that has no tag.
 */

interface Row {
  size?: number;
  namesPrice?: boolean;
  amount: number;
  line: { y: number };
  label: { amount: { unit?: PnlUnit; text: string } };
}

interface Range {
  low: number;
  high: number;
}

/** From this size on it counts units: nobody trades so many lots. */
const LEAST_UNITS = 1000;
const UNITS_OF_A_LOT = 100_000;
const OUNCES_OF_A_LOT = 100;
/** What each is worth in dollars. For many years the rates have stayed within an eighth of these. */
const DOLLARS: Record<Currency, number> = { USD: 1, EUR: 1.1, GBP: 1.28 };
const [LEAST_RATE, HIGHEST_RATE] = [0.88, 1.13];
/** In heights of its text. */
const TAG_HEIGHT = 2.2;

/**
 * How many amounts say that a row is the position: its own, and those of its levels among the `others`. -1 when its
 * amount belongs to a price that has no tag on the axis. The tags at `lines` belong to other rows, some of them hidden
 * by a panel.
 */
export function evidenceFor(
  row: Row,
  others: Row[],
  lines: { read: number[]; hidden: number[] },
  axis: PriceAxis,
  symbol?: string,
): number {
  const { size, amount, namesPrice } = row;
  if (!size) return 0;
  const { y } = row.line;
  const entry = axis.priceAt(y);
  const play = axis.toleranceAt(y);
  const neighbours = lines.read.filter((line) => line !== y);
  const toTags = axis.tags
    .filter((tag) => neighbours.every((line) => Math.abs(line - tag.y) > axis.textHeight * 0.25))
    .map(({ price }) => price - entry);
  const ways = toTags.filter((way) => Math.abs(way) > play);

  const measured = others.filter((other) => isLevelOf(other, row, axis, symbol)).length;
  const worths = [...worthsOfOne(row, axis, symbol), ...worthsByLevels(row, others, axis)];
  const moves = movesFor(row, row, axis, worths);
  // A row on the last price's line that names a price is the notification of a trade.
  if (namesPrice && ways.length === 0 && axis.tags.length > 0 && moves.length > 0) return measured || -1;
  // In a fresh trade the price is still so near that the position's own tag may hide the price's. A level so near to
  // its entry would have the position's row beside it.
  const heightsTo = (place: number) => Math.abs(place - y) / axis.textHeight;
  const [move] = moves;
  const isFresh =
    move !== undefined &&
    [move.low, move.high].every((way) => heightsTo(axis.yOf(entry + way)) < TAG_HEIGHT) &&
    neighbours.every((line) => heightsTo(line) > TAG_HEIGHT * 2);
  // Only tags further away speak against that, unless the price has one of two at the row: then they are indicators'. A tag
  // beside the row may be the position's own, where the line that was taken for the row's is really the last price's.
  const isAway = ways.length > 0 && ways.every((way) => heightsTo(axis.yOf(entry + way)) > TAG_HEIGHT);
  const isHere = toTags.length - ways.length > 1;
  if (isFresh && (isHere || !isAway)) return measured + 1;
  if (ways.length === 0) return measured;
  const isContradicted =
    ways.every((way) => way * size * amount < 0) ||
    (moves.length > 0 && !ways.some((way) => fits(way, moves)));
  if (isContradicted) return measured || -1;
  // The row may as well be a level of a position that stands at one of the other lines.
  const distances = [...neighbours, ...lines.hidden].map((line) => entry - axis.priceAt(line));
  const isAmbiguous = distances.some((distance) => fits(distance, moves) || fits(-distance, moves));
  return moves.length === 0 || isAmbiguous || ways.length > 1 ? measured : measured + 1;
}

/** Whether an amount is what the position makes from its own line to that of the amount. */
export function isLevelOf(level: Row, position: Row, axis: PriceAxis, symbol?: string): boolean {
  const way = axis.priceAt(level.line.y) - axis.priceAt(position.line.y);
  const moves = movesFor(level, position, axis, worthsOfOne(position, axis, symbol));
  return mayBeLevelOf(level, position) && fits(way, moves);
}

const mayBeLevelOf = ({ size, label }: Row, position: Row): boolean =>
  label.amount.unit === position.label.amount.unit &&
  (size === undefined || Math.abs(size) === Math.abs(position.size ?? 0));

/** How far the price has to go from the position's entry for an amount, each way to count it. */
function movesFor({ amount, label }: Row, position: Row, axis: PriceAxis, worths: Range[]): Range[] {
  const decimals = /[.,](\d{1,2}|\d{4,})(?!\d)/.exec(label.amount.text)?.[1]?.length ?? 0;
  return worths.map(({ low, high }) => {
    const ends = [amount / low, amount / high].map((way) => way * Math.sign(position.size!));
    const doubt = axis.toleranceAt(position.line.y) + (0.5 * 0.1 ** decimals) / low;
    return { low: Math.min(...ends) - doubt, high: Math.max(...ends) + doubt };
  });
}

const fits = (way: number, moves: Range[]): boolean =>
  moves.some(({ low, high }) => way >= low && way <= high);

/** What its levels say that a position makes when the price rises or falls by one. */
function worthsByLevels(position: Row, others: Row[], axis: PriceAxis): Range[] {
  const { size, line } = position;
  const doubt = axis.toleranceAt(line.y);
  const levels = others.filter((other) => mayBeLevelOf(other, position));
  return levels.flatMap((level) => {
    const distance = (axis.priceAt(level.line.y) - axis.priceAt(line.y)) * Math.sign(size! * level.amount);
    const worthFrom = (way: number) => Math.abs(level.amount) / way;
    return distance > doubt ? { low: worthFrom(distance + doubt), high: worthFrom(distance - doubt) } : [];
  });
}

/** What a position of this size makes when the price rises by one: each way to count it. */
function worthsOfOne({ size, label, line }: Row, axis: PriceAxis, symbol?: string): Range[] {
  const entry = axis.priceAt(line.y);
  const exactly = (worth: number) => [{ low: worth, high: worth }];
  const instrument = symbol ? classifyInstrument(symbol) : undefined;
  const { unit } = label.amount;
  if (unit === "PERCENT") return exactly(100 / entry);
  if (unit === "POINTS") return [...exactly(1), ...exactly(stepsInOne(axis))];
  // Where it is not known, a tick may be several steps of the last digit.
  if (unit === "TICKS")
    return instrument?.kind === "futures"
      ? exactly(1 / instrument.contract.tickSize)
      : [1, 5, 10].flatMap((each) => exactly(stepsInOne(axis) / each));
  if (unit === "PIPS")
    return instrument?.kind === "forex" ? exactly(instrument.symbol.endsWith("JPY") ? 100 : 10_000) : [];
  if (!unit || !isMoney(unit) || !instrument || instrument.kind === "futures-unknown") return [];

  const inMoney = (worth: number, currency: string) => {
    if (currency === unit) return exactly(worth);
    if (!isMoney(currency)) return [];
    const converted = (worth * DOLLARS[currency]) / DOLLARS[unit];
    return [{ low: converted * LEAST_RATE, high: converted * HIGHEST_RATE }];
  };
  const units = Math.abs(size!);
  switch (instrument.kind) {
    case "futures":
      return inMoney(units * instrument.pointValue, instrument.currency);
    case "forex": {
      const worth = units * (units < LEAST_UNITS ? UNITS_OF_A_LOT : 1);
      const [base, quote] = [instrument.symbol.slice(0, 3), instrument.symbol.slice(3)];
      return isMoney(quote) ? inMoney(worth, quote) : inMoney(worth / entry, base);
    }
    case "crypto": {
      const waysToCount = instrument.symbol.startsWith("XAU") ? [OUNCES_OF_A_LOT, 1] : [1];
      return waysToCount.flatMap((each) => inMoney(units * each, "USD"));
    }
    case "stock": {
      // "ES" may as well be the future that a chart names without its month.
      const contract = findFuturesContract(instrument.symbol);
      return [
        ...(contract ? inMoney(units * pointValue(contract), contract.currency) : []),
        ...[unit, ...Object.keys(DOLLARS)].flatMap((currency) => inMoney(units, currency)),
      ];
    }
  }
}
