import type { ReactNode } from "react";
import { NOT_RECORDED } from "../formats.ts";

/** Words that stand in for a value, and step back behind the real ones. */
export const absent = (words: string) => <span className="console-absent">{words}</span>;

/** No cell stays empty. */
export function recorded(value: ReactNode): ReactNode {
  const missing = value == null || value === NOT_RECORDED || (typeof value === "string" && !value.trim());
  return missing ? absent(NOT_RECORDED) : value;
}

export const fixedWidth = (text: ReactNode) => (text ? <code>{text}</code> : null);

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
