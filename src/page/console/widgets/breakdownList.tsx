/*
 * Draws a titled list of values with bars scaled to the largest one, or a short note when there
 * are no items.
 */
import type { Breakdown, Unchecked } from "#contract/account/staffAnswers.ts";
import { formatCount, isNumber, listOf, type Maybe } from "../formats.ts";
import { recorded } from "./facts.tsx";
import "./figures.css";

/**
 * The least share of the full width that a bar gets, so that small values stay visible.
 */
const SHORTEST_BAR = 0.02;

interface BreakdownListProps {
  title: string;
  breakdown: Maybe<Unchecked<Breakdown>>;
  format?: (value: Maybe<number>) => string;
}

export function BreakdownList({ title, breakdown, format = formatCount }: BreakdownListProps) {
  const items = listOf(breakdown?.items);
  // The leading 0 keeps Math.max from returning -Infinity when no item has a number.
  const largest = Math.max(0, ...items.map((item) => item.value).filter(isNumber));
  // With a largest value of 200, 50 gives 0.25 and 1 gives 0.02 instead of 0.005. If nothing is
  // above zero, every bar is empty and no division by zero happens.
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
              <span className="vl-truncate" title={label ?? undefined}>
                {recorded(label)}
              </span>
              <span className="breakdown-bar">
                <span style={{ width: `${share(value) * 100}%` }} />
              </span>
              <span className="breakdown-value">{format(value)}</span>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
