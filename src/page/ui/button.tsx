/*
 * Draws native buttons, with text or with an icon alone, that share one set of variant and size
 * classes. Props not handled here pass through to the element.
 */
import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes.ts";
import { Spinner } from "./progress.tsx";
import { Tooltip } from "./tooltip.tsx";
import "./button.css";

type ButtonBase = ComponentProps<"button"> & {
  variant?: "primary" | "secondary" | "ghost" | "danger";
  size?: "small" | "medium" | "large";
};

export type ButtonProps = ButtonBase & {
  icon?: ReactNode;
  /** Shows a spinner in the icon's place and takes no presses. */
  busy?: boolean;
};

export function Button({
  variant = "secondary",
  size = "medium",
  icon,
  busy = false,
  className,
  disabled,
  children,
  ...rest
}: ButtonProps) {
  // The rest is spread last, so a caller can replace the type, for example with "submit". As
  // disabled is taken out of it, busy still blocks presses when disabled={false} is passed.
  return (
    <button
      type="button"
      className={classes("vl-button", `vl-button--${variant}`, `vl-button--${size}`, className)}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      {...rest}
    >
      {busy ? <Spinner /> : icon}
      {children}
    </button>
  );
}

export type IconButtonProps = ButtonBase & {
  /** The accessible name, also shown as the tooltip. */
  label: string;
  children: ReactNode;
};

export function IconButton({
  label,
  variant = "ghost",
  size = "medium",
  className,
  children,
  ...rest
}: IconButtonProps) {
  // Here disabled reaches the element through the rest, and an aria-label given there replaces the
  // label as the name.
  return (
    <Tooltip text={label} names>
      <button
        type="button"
        aria-label={label}
        className={classes(
          "vl-button",
          "vl-button--icon",
          `vl-button--${variant}`,
          `vl-button--${size}`,
          className,
        )}
        {...rest}
      >
        {children}
      </button>
    </Tooltip>
  );
}
