import type { CSSProperties, ReactNode } from "react";
import { classes } from "../../ui/index.ts";
import { formatCount, type Maybe } from "../formats.ts";
import { recorded } from "./facts.tsx";
import "./figures.css";

type KpiTone = "default" | "positive" | "negative" | "warning";

export interface Kpi {
  label: string;
  value: ReactNode;
  /** It is a name or a time, not a figure to compare with the others. */
  isText?: boolean;
  hint?: string;
  tone?: KpiTone;
}

export const countKpi = (label: string, value: Maybe<number>, hint?: string): Kpi => ({
  label,
  value: formatCount(value),
  hint,
});

/** A count that should be zero, and takes the tone when it is not. */
export const troubleKpi = (label: string, value: Maybe<number>, tone: KpiTone, hint?: string): Kpi => ({
  ...countKpi(label, value, hint),
  tone: toneAboveZero(value, tone),
});

export const toneAboveZero = (value: Maybe<number>, tone: KpiTone): KpiTone =>
  (value ?? 0) > 0 ? tone : "default";

/** So many that the last line is not left almost empty. */
const columnsFor = (tiles: number, most: number) => Math.ceil(tiles / Math.ceil(tiles / most));

/** The figures of a grid are written in one size, in which the longest still fits. */
export function KpiGrid({ items, busy }: { items: Kpi[]; busy?: boolean }) {
  const lengths = items.map(({ value, isText }) => (isText ? 0 : String(value).length));
  const style = {
    "--longest-figure": Math.max(1, ...lengths),
    "--wide": columnsFor(items.length, 8),
    "--narrow": columnsFor(items.length, 5),
  } as CSSProperties;
  return (
    <dl className="console-box kpis" aria-busy={busy} style={style}>
      {items.map(({ label, value, isText, hint, tone = "default" }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd
            className={classes("kpi-value vl-num vl-selectable", isText && "kpi-value--text")}
            data-tone={tone}
          >
            {recorded(value)}
          </dd>
          {hint && <dd className="kpi-hint">{hint}</dd>}
        </div>
      ))}
    </dl>
  );
}
