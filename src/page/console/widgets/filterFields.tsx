/*
 * Makes the controls of a filter bar as records that hold a label, the key they edit and a
 * function that draws them. On the way in, `textsOf` turns a stored value into the texts that the
 * controls show and compare; on the way out, each kind that needs it converts the text back to
 * what the filter holds. The sole state kept here is the text being typed; the rest is read from
 * `value`.
 */
import { ChevronDown } from "lucide-react";
import { type ComponentProps, type ReactNode, useState } from "react";
import { classes, Input, Popover, Select, type SelectOption } from "../../ui/index.ts";
import { dayToIso, isoToDay } from "../serviceCalendar.ts";
import type { FilterForm } from "../timeRange.ts";

/** The kinds of field in a filter bar. An empty field reports an empty value, which removes its key from the filter. */

type Key = Exclude<keyof FilterForm, "range">;
type Value = FilterForm[Key];
/** Labels by value, in the order they are offered. */
type Options = Record<string, string>;

interface ControlProps {
  id: string;
  value: Value;
  onChange: (value: unknown) => void;
}

export interface FilterField {
  label: string;
  key: Key;
  control: (props: ControlProps) => ReactNode;
}

/**
 * Evens out single values and lists: undefined gives [], true gives ["true"], and [7, 30] gives
 * ["7", "30"].
 */
const textsOf = (value: Value): string[] => (value === undefined ? [] : [value].flat().map(String));

export const labelledOptions = <Value extends string>(
  values: readonly Value[],
  label: (value: Value) => string,
): SelectOption<Value>[] => values.map((value) => ({ value, label: label(value) }));

/**
 * Keys that are whole numbers lose the given order, because JavaScript lists them first and
 * ascending: ["30", "7"] is offered as 7, then 30.
 */
export const optionsOf = (values: readonly string[], label: (value: string) => string): Options =>
  Object.fromEntries(values.map((value) => [value, label(value)]));

/**
 * The first call fixes how the text is read and the input's attributes; the second gives the
 * label, key and placeholder of one field.
 */
const typedField =
  (read: (typed: string) => unknown, input: ComponentProps<"input"> = {}) =>
  (label: string, key: Key, placeholder?: string): FilterField => ({
    label,
    key,
    // Blank text reports undefined without reaching `read`. A stored list is shown joined by
    // commas, which `commaListField` can split again.
    control: ({ id, value, onChange }) => (
      <TypedInput
        {...input}
        id={id}
        placeholder={placeholder}
        stored={textsOf(value).join(", ")}
        onType={(typed) => onChange(typed.trim() ? read(typed) : undefined)}
      />
    ),
  });

export const textField = typedField((typed) => typed);
export const upperCaseField = typedField((typed) => typed.toUpperCase(), { className: "filter-upper-case" });
/** For a key that takes a list of values, though the field is for one alone. */
export const oneItemField = typedField((typed) => [typed.trim()]);
/**
 * Blank pieces are dropped, so "a, ,b," gives ["a", "b"]. A lone comma gives an empty list, not
 * undefined.
 */
export const commaListField = typedField((typed) =>
  typed
    .split(",")
    .map((piece) => piece.trim())
    .filter(Boolean),
);
/**
 * `find` turns NaN into undefined, which clears the key, yet keeps 0, as it tests the number and
 * not its truth.
 */
export const numberField = typedField((typed) => [Number.parseInt(typed, 10)].find(Number.isFinite), {
  type: "number",
  min: 0,
});

/** Shows the text as typed until the field is left. Read back from the filter it would lose a comma at its end. */
function TypedInput({
  stored,
  onType,
  ...input
}: { stored: string; onType: (typed: string) => void } & ComponentProps<"input">) {
  // Undefined means that `stored` is shown. An empty string differs from it under `??`, so a field
  // that was just cleared stays clear.
  const [typed, setTyped] = useState<string>();
  return (
    <Input
      {...input}
      spellCheck={false}
      value={typed ?? stored}
      onChange={({ target }) => {
        // The text on screen and the filter part here: after "a," the input still shows the comma,
        // while a comma list already holds ["a"].
        setTyped(target.value);
        onType(target.value);
      }}
      onBlur={() => setTyped(undefined)}
    />
  );
}

