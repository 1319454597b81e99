import type { Side } from "#model/clip.ts";
import { COUNTED_UNITS, isCounted, type PnlUnit } from "#model/pnlUnits.ts";
import { formatPnlValue, plainNumber } from "#model/tradeFigures.ts";

/** How the status pill writes amounts, sizes and durations. */

/** Whole numbers plain, all others with two decimals. */
const trimNumber = (value: number): string => (Number.isInteger(value) ? String(value) : value.toFixed(2));

/** "+$125.50", "-2.50 pips", "+1.23%". */
export function formatPnl(amount: number, unit: PnlUnit | undefined): string {
  if (unit && !isCounted(unit)) return formatPnlValue(amount, unit);
  const sign = amount > 0 ? "+" : amount < 0 ? "-" : "";
  return `${sign}${trimNumber(Math.abs(amount))}${unit ? ` ${COUNTED_UNITS[unit].short}` : ""}`;
}

/** "2 long", "0.004 short"; without a known side the sign of the quantity tells it. */
export function formatQuantity(quantity: number, direction?: Side): string {
  const side = direction ?? (quantity > 0 ? "long" : quantity < 0 ? "short" : undefined);
  const size = Math.abs(quantity);
  const rounded = trimNumber(size);
  return [Number(rounded) === size ? rounded : plainNumber(size), side].filter(Boolean).join(" ");
}

/** "42s", "1m 05s". */
export function formatDuration(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  return whole < 60 ? `${whole}s` : `${Math.floor(whole / 60)}m ${String(whole % 60).padStart(2, "0")}s`;
}
