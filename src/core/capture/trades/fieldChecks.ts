import { isRecord } from "#model/isRecord.ts";
import { PNL_UNITS, type PnlUnit } from "#model/pnlUnits.ts";

/** Each function here answers a field's value, or nothing when the helper sent something else; it never guesses one. */

const LIST_LIMIT = 80;
const SECONDS_BELOW = 1e11;
/** The last moment that a `Date` can hold. */
const LAST_TIME_MS = 8.64e15;

export type JsonRecord = Record<string, unknown>;

export const recordValue = (value: unknown): JsonRecord | undefined => (isRecord(value) ? value : undefined);

export const finiteNumber = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

export const nonNegativeNumber = (value: unknown): number | undefined => {
  const number = finiteNumber(value);
  return number !== undefined && number >= 0 ? number : undefined;
};

export const boundedNumber = (value: unknown, min: number, max: number): number | undefined => {
  const number = finiteNumber(value);
  return number !== undefined && number >= min && number <= max ? number : undefined;
};

export const booleanValue = (value: unknown): boolean | undefined =>
  typeof value === "boolean" ? value : undefined;

export const stringValue = (value: unknown): string | undefined =>
  (typeof value === "string" && value.trim()) || undefined;

export const stringArray = (value: unknown): string[] | undefined => {
  if (!Array.isArray(value)) return undefined;
  const texts = value.flatMap((item) => stringValue(item) ?? []).slice(0, LIST_LIMIT);
  return texts.length > 0 ? texts : undefined;
};

export const pnlUnit = (value: unknown): PnlUnit | undefined => {
  const unit = stringValue(value)?.toUpperCase();
  return PNL_UNITS.find((known) => known === unit);
};

/** Epoch milliseconds of a time given in seconds or milliseconds, as a number or a text, or as a date. */
export function timestamp(value: unknown): number | undefined {
  const text = stringValue(value);
  const number = text === undefined ? finiteNumber(value) : finiteNumber(Number(text));
  if (number === undefined) return text === undefined ? undefined : finiteNumber(Date.parse(text));
  const milliseconds = Math.abs(number) < SECONDS_BELOW ? number * 1000 : number;
  return Math.abs(milliseconds) <= LAST_TIME_MS ? milliseconds : undefined;
}

/** The same record without the keys that have no value. */
export function present<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}
