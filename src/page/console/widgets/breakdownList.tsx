import type { CSSProperties } from "react";
import type { Breakdown, Unchecked } from "#contract/account/staffAnswers.ts";
import { formatCount, isNumber, listOf, type Maybe } from "../formats.ts";
import { recorded } from "./facts.tsx";
import "./figures.css";

const SHORTEST_BAR = 0.02;

export interface BreakdownFormat {
  /** A count unless given. */
  value?: (value: Maybe<number>) => string;
  /** For keys that the tables tell in words. */
  label?: (key: Maybe<string>) => string;
}

interface BreakdownListProps {
  title: string;
  breakdown: Maybe<Unchecked<Breakdown>>;
  format?: BreakdownFormat;
}

export function BreakdownList({ title, breakdown, format = {} }: BreakdownListProps) {
  const items = listOf(breakdown?.items);
  const largest = Math.max(0, ...items.map((item) => item.value).filter(isNumber));
  const share = (value: Maybe<number>) => (largest > 0 ? Math.max(SHORTEST_BAR, (value ?? 0) / largest) : 0);
  return (
    <section className="console-box console-figure breakdown">
      <h2>{title}</h2>
      {items.length === 0 ? (
        <p className="console-note">Nothing in this window.</p>
      ) : (
        <ul aria-label={title}>
          {items.map(({ key, label, value }) => (
            <li key={key ?? label}>
              <span
                className="breakdown-bar vl-truncate"
                title={label ?? undefined}
                style={{ "--share": `${share(value) * 100}%` } as CSSProperties}
              >
                {recorded(format.label ? format.label(label) : label)}
              </span>
              <span className="vl-num breakdown-value">{(format.value ?? formatCount)(value)}</span>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
