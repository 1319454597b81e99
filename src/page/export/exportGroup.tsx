import { Check, TriangleAlert } from "lucide-react";
import { type ReactNode, useId } from "react";
import { classes } from "../ui/index.ts";

/** The pieces of which the export dialog is made. */

interface GroupProps {
  title: string;
  hint?: string;
  warning?: ReactNode;
  /** Takes a whole row, with its hint beside the title. */
  wide?: boolean;
  children: ReactNode;
}

export const Group = ({ title, hint, warning, wide, children }: GroupProps) => (
  <section className={classes("export-group", wide && "export-group--wide")}>
    <h3>{title}</h3>
    {children}
    {hint && <p className="export-hint">{hint}</p>}
    {warning}
  </section>
);

interface RadiosProps<Id extends string | number> {
  value: Id;
  options: readonly { value: Id; label: string; figure: string; detail: string; warning?: string }[];
  /** Each option keeps room for a warning as long as this, so that nothing moves when one appears. */
  longestWarning?: string;
  onChange: (id: Id) => void;
}

export function Radios<Id extends string | number>({
  value,
  options,
  longestWarning,
  onChange,
}: RadiosProps<Id>) {
  const name = useId();
  return (
    <div className="export-radios">
      {options.map(({ value: id, label, figure, detail, warning }) => (
        <label key={id}>
          <input type="radio" name={name} checked={id === value} onChange={() => onChange(id)} />
          <strong>{label}</strong>
          <span className="vl-num vl-muted">{figure}</span>
          {id === value && <Check aria-hidden />}
          <small>{detail}</small>
          {longestWarning && (
            <small className="export-warning" data-longest={longestWarning}>
              {warning && <TriangleAlert aria-hidden />}
              <span>{warning}</span>
            </small>
          )}
        </label>
      ))}
    </div>
  );
}
