import { CURRENCIES, isMoney, type PnlUnit } from "#model/pnlUnits.ts";
import { COUNTED } from "../vocabulary.ts";

export interface Amount {
  value: number;
  /** Absent for a currency that clips do not know. */
  unit?: PnlUnit;
  text: string;
  isSigned: boolean;
  /** The amount has brackets and no sign. "last": only the closing one was read, which may be the label's round end. */
  brackets?: "both" | "last";
}

export const CODES = Object.keys(CURRENCIES).join("|");
/** In these a trade is recorded, without a result. Of an amount in any other, the reader would see no position. */
const OTHER_CURRENCIES =
  "JPY|CHF|CAD|AUD|NZD|HKD|SGD|INR|SEK|NOK|DKK|PLN|CZK|HUF|RON|TRY|ZAR|MXN|BRL|THB|KRW|TWD|CNH|CNY|ILS|AED|IDR|MYR|PHP|RUB|¥";
const UNITS = [
  ...Object.entries(CURRENCIES).map(([unit, { written }]) => [unit, written]),
  [undefined, OTHER_CURRENCIES],
  ...Object.entries(COUNTED).map(([unit, written]) => [unit, written.join("|")]),
  ["PERCENT", "%"],
] as [PnlUnit | undefined, string][];
export const UNIT = UNITS.map(([, pattern]) => pattern).join("|");
export const NUMBER = "\\d+(?:[.,']\\d+)*";
/** Blanks group digits only behind a sign: without one, the first group may be the size. */
export const SPACED = "\\d{1,3}(?: \\d{3})+(?:[.,]\\d+)?";
const AMOUNTS = [
  `(?<open>\\((?=\\D{1,5}[\\d.,' ]+\\)))?(?<sign>[+-])? ?(?<!\\d|\\d[.,]\\d\\d (?=\\S [+-]?\\d+$))(?<unit>US\\$|[$€£¥]) ?(?<inner>[+-])?(?<number>${SPACED}|${NUMBER})\\)?(?: ?(?:${CODES}))?`,
  `(?<sign>[+-]) ?(?<number>${SPACED}|${NUMBER}) ?(?<unit>${UNIT})(?![a-z\\d])`,
  `(?<open>\\() ?(?<number>${SPACED}|${NUMBER}) ?(?<unit>${UNIT}) ?\\)`,
  `(?<!\\d[.,]\\d\\d (?=\\w+ [+-]\\d+$))(?<unit>${CODES}) ?(?<sign>[+-]) ?(?<number>${SPACED}|${NUMBER})(?![.,]?\\d| ?(?:${UNIT}))`,
  `(?<![\\d.,])(?<number>${NUMBER}) ?(?<unit>${UNIT})(?![a-z\\d])`,
  `(?<sign>[+-]) ?(?<unit>${CODES}) ?(?<number>${NUMBER})`,
].map((pattern) => new RegExp(pattern, "i"));
/** Digits in groups, without decimals: "1,000", "1 000", "1.000.000". */
const GROUPED = /^[1-9]\d{0,2}(?:,|.*[' ]|.*([.,])\d{3}\1)\d{3}$/;
const WHOLE = /^(?:0|[1-9]\d*|[1-9]\d{0,2}(?:[.,' ]\d{3})+)$/;

/** Either of "." and "," may group thousands or begin the decimals; only "1,000" and "1.000" are told by the sign. */
export function parseNumber(text: string): number | undefined {
  const [, whole = text, decimals = "0"] = (!GROUPED.test(text) && /^(.*)[.,](\d+)$/.exec(text)) || [];
  return WHOLE.test(whole) ? Number(`${whole.replace(/\D/g, "")}.${decimals}`) : undefined;
}

export function findAmount(text: string): Amount | undefined {
  for (const pattern of AMOUNTS) {
    const found = pattern.exec(text);
    if (!found) continue;
    const { open, sign, inner, unit: written, number } = found.groups!;
    const unit = UNITS.find(([, names]) => new RegExp(`^(?:${names})$`, "i").test(written!))?.[0];
    // No chart counts thousandths of a tick or of a dollar, so three digits behind a point are no decimals.
    const isWhole = unit && (unit === "TICKS" || isMoney(unit));
    const magnitude = parseNumber(isWhole ? number!.replace(/^(\d{1,3})\.(?=\d{3}$)/, "$1,") : number!);
    if (magnitude === undefined) continue;
    const isInBrackets = open !== undefined && !sign && !inner;
    const isLoss = (sign ?? inner) === "-" || isInBrackets;
    return {
      value: isLoss && magnitude > 0 ? -magnitude : magnitude,
      unit,
      text: found[0].trim(),
      isSigned: Boolean(sign ?? inner) || magnitude === 0,
      ...(isInBrackets && { brackets: "both" }),
    };
  }
  return undefined;
}
