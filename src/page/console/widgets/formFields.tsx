/*
 * Pairs a labelled `Field` with a one-line or a many-line input, and hands the parent the new text
 * instead of the event.
 */
import type { ComponentProps } from "react";
import { Field, type FieldProps, Input, TextArea } from "../../ui/index.ts";

type Labelled<Tag extends "input" | "textarea"> = Omit<ComponentProps<Tag>, "onChange"> &
  Omit<FieldProps, "children"> & { onChange: (text: string) => void };

/**
 * The other props are spread after `id`, so an `id` passed in would replace the one that `Field`
 * ties its label to.
 */
export function LineField({ label, hint, error, onChange, ...input }: Labelled<"input">) {
  return (
    <Field label={label} hint={hint} error={error}>
      {(id) => <Input id={id} {...input} onChange={({ target }) => onChange(target.value)} />}
    </Field>
  );
}

export function LinesField({ label, hint, error, onChange, ...area }: Labelled<"textarea">) {
  return (
    <Field label={label} hint={hint} error={error}>
      {(id) => <TextArea id={id} {...area} onChange={({ target }) => onChange(target.value)} />}
    </Field>
  );
}
