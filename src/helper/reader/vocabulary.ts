import type { CountedUnit } from "#model/pnlUnits.ts";

/**
 * Every word of a position's or an order's row. What a row means, which misreadings are put right and the texts that
 * the network learns from all follow from this table.
 */

export type Meaning =
  | "long"
  | "short"
  | "buy"
  | "sell"
  | "position"
  | "profit"
  | "takeProfit"
  | "target"
  | "stopLoss"
  | "limit"
  | "stop"
  | "price"
  | "filler";

interface Entry {
  meaning: Meaning;
  /** As charts write it: any case will do, blanks may be missing, and a blank may stand for "/". */
  written: string[];
  /** A number may cling to it, as in "1.5LONG". */
  mayCling?: boolean;
  /** A single misread letter is put right by the others. "Buy" and "Sell" are too near to "BUD" and "DELL" for that. */
  isSure?: boolean;
  /** What may follow, as a pattern: no letter, where nothing is said. */
  end?: string;
}

/** Where two entries match the same words, the first one counts. */
const VOCABULARY: Entry[] = [
  { meaning: "takeProfit", written: ["Take Profit", "Profit Target"], isSure: true },
  { meaning: "takeProfit", written: ["T/P", "TP"] },
  // "Target 1" and "Stop1" are names; the size stands apart.
  { meaning: "target", written: ["Target"], isSure: true, end: "(?: ?[1-9l](?![\\w.,])|(?![a-z\\d]))" },
  { meaning: "stopLoss", written: ["Stop Loss", "Trailing Stop"], isSure: true },
  { meaning: "stopLoss", written: ["S/L", "SL"] },
  { meaning: "limit", written: ["Limit"], isSure: true, end: "\\b" },
  { meaning: "limit", written: ["LMT"], end: "\\b" },
  { meaning: "stop", written: ["Stop"], isSure: true, end: "(?:[1-9l]\\b|\\b)" },
  { meaning: "stop", written: ["STP"], end: "(?:[1-9l]\\b|\\b)" },
  { meaning: "long", written: ["Long"], mayCling: true, isSure: true },
  { meaning: "short", written: ["Short"], mayCling: true, isSure: true },
  { meaning: "buy", written: ["Buy", "Bought"], mayCling: true },
  { meaning: "sell", written: ["Sell", "Sold"], mayCling: true },
  { meaning: "position", written: ["Position", "Pos"], isSure: true },
  { meaning: "position", written: ["P"], end: "(?=:)" },
  {
    meaning: "profit",
    written: ["P&L", "P/L", "PnL", "PL", "UP&L", "UP/L", "UPnL", "UPL", "OP&L", "OP/L", "OPnL", "OPL"],
  },
  { meaning: "filler", written: ["Lots", "Gross"], mayCling: true, isSure: true, end: "\\b" },
  {
    meaning: "filler",
    written:
      "Qty Quantity Size Profit Loss Avg Entry Net Ct Cts Lot Contract Contracts Sh Share Shares Unit Units Open Unrealized Unrealised Close Reverse".split(
        " ",
      ),
    mayCling: true,
    end: "\\b",
  },
];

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

export const PATTERNS: [Meaning, RegExp][] = VOCABULARY.map((entry) => [entry.meaning, patternOf(entry)]);

/** The words in which a misread letter is put right. */
export const SURE_WORDS: string[] = [
  ...new Set(
    VOCABULARY.filter(({ isSure }) => isSure).flatMap(({ written }) =>
      written.flatMap((each) => each.toLowerCase().split(" ")),
    ),
  ),
  ...Object.values(COUNTED)
    .flat()
    .filter((unit) => unit.endsWith("s")),
];

/** All spellings of the words that have one of these meanings. */
export const writtenFor = (...meanings: Meaning[]): string[] =>
  VOCABULARY.filter(({ meaning }) => meanings.includes(meaning)).flatMap(({ written }) => written);

export const SIDES = writtenFor("long", "short", "buy", "sell").join("|");
export const WRITTEN = VOCABULARY.flatMap(({ written }) => written);
