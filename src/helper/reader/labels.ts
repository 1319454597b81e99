import type { PnlUnit } from "#model/clip.ts";

/** What the words of a row on the chart mean. */

export interface Amount {
  value: number;
  /** Absent for a currency that clips do not know. */
  unit?: PnlUnit;
  text: string;
  isSigned: boolean;
  /** In plain brackets: a loss to accountants, while others write their gains so too. */
  isInBrackets?: boolean;
}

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

/** What else a row may show. */
export interface Chart {
  symbol?: string;
  /** Whether it is the price of the row's line. */
  isPrice?: (value: number) => boolean;
}

type Meaning =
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

const WORDS: [Meaning, RegExp][] = [
  ["takeProfit", /\b(take ?profit|profit ?target|t[ /]?p)(?![a-z])/gi],
  // "Target 1" and "Stop1" are names; the size stands apart.
  ["target", /\btarget( ?[1-9l](?![\w.,])|(?![a-z\d]))/gi],
  ["stopLoss", /\b(stop ?loss|trailing ?stop|s[ /]?l)(?![a-z])/gi],
  ["limit", /\b(limit|lmt)\b/gi],
  ["stop", /\b(stop|stp)([1-9l]\b|\b)/gi],
  ["long", /(?<![a-z])long(?![a-z])/gi],
  ["short", /(?<![a-z])short(?![a-z])/gi],
  ["buy", /(?<![a-z])(buy|bought)(?![a-z])/gi],
  ["sell", /(?<![a-z])(sell|sold)(?![a-z])/gi],
  ["position", /\b(position|pos|p(?=:))(?![a-z])/gi],
  ["profit", /\b([uo]?p ?[&/n] ?l|[uo]?pl)(?![a-z])/gi],
  [
    "filler",
    /(?<![a-z])(qty|quantity|size|profit|loss|avg|entry|net|cts?|lots?|contracts?|sh(?:are)?s?|units?|open|unreali[sz]ed|close|reverse)\b/gi,
  ],
];

