import { classes } from "../../ui/index.ts";
import { formatCount, type Maybe, NOT_RECORDED } from "../formats.ts";
import { recorded } from "./facts.tsx";
import "./figures.css";

type KpiTone = "default" | "positive" | "negative" | "warning";

export interface Kpi {
  label: string;
  value: string;
  hint?: string;
  tone?: KpiTone;
}

const LONGEST_LARGE_VALUE = 13;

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

export function KpiGrid({ items }: { items: Kpi[] }) {
  return (
    <dl className="console-box kpis">
      {items.map(({ label, value, hint, tone = "default" }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd
            className={classes(
              "kpi-value vl-num vl-selectable",
              (value.length > LONGEST_LARGE_VALUE || value === NOT_RECORDED) && "kpi-value--long",
            )}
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
