import type { ComponentProps, MouseEvent, ReactNode } from "react";
import { classes } from "../classes.ts";
import { Tooltip } from "../floating/tooltip.tsx";
import { Spinner } from "../progress.tsx";
import "./button.css";

type ButtonBase = ComponentProps<"button"> & {
  variant?: "primary" | "secondary" | "ghost" | "danger";
  /** "tiny" for what appears on a row of a list. */
  size?: "tiny" | "small" | "medium" | "large";
  /** "compact" in a row of tools: with less space beside the text, and in a narrow row or window with the icon alone. */
  density?: "compact";
  /** "heading" for a title that a press changes. */
  tone?: "heading";
  /** The tooltip. */
  hint?: string;
  /** Why it takes no presses now. It keeps its place in the Tab order and tells the reason as its tooltip. */
  disabledReason?: string;
};

export type ButtonProps = ButtonBase & {
  icon?: ReactNode;
  /** Takes no presses, but keeps the focus for when the work is done. */
  busy?: boolean;
  /** Turns in the icon's place while it is busy; a ring unless given. */
  busyIcon?: ReactNode;
};

export function Button(props: ButtonProps) {
  const { icon, busy = false, busyIcon = <Spinner />, hint, disabled, children, ...rest } = props;
  const button = (
    <button type="button" disabled={disabled} aria-busy={busy || undefined} {...attributes(rest, busy)}>
      {busy ? busyIcon : icon}
      {children}
    </button>
  );
  // The tooltip's wrapper stays also while there is no text: without it React would make a new button, and the focus
  // would be lost.
  if (!("hint" in props || "disabledReason" in props)) return button;
  const text = props.disabledReason ?? hint;
  return (
    <Tooltip text={text} names={text === children}>
      {button}
    </Tooltip>
  );
}

export type IconButtonProps = ButtonBase & {
  /** The accessible name, and the tooltip unless there is a hint or a reason. */
  label: string;
  /** A disc, as a player's main button. */
  round?: boolean;
  children: ReactNode;
};

export function IconButton({ label, hint, variant = "ghost", round, className, ...rest }: IconButtonProps) {
  const text = rest.disabledReason ?? hint ?? label;
  return (
    <Tooltip text={text} names={text === label}>
      <button
        type="button"
        aria-label={label}
        {...attributes({
          ...rest,
          variant,
          className: classes("vl-button--icon", round && "vl-button--round", className),
        })}
      />
    </Tooltip>
  );
}

function attributes(
  { variant = "secondary", size = "medium", density, tone, className, disabledReason, ...rest }: ButtonBase,
  busy = false,
) {
  return {
    ...rest,
    className: classes(
      "vl-button",
      `vl-button--${variant}`,
      `vl-button--${size}`,
      density && `vl-button--${density}`,
      tone && `vl-button--${tone}`,
      className,
    ),
    ...((busy || disabledReason !== undefined) && {
      "aria-disabled": true,
      onClick: (event: MouseEvent) => event.preventDefault(),
    }),
  };
}