/** The service counts its days in UTC. */
export const dateField = (label: string, key: Key): FilterField => ({
  label: `${label} (UTC)`,
  key,
  // The input works with days and the filter with ISO times, hence a conversion each way. The
  // fallback to an empty string keeps the input controlled when no date is set.
  control: ({ id, value, onChange }) => (
    <Input
      id={id}
      type="date"
      max="9999-12-31"
      className={classes(value === undefined && "filter-unset")}
      value={textsOf(value).map(isoToDay)[0] ?? ""}
      onChange={({ target }) => onChange(dayToIso(target.value))}
    />
  ),
});

export const selectField = (label: string, key: Key, options: Options, anyLabel = "Any"): FilterField => ({
  label,
  key,
  // The empty choice has no entry in `options` and so reads `anyLabel`. Picking it reports an
  // empty string, not undefined.
  control: ({ id, value, onChange }) => (
    <Select
      id={id}
      className={classes(value === undefined && "filter-unset")}
      value={textsOf(value)[0] ?? ""}
      options={labelledOptions(["", ...Object.keys(options)], (choice) => options[choice] ?? anyLabel)}
      onChange={onChange}
    />
  ),
});

/**
 * The empty choice must be caught first: compared with "true" it would give false, and the filter
 * would ask for No.
 */
export const yesNoField = (label: string, key: Key, yes = "Yes", no = "No"): FilterField =>
  converting(selectField(label, key, { true: yes, false: no }), (choice) =>
    choice === "" ? undefined : choice === "true",
  );

/** Reports the ticked values in the order they were ticked. */
export const multiField = (label: string, key: Key, options: Options): FilterField => ({
  label,
  key,
  control: (props) => <TickBoxes {...props} label={label} options={options} />,
});

/**
 * The boxes work on texts, so ticking 7 and 30 reports ["7", "30"], which becomes [7, 30] again
 * here.
 */
export const numbersField = (label: string, key: Key, numbers: number[]): FilterField =>
  converting(multiField(label, key, optionsOf(numbers.map(String), String)), (ticked) =>
    (ticked as string[]).map(Number),
  );

/**
 * Changes only what the field reports. The stored value is drawn as it is, so `textsOf` must turn
 * it into the texts of the field's own options.
 */
const converting = (field: FilterField, convert: (value: unknown) => unknown): FilterField => ({
  ...field,
  control: (props) => field.control({ ...props, onChange: (value) => props.onChange(convert(value)) }),
});

function TickBoxes({
  id,
  value,
  onChange,
  label,
  options,
}: ControlProps & { label: string; options: Options }) {
  const ticked = textsOf(value);
  // A stored value that has no option is shown as it stands. No ticks join to an empty string,
  // which falls back to "Any".
  const summary = ticked.map((choice) => options[choice] ?? choice).join(", ") || "Any";
  return (
    <Popover
      label={label}
      className="filter-ticks"
      trigger={(trigger) => (
        <button
          {...trigger}
          id={id}
          type="button"
          title={summary}
          className={classes("vl-input filter-multi", ticked.length === 0 && "filter-unset")}
        >
          <span className="vl-truncate">{summary}</span>
          <ChevronDown />
        </button>
      )}
    >
      {() => (
        <fieldset aria-label={label}>
          {Object.entries(options).map(([choice, words]) => (
            <label key={choice}>
              <input
                type="checkbox"
                checked={ticked.includes(choice)}
                onChange={({ target }) =>
                  onChange(target.checked ? [...ticked, choice] : ticked.filter((other) => other !== choice))
                }
              />
              {words}
            </label>
          ))}
        </fieldset>
      )}
    </Popover>
  );
}
