import type { ReactNode } from "react";
import { Tooltip } from "../floating/tooltip.tsx";
import "./pillTabs.css";

interface SegmentedOption<Value> {
  value: Value;
  label: string;
  /** Shown in place of the label, which becomes the tooltip. */
  icon?: ReactNode;
  /** The font weight of the label, for options that stand for font weights. */
  weight?: number;
}

export interface SegmentedProps<Value> {
  label: string;
  value: Value;
  options: readonly SegmentedOption<Value>[];
  onChange: (value: Value) => void;
}

/** Chooses one of a few values, which are all in view. `PillTabs` looks alike, and switches between panels. */
export function Segmented<Value>({ label, value, options, onChange }: SegmentedProps<Value>) {
  return (
    <fieldset className="vl-tabs" aria-label={label}>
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
