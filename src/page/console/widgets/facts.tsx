import type { ReactNode } from "react";
import { NOT_RECORDED } from "../formats.ts";

/** Puts "not recorded" in the place of a missing or empty value. */
export const recorded = (value: ReactNode): ReactNode =>
  value == null || (typeof value === "string" && !value.trim()) ? NOT_RECORDED : value;

export const fixedWidth = (text: ReactNode) => <code>{recorded(text)}</code>;

/** Labels and their values, in the order given. */
export function Facts({ items }: { items: Record<string, ReactNode> }) {
  return (
    <dl className="console-facts vl-selectable">
      {Object.entries(items).map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{recorded(value)}</dd>
        </div>
      ))}
    </dl>
  );
}
