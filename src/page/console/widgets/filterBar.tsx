import { useId } from "react";
import { type DeveloperFilter, developerBucket } from "#contract/account/staff.ts";
import { Button, Field, Select } from "../../ui/index.ts";
import { humanLabel } from "../formats.ts";
import { activePreset, DEVELOPER_RANGE_PRESETS, rangeFilter } from "../timeRange.ts";
import { type FilterField, labelledOptions } from "./filterFields.tsx";
import "./filterBar.css";

interface FilterBarProps {
  filter: DeveloperFilter;
  fields: FilterField[];
  busy: boolean;
  onChange: (patch: DeveloperFilter) => void;
  onApply: () => void;
  onReset: () => void;
}

/** Edits change the filter at once; nothing is read until it is applied. */
export function FilterBar({ filter, fields, busy, onChange, onApply, onReset }: FilterBarProps) {
  const granularityId = useId();
  const active = activePreset(filter);
  return (
    <form
      className="console-box filter-bar"
      data-tour="developer-filters"
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        onApply();
      }}
    >
      <div className="console-row">
        <fieldset className="filter-range" aria-label="Time range">
          {DEVELOPER_RANGE_PRESETS.map((preset) => (
            <Button
              key={preset.id}
              size="small"
              variant={preset === active ? "secondary" : "ghost"}
              aria-pressed={preset === active}
              onClick={() => onChange(rangeFilter(preset))}
            >
              {preset.label}
            </Button>
          ))}
        </fieldset>
        <label className="console-note" htmlFor={granularityId}>
          Granularity
        </label>
        <Select
          id={granularityId}
          className="filter-granularity"
          value={filter.bucket ?? "day"}
          options={labelledOptions(developerBucket.options, humanLabel)}
          onChange={(bucket) => onChange({ bucket })}
        />
      </div>
      <div className="filter-fields">
        {fields.map(({ label, key, control }) => (
          <Field key={key} label={label}>
            {(id) => control({ id, value: filter[key], onChange: (value) => onChange({ [key]: value }) })}
          </Field>
        ))}
      </div>
      <div className="vl-actions filter-buttons">
        <Button type="submit" size="small" variant="primary" disabled={busy}>
          {busy ? "Loading" : "Apply"}
        </Button>
        <Button size="small" disabled={busy} onClick={onReset}>
          Reset
        </Button>
      </div>
    </form>
  );
}
