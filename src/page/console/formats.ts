/*
 * Turns unchecked values from the service into display text, with a fixed wording where a value is
 * missing or unreadable. The number formatters are built once at load and shared. Numbers pass
 * through `isNumber` and times through `formatTime`, which sort out what cannot be shown before
 * anything is formatted.
 */
import { localTime } from "../logic/formats.ts";

/** The service's numbers, amounts, sizes and times as text in the user's locale. None of these fails. */

export const NOT_RECORDED = "not recorded";

export type Maybe<T> = T | null | undefined;

/**
 * The position is the power of 1000: KB is 1, MB is 2.
 */
const BYTE_UNITS = ["B", "KB", "MB", "GB", "TB", "PB"];
const DAY_SECONDS = 86_400;
/**
 * Largest first, because `formatRelative` takes the first unit that fits. Months and years have
 * fixed lengths of 30 and 365 days, so results are approximate.
 */
const RELATIVE_UNITS = [
  ["year", 365 * DAY_SECONDS],
  ["month", 30 * DAY_SECONDS],
  ["day", DAY_SECONDS],
  ["hour", 3_600],
  ["minute", 60],
] as const;

/**
 * `format` can be passed around without its formatter, as `Intl` binds it. An undefined locale
 * means the runtime's default.
 */
const numbers = (options?: Intl.NumberFormatOptions) => new Intl.NumberFormat(undefined, options).format;

const count = numbers();
const whole = numbers({ maximumFractionDigits: 0 });
const upToOneDecimal = numbers({ maximumFractionDigits: 1 });
const twoDecimals = numbers({ minimumFractionDigits: 2, maximumFractionDigits: 2 });
export const upToTwoDecimals = numbers({ maximumFractionDigits: 2 });
const toTheSecond = { hour: "numeric", minute: "2-digit", second: "2-digit" } as const;
const dateTime = localTime({ year: "numeric", month: "short", day: "numeric", ...toTheSecond });
/**
 * `h23` makes midnight read 00 instead of 24 or 12.
 */
const clock = localTime({ ...toTheSecond, hour: "2-digit", hourCycle: "h23" });
const relative = new Intl.RelativeTimeFormat(undefined, { numeric: "auto" });

/**
 * Rejects NaN and the infinities, and also strings such as "5", because `Number.isFinite` converts
 * nothing.
 */
export const isNumber = (value: unknown): value is number => Number.isFinite(value);

export const formatCount = (value: Maybe<number>): string => (isNumber(value) ? count(value) : NOT_RECORDED);

export const formatCents = (cents: Maybe<number>, currency?: Maybe<string>): string =>
  isNumber(cents) ? formatMoney(cents / 100, currency, twoDecimals) : NOT_RECORDED;

/** An amount in the way of the user's locale. Without a valid currency code, `plain` writes it. */
export function formatMoney(amount: number, currency: Maybe<string>, plain: (amount: number) => string) {
  const code = currency?.trim().toUpperCase();
  // A code that isn't three characters long is dropped, so "EURO" leaves the bare amount. Three
  // characters that aren't all letters, such as "U$D", are written after it, because
  // `toLocaleString` throws on a malformed code.
  if (code?.length !== 3) return plain(amount);
  if (!/^[A-Z]{3}$/.test(code)) return `${plain(amount)} ${code}`;
  return amount.toLocaleString(undefined, { style: "currency", currency: code });
}

export function formatBytes(bytes: Maybe<number>): string {
  if (!isNumber(bytes)) return NOT_RECORDED;
  if (bytes < 1000) return `${Math.round(bytes)} B`;
  // Finds the largest unit that fits: 1536 reaches 1000 but not 1,000,000, so the index is 1 and
  // the text "1.5 KB". Beyond the last unit the number simply grows, as in "1,000 PB".
  const unit = BYTE_UNITS.findLastIndex((_, power) => bytes >= 1000 ** power);
  const value = bytes / 1000 ** unit;
  return `${value >= 100 ? whole(value) : upToOneDecimal(value)} ${BYTE_UNITS[unit]}`;
}

function formatTime(iso: Maybe<string>, format: (time: number) => string) {
  // An empty string parses to NaN, so a missing time takes the same way out as an unreadable one.
  const time = Date.parse(iso ?? "");
  return Number.isNaN(time) ? NOT_RECORDED : format(time);
}

export const formatDateTime = (iso: Maybe<string>): string => formatTime(iso, dateTime);

export const frameClock = (iso: string): string => formatTime(iso, clock);

export const formatRelative = (iso: Maybe<string>, now = Date.now()): string =>
  formatTime(iso, (time) => {
    const seconds = Math.round((time - now) / 1000);
    // For -90 seconds the first size that fits is 60, and -1.5 rounds to -1: "1 minute ago". Under
    // a minute, seconds are used.
    const [unit, size] = RELATIVE_UNITS.find(([, size]) => Math.abs(seconds) >= size) ?? ["second", 1];
    return relative.format(Math.round(seconds / size), unit);
  });

/** A key of the service in words: "gross_cents" reads "Gross". */
export function humanLabel(key: Maybe<string>): string {
  if (typeof key !== "string") return NOT_RECORDED;
  // "_cents" leaves no words once its ending is cut, so the key itself is returned.
  const words = joinPresent(key.replace(/_(cents|bytes)$/, "").split("_"), " ");
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : key;
}

export const joinPresent = (parts: Maybe<string>[], separator = " · "): string =>
  parts.filter((part) => part?.trim()).join(separator);

export const yesOrNo = (flag: Maybe<boolean>): string => (flag ? "Yes" : "No");

/** The items of a list from the service; none if something else was sent. */
export const listOf = <Item>(list: Maybe<Item[]>): Item[] =>
  Array.isArray(list) ? list.filter((item) => item != null) : [];

export function prettyJson(value: unknown): string {
  try {
    // `JSON.stringify` gives undefined for undefined itself and for functions, which `String` then
    // names.
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return "This record could not be displayed.";
  }
}
