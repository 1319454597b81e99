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

interface SettingLook {
  description?: ReactNode;
  /** "compact" where many stand together, "roomy" for the one that heads its card. */
  density?: "compact" | "roomy";
}

export interface ToggleSettingProps extends SwitchProps, SettingLook {}

/** A row whose whole width switches the setting. */
export function ToggleSetting({
  label,
  description,
  density,
  checked,
  disabled = false,
  onChange,
}: ToggleSettingProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is the control
    <label className={settingClass(density, disabled)}>
      <SettingText label={label} description={description} />
      <Switch label={label} checked={checked} disabled={disabled} onChange={onChange} />
    </label>
  );
}

export interface SettingProps extends SettingLook {
  label: ReactNode;
  icon?: ReactNode;
  /** What changes the setting, or tells its state. */
  children: ReactNode;
}

/** A row like a `ToggleSetting`, for what is more than on or off. */
export const Setting = ({ label, description, density, icon, children }: SettingProps) => (
  <div className={settingClass(density)}>
    {icon}
    <SettingText label={label} description={description} />
    {children}
  </div>
);

const settingClass = (density: SettingLook["density"], disabled = false) =>
  classes("vl-setting", density && `vl-setting--${density}`, disabled && "vl-setting--disabled");

const SettingText = ({ label, description }: Pick<SettingProps, "label" | "description">) => (
  <span className="vl-setting-text">
    <strong>{label}</strong>
    {description !== undefined && <span>{description}</span>}
  </span>
);
