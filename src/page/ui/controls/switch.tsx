import type { ReactNode } from "react";
import { classes } from "../classes.ts";
import "./switch.css";

export interface SwitchProps {
  checked: boolean;
  disabled?: boolean;
  label: string;
  onChange: (checked: boolean) => void;
}

export function Switch({ checked, disabled = false, label, onChange }: SwitchProps) {
  return (
    <input
      type="checkbox"
      role="switch"
      className="vl-switch"
      aria-label={label}
      aria-checked={checked}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
}

export interface ToggleSettingProps extends SwitchProps {
  description?: ReactNode;
}

/** A row whose whole width switches the setting. */
export function ToggleSetting({
  label,
  description,
  checked,
  disabled = false,
  onChange,
}: ToggleSettingProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is the control
    <label className={classes("vl-setting", disabled && "vl-setting--disabled")}>
      <span className="vl-setting-text">
        <strong>{label}</strong>
        {description !== undefined && <span>{description}</span>}
      </span>
      <Switch label={label} checked={checked} disabled={disabled} onChange={onChange} />
    </label>
  );
}
