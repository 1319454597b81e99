import { type Meaning, PATTERNS, SIDES } from "../vocabulary.ts";
import { type Amount, CODES, findAmount, NUMBER, parseNumber, SPACED, UNIT } from "./amounts.ts";

/** What the words of a row on the chart mean. */

export interface Label {
  size?: {
    value: number;
    isSigned: boolean;
    cell: number;
    /** It may be any other number, unless the prices say that it is the size. */
    isDoubtful?: boolean;
  };
  amount?: Amount & { cell: number };
  /** What its words say, with the cell that they stand in. */
  words: { meaning: Meaning; cell: number }[];
}

/** What a row may show of its chart, and what is then neither a size nor an amount. */
export interface Chart {
  symbol?: string;
  /** Whether a number is the price at which the row's line stands. */
  isPrice?: (value: number) => boolean;
}

/** Either number may be the amount, or both are one: "31.25 USD -1.25", "23 751.22 USD". */
const DOUBTFUL = new RegExp(`\\d[.,]\\d\\d (?:${CODES}|[$€£]) [+-]?\\d|^${SPACED} ?(?:${UNIT})`);
/** An amount with blanks between its thousands and without a sign. It counts as one only beside a size. */
const SPACED_AMOUNT = new RegExp(`(?<![\\d.,+-])${SPACED} ?(?:${UNIT})(?![a-z\\d])`, "i");
const SIZE = new RegExp(`^([+-]?) ?(\\d{1,3}(?: \\d{3})+|${NUMBER}) ?([KM]?)$`);
/** "Sell 1.50, 1 272.00 USD": a comma parts it from whatever stands before. */
const AMOUNT_BEHIND_COMMA = new RegExp(`(?<=[a-z\\d][.,] )${SPACED} ?(?:${UNIT})$`, "i");
/** "Long 1,200" */
const SIDE_AND_SIZE = new RegExp(`^(?:${SIDES}) \\d{1,3}(?:[,.' ]\\d{3})*$`, "i");
const LONG_NUMBER = new RegExp(`(?<![\\d.,+-])(?:${SPACED}|\\d[\\d.,]{3,})`, "g");
/** A "$" alone is what is left of an amount. */
const UNIT_ALONE = new RegExp(`^(?![$€£¥])(?:${UNIT})(?: x)?$`, "i");
/** The last groups may be those of an amount that follows: "@ 18 878 3 000,00 USD". */
const PRICE = new RegExp(
  `(?:@|\\bat\\b) ?(?:${SPACED}(?![.,]?\\d| ?(?:${UNIT}))|${NUMBER}(?![.,]?\\d|(?<!\\d{4}|[.,]\\d+) \\d{3}(?!\\d)))`,
  "i",
);
/** A row may name the chart's instrument in its broker's way: "MNQH6" for "MNQ1!". */
const TICKER = /(?<![\w.,])[A-Z]{2}[A-Z\d/]*(?:-[A-Z]{3,4})?!?/g;
/** A dash between two parts of a label, where it is no minus sign. */
const DASH = / [-/] ?(?=[+(-]|[a-z]{1,2}[^$])/gi;
/** The round ends of a label are read as brackets. Before an amount a bracket stays, as it may mean a loss. */
const ROUND_ENDS = /^(?:\( ?(?=[a-z+-])(?!US))?([^()]*)\)?$/i;
/** Only a closing bracket. The opening one may have been lost in the label's round end. */
const LAST_BRACKET = /^[^()]*\)$/;
const SHARE = new RegExp(`[+-]?${NUMBER} ?%`);
/** "-0.12 USD (-25.19%) 1 859 ticks": the same in other units. */
const OTHER_AMOUNTS = new RegExp(`\\(? ?[+-]?(?:${SPACED}|${NUMBER}) ?(?:${UNIT})(?![a-z\\d]) ?\\)?`, "gi");

export const says = ({ words }: Label, ...meanings: Meaning[]): boolean =>
  words.some(({ meaning }) => meanings.includes(meaning));

/** A digit may be hidden beside it: a word, a sign, a unit or a dollar's cents show that its number is whole. */
export const mayBeCutShort = (text: string, isHidden: { before: boolean; after: boolean }): boolean =>
  (isHidden.before && !/^([a-z]{2}|p:|[+-])/i.test(text)) ||
  (isHidden.after && !/([a-z%)$€£]|[$£][\d,]+\.\d\d)$/i.test(text));

