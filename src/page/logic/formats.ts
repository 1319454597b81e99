import { COUNTED_UNITS, CURRENCIES, isCounted, isMoney, type PnlUnit } from "#model/pnlUnits.ts";

/** How results, times and sizes are written everywhere on the page. */

export type ValueTone = "up" | "down" | "flat";

const MINUS = "−";
const money = new Intl.NumberFormat(undefined, { minimumFractionDigits: 2, maximumFractionDigits: 2 });
const measure = new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 });

export function formatPnl(pnl: number | undefined, unit: PnlUnit = "USD"): string {
  if (pnl === undefined || !Number.isFinite(pnl)) return "P&L pending";
  const sign = pnl < 0 ? MINUS : "+";
  const size = Math.abs(pnl);
  if (isMoney(unit)) return `${sign}${CURRENCIES[unit].sign}${money.format(size)}`;
  if (!isCounted(unit)) return `${sign}${measure.format(size)}%`;
  const { one, many } = COUNTED_UNITS[unit];
  return `${sign}${measure.format(size)} ${size === 1 ? one : many}`;
}

const RIGHT_TO_LEFT = /[\u200f\p{Script=Arabic}\p{Script=Hebrew}]/u;

/**
 * Writes times in the computer's time zone, also after that has changed: an `Intl` formatter keeps the zone in which it
 * was made. So each time is moved by the zone's present offset, and then written as if it were UTC. A time that no calendar
 * has is left blank. One that is written from right to left is isolated, since the text around it would tear it apart.
 */
export function localTime(options: Intl.DateTimeFormatOptions): (time: Date | number) => string {
  const { format } = new Intl.DateTimeFormat(undefined, { ...options, timeZone: "UTC" });
  return (time) => {
    const moved = new Date(Number(time) - new Date(time).getTimezoneOffset() * 60_000);
    if (Number.isNaN(moved.getTime())) return "";
    const text = format(moved);
    return RIGHT_TO_LEFT.test(text) ? `\u2068${text}\u2069` : text;
  };
}

/** Exactly 0 is flat: neither a win nor a loss. */
export function tone(value: number | null | undefined): ValueTone {
  if (!value || !Number.isFinite(value)) return "flat";
  return value < 0 ? "down" : "up";
}

export const TONE_CLASSES: Record<ValueTone, string> = { up: "vl-profit", down: "vl-loss", flat: "vl-muted" };

/** A size on its way to the cloud: "5.0 MB", "512 MB", "1.0 GB". */
export function formatMegabytes(bytes: number): string {
  const megabytes = bytes / 2 ** 20;
  if (!(megabytes > 0)) return "0 MB";
  return megabytes < 1000
    ? `${megabytes.toFixed(megabytes < 10 ? 1 : 0)} MB`
    : `${(megabytes / 1024).toFixed(1)} GB`;
}
