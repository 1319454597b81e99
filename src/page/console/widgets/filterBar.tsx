/*
 * Draws the form in which a report's filter is edited. The values live in the parent: an edit goes
 * out through `onChange` as a patch, and comes back in `form`. The time range and the granularity
 * are built in, while the other controls come from `fields` and get their value by key.
 */
import { developerBucket } from "#contract/account/staff.ts";
import { Button, Field, Select } from "../../ui/index.ts";
import { humanLabel } from "../formats.ts";
import { type FilterForm, RANGES, type Range, rangeChoice } from "../timeRange.ts";
import { type FilterField, labelledOptions } from "./filterFields.tsx";
import "./filterBar.css";

interface FilterBarProps {
  form: FilterForm;
  fields: FilterField[];
  /**
   * False while the form holds edits that the report does not show yet. It only brings up the
   * note; Apply stays open either way.
   */
  isApplied: boolean;
  /**
   * Locks Apply and Reset while a report loads. The fields themselves can still be edited.
   */
  busy: boolean;
  /**
   * Gets the changed keys alone. A cleared field may send its key with `undefined`, so the patch
   * must be merged in a way that lets `undefined` replace the old value.
   */
  onChange: (patch: Partial<FilterForm>) => void;
  onApply: () => void;
  onReset: () => void;
}

/** The fields that filter a report. The report is read again only when the filter is applied. */
export function FilterBar({ form, fields, isApplied, busy, onChange, onApply, onReset }: FilterBarProps) {
  return (
    <form
      className="console-box filter-bar"
      data-tour="developer-filters"
      noValidate
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        onApply();
      }}
    >
      <div className="console-row">
        <fieldset className="filter-range" aria-label="Time range">
          {(Object.keys(RANGES) as Range[]).map((range) => (
            <Button
              key={range}
              size="small"
              variant={range === form.range ? "secondary" : "ghost"}
              aria-pressed={range === form.range}
              onClick={() => onChange(rangeChoice(range))}
            >
              {RANGES[range].label}
            </Button>
          ))}
        </fieldset>
        <Field label="Granularity" density="compact" inline>
          {(id) => (
            <Select
              id={id}
              className="filter-granularity"
              value={form.bucket ?? "day"}
              options={labelledOptions(developerBucket.options, humanLabel)}
              onChange={(bucket) => onChange({ bucket })}
            />
          )}
        </Field>
      </div>
      <div className="filter-fields">
        {fields.map(({ label, key, control }) => (
          <Field key={key} label={label} density="compact">
            {(id) => control({ id, value: form[key], onChange: (value) => onChange({ [key]: value }) })}
          </Field>
        ))}
      </div>
      <div className="vl-actions">
        {!isApplied && <span className="console-note">Not applied yet</span>}
        <Button type="submit" size="small" variant="primary" className="filter-button" disabled={busy}>
          {busy ? "Loading" : "Apply"}
        </Button>
        <Button size="small" className="filter-button" disabled={busy} onClick={onReset}>
          Reset
        </Button>
      </div>
    </form>
  );
}
