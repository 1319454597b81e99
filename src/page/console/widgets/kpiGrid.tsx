/*
 * Builds key figures as plain records and draws them as a grid. The makers format the value up
 * front, so `KpiGrid` shows it untouched and falls back to the default tone where none is given.
 */
import type { ReactNode } from "react";
import { formatCents, formatCount, joinPresent, type Maybe } from "../formats.ts";
import "./figures.css";

type KpiTone = "default" | "positive" | "negative" | "warning";

export interface Kpi {
  /**
   * Also the React key in `KpiGrid`, so it must be unique within one grid.
   */
  label: string;
  value: ReactNode;
  hint?: string;
  tone?: KpiTone;
}

export const countKpi = (label: string, value: Maybe<number>, hint?: string): Kpi => ({
  label,
  value: formatCount(value),
  hint,
});

/** An amount that leaves out whatever was paid in other currencies. */
export const moneyKpi = (
  label: string,
  cents: Maybe<number>,
  currency: Maybe<string>,
  hint?: string,
): Kpi => ({
  label,
  value: formatCents(cents, currency),
  hint: joinPresent([currency && `${currency.toUpperCase()} only`, hint]),
});

/** A count that should be zero, and takes the tone when it is not. */
export const troubleKpi = (label: string, value: Maybe<number>, tone: KpiTone, hint?: string): Kpi => ({
  ...countKpi(label, value, hint),
  tone: toneAboveZero(value, tone),
});

/**
 * A missing value counts as zero: with the tone "warning", 3 gives "warning", while 0 and null
 * give "default".
 */
export const toneAboveZero = (value: Maybe<number>, tone: KpiTone): KpiTone =>
  (value ?? 0) > 0 ? tone : "default";

export function KpiGrid({ items, busy }: { items: Kpi[]; busy?: boolean }) {
  return (
    <dl className="kpis" aria-busy={busy}>
      {items.map(({ label, value, hint, tone = "default" }) => (
        <div key={label} className="console-box">
          <dt>{label}</dt>
          <dd className="kpi-value vl-selectable" data-tone={tone}>
            {value}
          </dd>
          {hint && <dd className="kpi-hint">{hint}</dd>}
        </div>
      ))}
    </dl>
  );
}