/** A row's cells, left to right; a sentence says why they are no label of a position or an order. */
export function parseLabel(cells: string[], chart: Chart = {}): Label | string {
  const parseJoining = (groups: RegExp) => {
    const joined = cells.map((cell) => cell.replace(groups, (amount) => amount.replace(/ (?=\d{3})/g, "'")));
    const label = joined.some((cell, index) => cell !== cells[index]) ? parseCells(joined, chart) : undefined;
    if (typeof label !== "object" || !label.amount) return label;
    return { ...label, amount: { ...label.amount, text: label.amount.text.replace(/'/g, " ") } };
  };
  const label = parseJoining(AMOUNT_BEHIND_COMMA) ?? parseCells(cells, chart);
  if (typeof label !== "string") return label;
  // "1 325,00 USD" beside "+500", or "4 3 000,00 USD": the first group is no size where another number is one.
  const again = parseJoining(SPACED_AMOUNT);
  const isSize = (size: NonNullable<Label["size"]>) =>
    !isLikePrice(size) || (chart.isPrice?.(size.value) === false && SIDE_AND_SIZE.test(cells[size.cell]!));
  return typeof again === "object" && again.size && isSize(again.size) ? again : label;
}

/** "1.000" beside "12,50" is a thousand. Without a neighbour that tells, the size counts as not read. */
function inStyleOf(cells: string[], size: string): string {
  if (!/^[1-9]\d{0,2}[.]\d{3}$/.test(size)) return size;
  const begins = (sign: string) => cells.some((cell) => new RegExp(`\\d[${sign}]\\d{1,2}(?!\\d)`).test(cell));
  return begins(",") ? size.replace(".", "") : begins(".") ? size : "";
}

const isLikePrice = ({ value, isSigned }: NonNullable<Label["size"]>): boolean =>
  !isSigned && value >= 1 && (value >= 1000 || !Number.isInteger(value));

function parseCells(cells: string[], { symbol, isPrice }: Chart): Label | string {
  const label: Label = { words: [] };
  for (const [cell, own] of cells.entries()) {
    if (UNIT_ALONE.test(own)) continue;
    const next = cells[cell + 1] ?? "";
    const text = UNIT_ALONE.test(next) && /[+-]|\d[.,]\d/.test(own) ? `${own} ${next}` : own;
    let rest = text
      .replace(ROUND_ENDS, "$1")
      .replace(DASH, " ")
      .replace(TICKER, (word, at, whole) => {
        const isOfChart = symbol ? symbol.includes(word.slice(0, 2)) : /\d ?$/.test(whole.slice(0, at));
        return isOfChart && !isWord(word) ? " " : word;
      })
      .replace(symbol ?? "", " ");
    const named = parseNumber(PRICE.exec(rest)?.[0].replace(/^\D+/, "") ?? "");
    // A notification lies on a line by chance. The comma of a small price is easily taken for a point.
    if (named !== undefined && isPrice && ![1, 1000, 0.001].some((factor) => isPrice(named * factor)))
      return "it names a price that is not its line's";
    for (const [meaning, pattern] of [["price", PRICE] as const, ...PATTERNS])
      rest = rest.replace(pattern, () => {
        label.words.push({ meaning, cell });
        return " ";
      });
    const amount = findAmount(rest.replace(SHARE, " ")) ?? findAmount(rest);
    if (amount && !amount.isSigned && LAST_BRACKET.test(text)) amount.brackets = "last";
    if (amount) {
      if (label.amount && label.amount.unit === amount.unit) return "it holds two amounts";
      if (!label.amount || label.amount.unit === "PERCENT") label.amount = { ...amount, cell };
      rest = rest.replace(amount.text, " ").replace(OTHER_AMOUNTS, " ");
    }
    // A legend names several, and how far the price has moved.
    const price = rest.match(LONG_NUMBER)?.find((number) => isPrice?.(parseNumber(number) ?? 0));
    rest = rest
      .replace(price ?? "", " ")
      .replace(/[|!:;·•@]|,(?!\d)|\( *\)/g, " ")
      .trim()
      .replace(/ +/g, " ")
      .replace(/^[x×] ?| ?[x×]$/gi, "")
      .replace(/^(\S+) \1$/, "$1");
    const size = SIZE.exec(rest);
    // Numbers from both sides of the amount are no groups of one.
    const magnitude = size && text.includes(size[2]!) && parseNumber(inStyleOf(cells, size[2]!));
    if (magnitude) {
      if (!amount && label.words.some((word) => word.meaning === "profit" && word.cell === cell))
        return "its P&L has no unit";
      if (label.size) return "it holds two numbers that could be the size";
      const value = Number((magnitude * ({ K: 1e3, M: 1e6 }[size[3]!] ?? 1)).toPrecision(12));
      const isDoubtful = amount && DOUBTFUL.test(text);
      label.size = { value: size[1] === "-" ? -value : value, isSigned: size[1] !== "", cell, isDoubtful };
    } else if (/\d/.test(rest) || rest.length > (amount ? 0 : 2))
      return `"${rest}" belongs to no position or order`;
  }
  return label;
}

const isWord = (word: string): boolean =>
  new RegExp(`^(?:${UNIT})`, "i").test(word) || PATTERNS.some(([, pattern]) => word.search(pattern) === 0);
