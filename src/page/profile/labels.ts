import type { PostedClipView } from "#contract/account/profile.ts";
import { formatShortTimecode, plainNumber } from "#model/tradeFigures.ts";

/** How the profile and its posted clips write their figures: as the public page does. */

type Pnl = Pick<PostedClipView["pnl"], "amount" | "unit" | "currency">;

export function formatCount(value: number): string {
  const count = Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;
  if (count < 10_000) return count.toLocaleString("en-US");
  const [amount, unit] = count < 999_950 ? [count / 1e3, "k"] : [count / 1e6, "m"];
  return `${Number(amount.toFixed(1))}${unit}`;
}

export const counted = (count: number, thing: "clip" | "view"): string =>
  `${formatCount(count)} ${thing}${count === 1 ? "" : "s"}`;

export const linkHostLabel = (url: string): string =>
  URL.canParse(url) ? new URL(url).host.replace(/^www\./, "") : url;

const UNIT_ENDINGS = { percent: "%", points: " pts", ticks: " ticks", unknown: "" };

export function postedPnlText({ amount, unit, currency }: Pnl): string {
  if (amount === null) return "P&L unknown";
  const sign = amount > 0 ? "+" : "";
  if (unit !== "currency") return sign + plainNumber(amount) + UNIT_ENDINGS[unit];
  if (!currency || !/^[a-z]{3}$/i.test(currency)) return `${sign}${amount.toFixed(2)}`;
  return sign + amount.toLocaleString("en-US", { style: "currency", currency });
}

export const pnlClass = (amount: number | null | undefined): string | undefined =>
  amount ? (amount > 0 ? "vl-profit" : "vl-loss") : undefined;

export const DIRECTION_LABELS = { long: "Long", short: "Short", unknown: undefined };

export const clipSymbolLabel = (symbol: string | null | undefined): string => symbol?.trim() || "Clip";

export function clipDateLabel(iso: string): string | undefined {
  const date = new Date(iso);
  return Number.isNaN(date.getTime()) ? undefined : date.toLocaleDateString("en-US", { dateStyle: "medium" });
}

export const clipDurationLabel = (ms: number | null): string | undefined =>
  ms !== null && ms >= 0 && Number.isFinite(ms) ? formatShortTimecode(ms / 1000) : undefined;
