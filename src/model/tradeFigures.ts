import type { PnlUnit } from "./clip.ts";

/** How a trade's amounts, sizes and times are written in captions, on layouts and on the pill. */

/** Stands for every value that is unknown. */
export const EM_DASH = "—";

export function formatNumberPlain(value: number | undefined): string {
  return Number.isFinite(value) ? String(Math.round(value! * 1e4) / 1e4 + 0) : EM_DASH;
}

const CURRENCY_SYMBOLS: Partial<Record<PnlUnit, string>> = { USD: "$", EUR: "€", GBP: "£" };
/** Amounts in any other unit are those of one contract. */
export const isMoney = (unit: PnlUnit): boolean => CURRENCY_SYMBOLS[unit] !== undefined;

const UNIT_WORDS: Partial<Record<PnlUnit, [one: string, many: string]>> = {
  TICKS: ["tick", "ticks"],
  PIPS: ["pip", "pips"],
  POINTS: ["point", "points"],
};

/** P&L in captions and on the pill: "+$125.50", "-1 tick", "+1.25%". */
export function formatPnlValue(value: number | undefined, unit?: PnlUnit): string {
  if (value === undefined || !Number.isFinite(value)) return EM_DASH;
  const sign = value > 0 ? "+" : value < 0 ? "-" : "";
  const magnitude = Math.abs(value);
  const currency = unit && CURRENCY_SYMBOLS[unit];
  if (currency) return `${sign}${currency}${magnitude.toFixed(2)}`;
  if (unit === "PERCENT") return `${sign}${magnitude.toFixed(2)}%`;
  const words = unit && UNIT_WORDS[unit];
  const word = words ? ` ${magnitude === 1 ? words[0] : words[1]}` : "";
  return `${sign}${formatNumberPlain(magnitude)}${word}`;
}

const hoursMinutesSeconds = (total: number): string => {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60];
  return hours > 0
    ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds)}`
    : `${minutes}:${twoDigits(seconds)}`;
};

/** To the nearest second: "0:05", "1:02:03". */
export const formatShortTimecode = (seconds: number | undefined): string =>
  Number.isFinite(seconds) ? hoursMinutesSeconds(Math.max(0, Math.round(seconds!))) : EM_DASH;

/** A running clock: the second that has been completed. */
export const formatElapsed = (seconds: number): string =>
  hoursMinutesSeconds(Math.max(0, Math.floor(seconds)));

const UNIT_SUFFIX: Partial<Record<PnlUnit, string>> = {
  TICKS: " ticks",
  PIPS: " pips",
  POINTS: " pts",
  PERCENT: "%",
};

const trimNumber = (value: number, decimals: number): string =>
  value
    .toFixed(decimals)
    .replace(/(\.\d*?)0+$/, "$1")
    .replace(/\.$/, "");

/** Amounts on layouts: "+$12.50", "-3 ticks", "-2.5 pts". */
export function formatAmount(
  value: number | undefined,
  unit: PnlUnit = "USD",
  options: { signed?: boolean } = {},
): string {
  if (value === undefined || !Number.isFinite(value)) return EM_DASH;
  const magnitude = Math.abs(value);
  const counted = unit === "TICKS" || unit === "PIPS" || unit === "POINTS";
  const sign = value < 0 ? "-" : options.signed ? "+" : "";
  const text = counted ? trimNumber(magnitude, 2) : magnitude.toFixed(2);
  return `${sign}${CURRENCY_SYMBOLS[unit] ?? ""}${text}${UNIT_SUFFIX[unit] ?? ""}`;
}

export const formatQuantity = (value: number | undefined): string =>
  value !== undefined && Number.isFinite(value) ? trimNumber(value, 4) : EM_DASH;