const UNITS: [PnlUnit | undefined, string][] = [
  [undefined, "USD[TC]|JPY|CHF|CAD|AUD|NZD|HKD|SGD|INR|¥"],
  ["USD", "US\\$|USD|\\$"],
  ["EUR", "EUR|€"],
  ["GBP", "GBP|£"],
  ["TICKS", "ticks?|T"],
  ["PIPS", "pips?"],
  ["POINTS", "points?|pts?"],
  ["PERCENT", "%"],
];
const UNIT = UNITS.map(([, pattern]) => pattern).join("|");
const NUMBER = "\\d+(?:[.,']\\d+)*";
/** Blanks group digits only behind a sign: without one, the first group may be the size. */
const SPACED = "\\d{1,3}(?: \\d{3})+(?:[.,]\\d+)?";
const AMOUNTS = [
  `(?<open>\\((?=\\D{1,5}[\\d.,' ]+\\)))?(?<sign>[+-])? ?(?<!\\d|\\d[.,]\\d\\d (?=\\S [+-]?\\d+$))(?<unit>US\\$|[$€£¥]) ?(?<inner>[+-])?(?<number>${SPACED}(?= *(?:\\)|$)| [^\\d])|${NUMBER})\\)?(?: ?(?:USD|EUR|GBP))?`,
  `(?<sign>[+-]) ?(?<number>${SPACED}|${NUMBER}) ?(?<unit>${UNIT})(?![a-z\\d])`,
  `(?<open>\\() ?(?<number>${SPACED}|${NUMBER}) ?(?<unit>${UNIT}) ?\\)`,
  `(?<!\\d[.,]\\d\\d (?=\\w+ [+-]\\d+$))(?<unit>USD|EUR|GBP) ?(?<sign>[+-]) ?(?<number>${SPACED}|${NUMBER})(?![.,]?\\d| ?(?:${UNIT}))`,
  `(?<![\\d.,])(?<number>${NUMBER}) ?(?<unit>${UNIT})(?![a-z\\d])`,
  `(?<sign>[+-]) ?(?<unit>USD|EUR|GBP) ?(?<number>${NUMBER})`,
].map((pattern) => new RegExp(pattern, "i"));
/** Either number may be the amount: "31.25 USD -1.25". */
const UNIT_BETWEEN = /\d[.,]\d\d (?:USD|EUR|GBP|[$€£]) [+-]?\d/;
/** Without a sign, but beside a size. */
const SPACED_AMOUNT = new RegExp(`(?<![\\d.,+-])${SPACED} ?(?:${UNIT})(?![a-z\\d])`, "i");
const SIZE = new RegExp(`^([+-]?) ?(\\d{1,3}(?: \\d{3})+|${NUMBER}) ?([KM]?)$`);
/** "Sell 1.50, 1 272.00 USD": a comma parts it from whatever stands before. */
const AMOUNT_BEHIND_COMMA = new RegExp(`(?<=[a-z\\d][.,] )${SPACED} ?(?:${UNIT})$`, "i");
/** "Long 1,200" */
const SIDE_AND_SIZE = /^(?:long|short|buy|sell|bought|sold) \d{1,3}(?:[,.' ]\d{3})*$/i;
const LONG_NUMBER = new RegExp(`(?<![\\d.,+-])(?:${SPACED}|\\d[\\d.,]{3,})`, "g");
const UNIT_ALONE = new RegExp(`^(?:${UNIT})(?: x)?$`, "i");
/** The last groups may be those of an amount that follows: "@ 18 878 3 000,00 USD". */
const PRICE = new RegExp(
  `(?:@|\\bat\\b) ?(?:${SPACED}(?![.,]?\\d| ?(?:${UNIT}))|${NUMBER}(?![.,]?\\d|(?<!\\d{4}|[.,]\\d+) \\d{3}(?!\\d)))`,
  "i",
);
/** A row may name the chart's instrument in its broker's way: "MNQH6" for "MNQ1!". */
const TICKER = /(?<![\w.,])[A-Z]{2}[A-Z\d/]*(?:-[A-Z]{3,4})?!?/g;
/** Between two parts of a label, where it is no sign. */
const DASH = / [-/] ?(?=[+(-]|[a-z]{1,2}[^$])/gi;
/** The round ends of a label are read as brackets. Before a bare amount, one may as well mean a loss. */
const ROUND_ENDS = /^(?:\( ?(?=[a-z+-])(?!US))?([^()]*)\)?$/i;
const SECOND_AMOUNT = new RegExp(`\\( ?[+-]?${NUMBER} ?(?:${UNIT}) ?\\)|[+-]${NUMBER} ?%`, "i");

export const says = ({ words }: Label, ...meanings: Meaning[]): boolean =>
  words.some(({ meaning }) => meanings.includes(meaning));

/** Either of "." and "," may group thousands or begin the decimals; only "1,000" and "1.000" are told by the sign. */
export function parseNumber(text: string): number | undefined {
  const groups = text.split(/[.,' ]/);
  if (groups.some((group) => !/^\d+$/.test(group)) || /^0\d/.test(text)) return undefined;
  const signs = text.replace(/\d/g, "");
  const last = signs.at(-1);
  const hasDecimals =
    (last === "." || last === ",") &&
    (groups.at(-1)!.length !== 3 ||
      groups[0] === "0" ||
      groups[0]!.length > 3 ||
      (signs.length === 1 ? last === "." : signs.at(-2) !== last));
  const decimals = hasDecimals ? groups.pop() : "0";
  if (groups.length > 1 && (groups[0]!.length > 3 || groups.slice(1).some(({ length }) => length !== 3)))
    return undefined;
  return Number(`${groups.join("")}.${decimals}`);
}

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

/** "1.000" beside "12,50" is a thousand. Without a neighbour that tells, it is none that can be read. */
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
      });
    rest = (symbol ? rest.replace(symbol, " ") : rest).replace(PRICE, () => {
      label.words.push({ meaning: "price", cell });
      return " ";
    });
    for (const [meaning, pattern] of WORDS)
      rest = rest.replace(pattern, () => {
        label.words.push({ meaning, cell });
        return " ";
      });
    const amount = findAmount(rest.replace(SECOND_AMOUNT, " ")) ?? findAmount(rest);
    if (amount) {
      if (label.amount && label.amount.unit === amount.unit) return "it holds two amounts";
      if (!label.amount || label.amount.unit === "PERCENT") label.amount = { ...amount, cell };
      rest = rest.replace(amount.text, " ").replace(SECOND_AMOUNT, " ");
    }
    rest = rest
      .replace(LONG_NUMBER, (number) => (isPrice?.(parseNumber(number) ?? 0) ? " " : number))
      .replace(/[|!:;·•@]|,(?!\d)|\( *\)/g, " ")
      .trim()
      .replace(/ +/g, " ")
      .replace(/^[x×] ?| ?[x×]$/gi, "");
    const size = SIZE.exec(rest);
    // Numbers from both sides of the amount are no groups of one.
    const magnitude = size && text.includes(size[2]!) && parseNumber(inStyleOf(cells, size[2]!));
    if (magnitude) {
      if (!amount && label.words.some((word) => word.meaning === "profit" && word.cell === cell))
        return "its P&L has no unit";
      if (label.size) return "it holds two numbers that could be the size";
      const value = Number((magnitude * ({ K: 1e3, M: 1e6 }[size[3]!] ?? 1)).toPrecision(12));
      const isDoubtful = amount && UNIT_BETWEEN.test(text);
      label.size = { value: size[1] === "-" ? -value : value, isSigned: size[1] !== "", cell, isDoubtful };
    } else if (/\d/.test(rest) || rest.length > (amount ? 0 : 2))
      return `"${rest}" belongs to no position or order`;
  }
  return label;
}

const isWord = (word: string): boolean =>
  new RegExp(`^(?:${UNIT})`, "i").test(word) || WORDS.some(([, pattern]) => word.search(pattern) === 0);

function findAmount(text: string): Amount | undefined {
  for (const pattern of AMOUNTS) {
    const found = pattern.exec(text);
    const { open, sign, inner, unit, number } = found?.groups ?? {};
    // No chart counts thousandths of a tick or of a cent's money: those three digits are a group.
    const isWhole = /^t|[$€£]|USD|EUR|GBP/i.test(unit!);
    const magnitude =
      number && parseNumber(isWhole ? number.replace(/^(\d{1,3})\.(?=\d{3}$)/, "$1,") : number);
    if (!found || typeof magnitude !== "number") continue;
    const isInBrackets = open !== undefined && !sign && !inner && magnitude > 0;
    const isLoss = (sign ?? inner) === "-" || isInBrackets;
    return {
      value: isLoss && magnitude > 0 ? -magnitude : magnitude,
      unit: UNITS.find(([, names]) => new RegExp(`^(?:${names})$`, "i").test(unit!))?.[0],
      text: found[0].trim(),
      isSigned: Boolean(sign ?? inner) || magnitude === 0,
      ...(isInBrackets && { isInBrackets }),
    };
  }
  return undefined;
}
