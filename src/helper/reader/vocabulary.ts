import type { CountedUnit } from "#model/pnlUnits.ts";

/** Words as charts write them: any case will do, and a blank or "/" may be missing. */
interface Entry {
  written?: string[];
  /** A single misread letter is put right by the others. "Buy" and "Sell" are too near to "BUD" and "DELL" for that. */
  sure?: string[];
  /** A number may cling to it, as in "1.5LONG". */
  mayCling?: boolean;
  /** What may follow, as a pattern: no letter, where nothing is said. */
  end?: string;
}

const FILLERS =
  "Qty Quantity Size Profit Loss Avg Entry Net Ct Cts Lot Contract Contracts Sh Share Shares Unit Units Open Unrealized Unrealised Close Reverse";

/**
 * Every word of a position's or an order's row, by its meaning. What a row means, which misreadings are put right and the
 * texts that the network learns from all follow from this table. Where two entries match the same words, the first one
 * counts.
 */
const VOCABULARY = {
  takeProfit: { sure: ["Take Profit", "Profit Target"], written: ["T/P", "TP"] },
  // "Target 1" and "Stop1" are names; the size stands apart.
  target: { sure: ["Target"], end: "(?: ?[1-9l](?![\\w.,])|(?![a-z\\d]))" },
  stopLoss: { sure: ["Stop Loss", "Trailing Stop"], written: ["S/L", "SL"] },
  limit: { sure: ["Limit"], written: ["LMT"], end: "\\b" },
  stop: { sure: ["Stop"], written: ["STP"], end: "(?:[1-9l]\\b|\\b)" },
  long: { sure: ["Long"], mayCling: true },
  short: { sure: ["Short"], mayCling: true },
  buy: { written: ["Buy", "Bought"], mayCling: true },
  sell: { written: ["Sell", "Sold"], mayCling: true },
  position: { sure: ["Position", "Pos"], written: ["P:"] },
  profit: { written: ["P&L", "P/L", "PnL", "UP&L", "UP/L", "UPnL", "OP&L", "OP/L", "OPnL"] },
  filler: { sure: ["Lots", "Gross"], written: FILLERS.split(" "), mayCling: true, end: "\\b" },
} satisfies Record<string, Entry>;
type Word = keyof typeof VOCABULARY;
/** A price has a pattern of its own. */
export type Meaning = Word | "price";

/** What amounts are counted in, other than money. */
export const COUNTED: Record<CountedUnit, string[]> = {
  TICKS: ["ticks", "tick", "T"],
  PIPS: ["pips", "pip"],
  POINTS: ["points", "point", "pts", "pt"],
};

/** All spellings of the words that have one of these meanings. */
export const writtenFor = (...meanings: Word[]): string[] =>
  meanings
    .map((meaning): Entry => VOCABULARY[meaning])
    .flatMap(({ sure = [], written = [] }) => [...sure, ...written]);

const MEANINGS = Object.keys(VOCABULARY) as Word[];
export const WRITTEN = writtenFor(...MEANINGS);
export const SIDES = writtenFor("long", "short", "buy", "sell").join("|");

export const PATTERNS = MEANINGS.map((meaning): [Word, RegExp] => {
  const { mayCling, end = "(?![a-z])" }: Entry = VOCABULARY[meaning];
  const spellings = writtenFor(meaning)
    .sort((a, b) => b.length - a.length)
    .map((each) => each.replace(/ /g, " ?").replace("/", "(?: ?/ ?| )?").replace("&", " ?& ?"));
  return [meaning, new RegExp(`${mayCling ? "(?<![a-z])" : "\\b"}(?:${spellings.join("|")})${end}`, "gi")];
});

/** The words in which a misread letter is put right. */
export const SURE_WORDS = [
  ...Object.values<Entry>(VOCABULARY).flatMap(({ sure = [] }) => sure),
  ...Object.values(COUNTED).flatMap((units) => units.filter((unit) => unit.endsWith("s"))),
].flatMap((each) => each.toLowerCase().split(" "));
