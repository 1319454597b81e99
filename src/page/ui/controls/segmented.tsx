import type { ReactNode } from "react";
import { Tooltip } from "../floating/tooltip.tsx";
import "./pillTabs.css";

interface SegmentedOption<Value> {
  value: Value;
  label: string;
  /** Shown in place of the label, which becomes the tooltip. */
  icon?: ReactNode;
  /** The label is written in this weight, where that is what it chooses. */
  weight?: number;
}

export interface SegmentedProps<Value> {
  label: string;
  value: Value;
  options: readonly SegmentedOption<Value>[];
  disabled?: boolean;
  onChange: (value: Value) => void;
}

/** One of a few values, all in view. `PillTabs` is its like for switching between panels. */
export function Segmented<Value>({ label, value, options, disabled, onChange }: SegmentedProps<Value>) {
  return (
    <fieldset className="vl-tabs" aria-label={label} disabled={disabled}>
      {options.map((option) => (
        <Tooltip key={option.label} text={option.icon ? option.label : undefined} names>
          <button
            type="button"
            className="vl-tab"
            aria-label={option.icon ? option.label : undefined}
            aria-pressed={option.value === value}
            style={{ fontWeight: option.weight }}
            onClick={() => onChange(option.value)}
          >
            {option.icon ?? option.label}
          </button>
        </Tooltip>
      ))}
    </fieldset>
  );
}
