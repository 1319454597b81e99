import { formatPnl, localTime, tone, type ValueTone } from "../../logic/formats.ts";
import type { TradingJournal } from "./journal.ts";
import { journalDateFromKey } from "./journalDates.ts";

export const TONE_COLORS: Record<ValueTone, string> = {
  up: "var(--vl-profit)",
  down: "var(--vl-loss)",
  flat: "var(--vl-text-faint)",
};

export const countLabel = (count: number): string => `${count} ${count === 1 ? "trade" : "trades"}`;

export const percent = (value: number | null): string => (value === null ? "—" : `${value.toFixed(1)}%`);

const shortDate = localTime({ month: "short", day: "numeric" });
const longDate = localTime({ weekday: "short", month: "long", day: "numeric", year: "numeric" });
export const dateLabel = (key: string, long = false): string =>
  (long ? longDate : shortDate)(journalDateFromKey(key));

const month = localTime({ month: "short", year: "numeric" });
const MOST_DATES = 60;
const A_YEAR_MS = 366 * 86_400_000;

/**
 * The dates from which the charting kit chooses, since it measures the label of each, which takes long for the days of
 * many years. Their labels tell the year once the days of one come again.
 */
export function axisDates(days: readonly string[]) {
  const step = Math.ceil(days.length / MOST_DATES);
  const isLong = Date.parse(days.at(-1) ?? "") - Date.parse(days[0] ?? "") > A_YEAR_MS;
  return {
    dates: days.filter((_, index) => (days.length - 1 - index) % step === 0),
    label: (key: string) => (isLong ? month(journalDateFromKey(key)) : dateLabel(key)),
  };
}

const compact = new Intl.NumberFormat(undefined, { notation: "compact", maximumFractionDigits: 1 });
export const formatAxis = (value: number): string => compact.format(value).replace("-", "−");

/** Round figures across the plot, 0 among them. */
export function roundTicks(low: number, high: number): number[] {
  // The axis writes one decimal.
  const rough = Math.max(0.1, (high - low) / 7);
  const magnitude = 10 ** Math.floor(Math.log10(rough));
  const step = [1, 2, 5, 10].map((factor) => factor * magnitude).find((size) => size >= rough)!;
  const first = Math.ceil(low / step);
  return Array.from(
    { length: Math.floor(high / step) - first + 1 },
    (_, index) => (first + index) * step + 0,
  );
}

export interface JournalMetric {
  label: string;
  value: string;
  detail: string;
  explanation: string;
  tone?: ValueTone;
}

export function journalMetrics(journal: TradingJournal): JournalMetric[] {
  const { unit, trades, netPnl, profitFactor, expectancy, wins, losses, breakevens } = journal;
  const { greenDays, redDays, flatDays } = journal;
  const endless = profitFactor === Number.POSITIVE_INFINITY;
  return [
    {
      label: "Cumulative P&L",
      value: trades.length > 0 ? formatPnl(netPnl, unit) : "—",
      detail: `Across ${countLabel(trades.length)}`,
      explanation:
        "Sum of the recorded final P&L on your clips, in the selected unit. Percentage readings are added, not compounded. Fees are included only if the recorded P&L includes them.",
      tone: tone(netPnl),
    },
    {
      label: "Win rate",
      value: percent(journal.winRate),
      detail: `${wins}W · ${losses}L · ${breakevens} flat`,
      explanation:
        "Winning trades divided by all trades with a known P&L in this unit. Breakeven trades count in the total; unknown outcomes do not.",
    },
    {
      label: "Profit factor",
      value: profitFactor === null ? "—" : endless ? "∞" : profitFactor.toFixed(2),
      detail: endless ? "No losing trades" : "Gross profit ÷ gross loss",
      explanation:
        "Total positive P&L divided by the absolute total negative P&L. Infinity means there are profits and no losses. No result is shown for an empty or entirely breakeven journal.",
    },
    {
      label: "Expectancy",
      value: expectancy === null ? "—" : formatPnl(expectancy, unit),
      detail: "Average recorded P&L per trade",
      explanation:
        "Cumulative P&L divided by the number of trades with a known P&L in the selected unit, including breakeven trades.",
      tone: tone(expectancy),
    },
    {
      label: "Day win rate",
      value: percent(journal.dayWinRate),
      detail: `${greenDays} green · ${redDays} red · ${flatDays} flat`,
      explanation:
        "Days whose combined P&L is positive, divided by days with measured trades in this unit. Flat trading days count in the total; days without trades do not.",
    },
  ];
}

/** Which clips the figures leave out. */
export function omissionNote({ pendingCount, otherUnitCount }: TradingJournal): string {
  const notes = [
    pendingCount > 0 &&
      `${pendingCount} ${pendingCount === 1 ? "clip is" : "clips are"} excluded until P&L, unit and closing date are known.`,
    otherUnitCount > 0 &&
      `${otherUnitCount} ${otherUnitCount === 1 ? "clip uses" : "clips use"} another P&L unit; switch units to review them.`,
  ];
  return notes.filter(Boolean).join(" ");
}
