/** The units of trading results. Page, captions, chart reader and service follow from these tables. */

/** `written`: how charts write the currency, as a pattern. Coins that are worth a dollar count as dollars. */
export const CURRENCIES = {
  USD: { sign: "$", written: "US\\$|USD[TC]?|\\$" },
  EUR: { sign: "€", written: "EUR|€" },
  GBP: { sign: "£", written: "GBP|£" },
};
export type Currency = keyof typeof CURRENCIES;

export const COUNTED_UNITS = {
  POINTS: { one: "point", many: "points", short: "pts" },
  TICKS: { one: "tick", many: "ticks", short: "ticks" },
  PIPS: { one: "pip", many: "pips", short: "pips" },
};
export type CountedUnit = keyof typeof COUNTED_UNITS;

export type PnlUnit = Currency | CountedUnit | "PERCENT";
/** In the order in which the journal offers them. */
export const PNL_UNITS = [...Object.keys(CURRENCIES), ...Object.keys(COUNTED_UNITS), "PERCENT"] as PnlUnit[];

/** Amounts of money are those of the whole position; in any other unit they are those of one contract. */
export const isMoney = (unit: string): unit is Currency => Object.hasOwn(CURRENCIES, unit);

export const isCounted = (unit: string): unit is CountedUnit => Object.hasOwn(COUNTED_UNITS, unit);
