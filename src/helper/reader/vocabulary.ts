import type { CountedUnit } from "#model/pnlUnits.ts";

interface Entry {
  /** As charts write it: any case will do, blanks may be missing, and a blank may stand for "/". */
  written: string[];
  /** A number may cling to it, as in "1.5LONG". */
  mayCling?: boolean;
  /** A single misread letter is put right by the others. "Buy" and "Sell" are too near to "BUD" and "DELL" for that. */
  isSure?: boolean;
  /** What may follow, as a pattern: no letter, where nothing is said. */
  end?: string;
}

const FILLERS =
  "Qty Quantity Size Profit Loss Avg Entry Net Ct Cts Lot Contract Contracts Sh Share Shares Unit Units Open Unrealized Unrealised Close Reverse";

/**
 * Every word of a position's or an order's row, by its meaning. What a row means, which misreadings are put right and the
 * texts that the network learns from all follow from this table. Where two match the same words, the first one counts.
 */
const VOCABULARY = {
  takeProfit: [{ written: ["Take Profit", "Profit Target"], isSure: true }, { written: ["T/P", "TP"] }],
  // "Target 1" and "Stop1" are names; the size stands apart.
  target: [{ written: ["Target"], isSure: true, end: "(?: ?[1-9l](?![\\w.,])|(?![a-z\\d]))" }],
  stopLoss: [{ written: ["Stop Loss", "Trailing Stop"], isSure: true }, { written: ["S/L", "SL"] }],
  limit: [{ written: ["Limit"], isSure: true }, { written: ["LMT"] }],
  stop: [
    { written: ["Stop"], isSure: true, end: "[1-9l]?\\b" },
    { written: ["STP"], end: "[1-9l]?\\b" },
  ],
  long: [{ written: ["Long"], mayCling: true, isSure: true }],
  short: [{ written: ["Short"], mayCling: true, isSure: true }],
  buy: [{ written: ["Buy", "Bought"], mayCling: true }],
  sell: [{ written: ["Sell", "Sold"], mayCling: true }],
  position: [
    { written: ["Position", "Pos"], isSure: true },
    { written: ["P"], end: "(?=:)" },
  ],
  profit: [
    { written: ["P&L", "P/L", "PnL", "PL", "UP&L", "UP/L", "UPnL", "UPL", "OP&L", "OP/L", "OPnL", "OPL"] },
  ],
  filler: [
    { written: ["Lots", "Gross"], mayCling: true, isSure: true, end: "\\b" },
    { written: FILLERS.split(" "), mayCling: true, end: "\\b" },
  ],
} satisfies Record<string, Entry[]>;
type Word = keyof typeof VOCABULARY;
/** A price has a pattern of its own. */
export type Meaning = Word | "price";

/** What amounts are counted in, other than money. */
export const COUNTED: Record<CountedUnit, string[]> = {
  TICKS: ["ticks", "tick"],
  PIPS: ["pips", "pip"],
  POINTS: ["points", "point", "pts", "pt"],
};

const patternOf = ({ written, mayCling, end = "(?![a-z])" }: Entry): RegExp => {
  const spellings = written
    .toSorted((a, b) => b.length - a.length)
    .map((each) => each.replace(/ /g, " ?").replace("/", "(?: ?/ ?| )?").replace("&", " ?& ?"));
  return new RegExp(`${mayCling ? "(?<![a-z])" : "\\b"}(?:${spellings.join("|")})${end}`, "gi");
};

export const PATTERNS = Object.entries<Entry[]>(VOCABULARY).flatMap(([meaning, entries]) =>
  entries.map((entry) => [meaning, patternOf(entry)] as [Word, RegExp]),
);

const ENTRIES: Entry[] = Object.values(VOCABULARY).flat();
export const WRITTEN = ENTRIES.flatMap(({ written }) => written);

/** The words in which a misread letter is put right. */
export const SURE_WORDS = [
  ...ENTRIES.flatMap(({ written, isSure }) => (isSure ? written : [])),
  ...Object.values(COUNTED).flatMap((units) => units.filter((unit) => unit.endsWith("s"))),
].flatMap((each) => each.toLowerCase().split(" "));

/** All spellings of the words that have one of these meanings. */
export const writtenFor = (...meanings: Word[]): string[] =>
  meanings.flatMap((meaning) => VOCABULARY[meaning].flatMap(({ written }) => written));

export const SIDES = writtenFor("long", "short", "buy", "sell").join("|");
