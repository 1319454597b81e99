import { COUNTED_UNITS, CURRENCIES, isCounted, isMoney, type PnlUnit } from "./pnlUnits.ts";

/** How a trade's amounts, sizes and times are written in captions, on layouts and on the pill. */

/** Stands for every value that is unknown. */
export const EM_DASH = "—";

/** In plain decimals: a quantity of coins may be so small that it would otherwise read "5e-7". */
export const plainNumber = (value: number): string =>
  value.toLocaleString("en", { useGrouping: false, maximumFractionDigits: 20 });

export function formatNumberPlain(value: number | undefined): string {
  return Number.isFinite(value) ? String(Number(value!.toFixed(4)) + 0) : EM_DASH;
}

/** P&L in captions and on the pill: "+$125.50", "-1 tick", "+1.25%". */
export function formatPnlValue(value: number | undefined, unit?: PnlUnit): string {
  if (value === undefined || !Number.isFinite(value)) return EM_DASH;
  const sign = value > 0 ? "+" : value < 0 ? "-" : "";
  const magnitude = Math.abs(value);
  if (!unit) return `${sign}${formatNumberPlain(magnitude)}`;
  if (isMoney(unit)) return `${sign}${CURRENCIES[unit].sign}${magnitude.toFixed(2)}`;
  if (!isCounted(unit)) return `${sign}${magnitude.toFixed(2)}%`;
  const { one, many } = COUNTED_UNITS[unit];
  return `${sign}${formatNumberPlain(magnitude)} ${magnitude === 1 ? one : many}`;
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

/** A length to the nearest second, in minutes: "62:05" is an hour and two minutes. An unknown one is none. */
export function formatDuration(seconds: number): string {
  const whole = Math.round(Math.max(0, seconds)) || 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}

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
  const sign = value < 0 ? "-" : options.signed ? "+" : "";
  if (isMoney(unit)) return `${sign}${CURRENCIES[unit].sign}${magnitude.toFixed(2)}`;
  if (!isCounted(unit)) return `${sign}${magnitude.toFixed(2)}%`;
  return `${sign}${trimNumber(magnitude, 2)} ${COUNTED_UNITS[unit].short}`;
}

export const formatQuantity = (value: number | undefined): string =>
  value !== undefined && Number.isFinite(value) ? plainNumber(value) : EM_DASH;
