import { Search } from "lucide-react";
import {
  type ComponentProps,
  type CSSProperties,
  createElement,
  type InputEvent,
  type ReactNode,
  useId,
  useState,
  type WheelEvent,
} from "react";
import { clamp } from "#model/clamp.ts";
import type { Rect } from "#model/geometry.ts";
import { plainDigits } from "#model/plainDigits.ts";
import { classes } from "../classes.ts";
import "./fields.css";

export interface FieldProps {
  label: string;
  hint?: ReactNode;
  /** What is wrong with the value. */
  error?: string;
  /** "compact" where many stand together, "roomy" where a few are all there is. */
  density?: "compact" | "roomy";
  /** The label stands beside the control. */
  inline?: boolean;
  /** The control, given the id that ties it to its label. */
  children: (id: string) => ReactNode;
}

export function Field({ label, hint, error, density, inline, children }: FieldProps) {
  const id = useId();
  return (
    <div className={classes("vl-field", density && `vl-field--${density}`, inline && "vl-field--inline")}>
      <label htmlFor={id}>{label}</label>
      {children(id)}
      {hint && <p className="vl-field-hint">{hint}</p>}
      {error && <FieldError id={`${id}-error`}>{error}</FieldError>}
    </div>
  );
}

/** Several controls below one label, each with a name of its own. */
export const FieldGroup = ({ label, children }: { label: ReactNode; children: ReactNode }) => (
  <div className="vl-field">
    <span className="vl-field-label">{label}</span>
    {children}
  </div>
);

/** What is wrong with what was entered, read out as soon as it shows. */
export const FieldError = ({ className, ...rest }: ComponentProps<"p">) => (
  <p role="alert" className={classes("vl-field-error", className)} {...rest} />
);

/** What ties the control of a `Field` to its error. */
export const errorProps = (id: string, error: string | undefined) =>
  error ? { "aria-invalid": true, "aria-describedby": `${id}-error` } : {};

export function Input({ className, ...rest }: ComponentProps<"input">) {
  return (
    <input
      className={classes("vl-input", className)}
      {...(rest.type === "number" && NUMBER_ENTRY)}
      {...rest}
    />
  );
}

const HAS_DECIMAL_COMMA = new Intl.NumberFormat().format(0.5).includes(",");

/**
 * Where numbers have a point, the browser would leave out the comma of "1,5", as many keyboards write it, and make 15. It
 * also leaves out every digit of an Arabic or Persian keyboard.
 */
function takeEveryKeyboard(event: InputEvent<HTMLInputElement>) {
  const plain = event.data === "," && !HAS_DECIMAL_COMMA ? "." : plainDigits(event.data);
  if (plain === event.data) return;
  event.preventDefault();
  document.execCommand("insertText", false, plain);
}

const NUMBER_ENTRY = {
  onBeforeInput: takeEveryKeyboard,
  // In the focused field the wheel would change the number, in place of scrolling.
  onWheel: ({ currentTarget }: WheelEvent<HTMLInputElement>) => currentTarget.blur(),
};

export const TextArea = (props: ComponentProps<"textarea">) => <textarea className="vl-input" {...props} />;

export interface SearchFieldProps {
  label: string;
  placeholder?: string;
  value: string;
  onChange: (value: string) => void;
}

export function SearchField({ label, placeholder = label, value, onChange }: SearchFieldProps) {
  return (
    <span className="vl-search">
      <Search aria-hidden />
      <Input
        type="search"
        aria-label={label}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </span>
  );
}

export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
}

export interface SelectProps<Value extends string>
  extends Omit<ComponentProps<"select">, "value" | "onChange"> {
  value: Value;
  options: readonly SelectOption<Value>[];
  onChange: (value: Value) => void;
}

export function Select<Value extends string>({
  value,
  options,
  onChange,
  className,
  ...rest
}: SelectProps<Value>) {
  return (
    <select
      className={classes("vl-input", "vl-select", className)}
      value={value}
      onChange={(event) => onChange(event.target.value as Value)}
      {...rest}
    >
      {/* The browser copies the chosen option into this element. A long one can end in an ellipsis only here. */}
      <button type="button">{createElement("selectedcontent")}</button>
      {options.map((option) => (
        <option key={option.value} value={option.value}>
          {option.label}
        </option>
      ))}
    </select>
  );
}

export interface NumberFieldProps {
  label: string;
  /** A fraction, shown as a percentage. */
  value: number;
  min?: number;
  onChange: (value: number) => void;
}

/** A percentage. It passes on what is typed and leaves the limits to whoever owns the value. */
export function NumberField({ label, value, min = 0, onChange }: NumberFieldProps) {
  const [draft, setDraft] = useState<string>();
  return (
    <label className="vl-number">
      <span>{label}</span>
      <span className="vl-number-box">
        <input
          type="number"
          className="vl-input vl-num"
          step={0.5}
          min={min * 100}
          max={100}
          value={draft ?? Math.round(value * 1000) / 10}
          {...NUMBER_ENTRY}
          onChange={({ target, nativeEvent }) => {
            // What is typed stays as it is until the field is left. The field's arrows show the stored value at once.
            setDraft(nativeEvent instanceof InputEvent ? target.value : undefined);
            onChange(Number(target.value) / 100);
          }}
          onBlur={() => setDraft(undefined)}
        />
        <span aria-hidden>%</span>
      </span>
    </label>
  );
}

export interface SliderFieldProps {
  label: string;
  hint?: string;
  value: number;
  min: number;
  max: number;
  step: number;
  format: (value: number) => string;
  /** "roomy" among settings, whose labels it then matches. */
  density?: "roomy";
  disabled?: boolean;
  onChange: (value: number) => void;
  /** Called when the pointer or the key is released. */
  onSettle?: () => void;
}

export function SliderField(props: SliderFieldProps) {
  const { label, hint, value, min, max, step, format, density, disabled, onChange, onSettle } = props;
  return (
    <label className={classes("vl-slider", density && `vl-slider--${density}`)}>
      <span className="vl-slider-head">
        <span>{label}</span>
        {hint && <em>{hint}</em>}
        <code className="vl-slider-value" aria-hidden>
          {format(value)}
        </code>
      </span>
      <input
        type="range"
        className="vl-range"
        aria-valuetext={format(value)}
        style={rangeFillStyle(value, min, max)}
        min={min}
        max={max}
        step={step}
        disabled={disabled}
        value={value}
        onChange={(event) => onChange(event.target.valueAsNumber)}
        onPointerUp={onSettle}
        onKeyUp={onSettle}
      />
    </label>
  );
}

/** The share of a slider's track that is drawn in the accent colour. */
export function rangeFillStyle(value: number, min: number, max: number): CSSProperties {
  const span = max - min;
  const ratio = span > 0 ? (value - min) / span : 0;
  return { "--vl-range-fill": `${clamp(ratio * 100, 0, 100)}%` } as CSSProperties;
}

interface RectFieldsProps {
  labels: [x: string, y: string, width: string, height: string];
  rect: Rect;
  /** The least width and height. */
  smallest: number;
  onChange: (rect: Rect) => void;
}

export const RectFields = ({ labels, rect, smallest, onChange }: RectFieldsProps) => (
  <div className="vl-rect">
    {(["x", "y", "width", "height"] as const).map((side, index) => (
      <NumberField
        key={side}
        label={labels[index]!}
        value={rect[side]}
        min={index < 2 ? 0 : smallest}
        onChange={(value) => onChange({ ...rect, [side]: value })}
      />
    ))}
  </div>
);
