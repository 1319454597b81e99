import { Check, Info, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import "./alert.css";

const ICONS = { info: Info, success: Check, warning: TriangleAlert, error: TriangleAlert };

export interface AlertProps {
  tone?: keyof typeof ICONS;
  icon?: typeof Info;
  /** Screen readers interrupt themselves to read it out, as they do for every error. */
  urgent?: boolean;
  title?: string;
  action?: ReactNode;
  children?: ReactNode;
}

/** A standing message in the page. */
export function Alert({
  tone = "info",
  icon: Icon = ICONS[tone],
  urgent = tone === "error",
  title,
  action,
  children,
}: AlertProps) {
  return (
    <div className={`vl-alert vl-alert--${tone}`} role={urgent ? "alert" : "status"}>
      <Icon aria-hidden />
      <div className="vl-alert-text">
        {title && <strong>{title}</strong>}
        {children && <div>{children}</div>}
      </div>
      {action}
    </div>
  );
}
