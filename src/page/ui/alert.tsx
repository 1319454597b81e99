import { CircleAlert, CircleCheck, Info, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import "./alert.css";

const ICONS = { info: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

export interface AlertProps {
  tone?: keyof typeof ICONS;
  title?: string;
  action?: ReactNode;
  children?: ReactNode;
}

/** A standing message in the page. Errors are read out at once, the others when there is time. */
export function Alert({ tone = "info", title, action, children }: AlertProps) {
  const Icon = ICONS[tone];
  return (
    <div className={`vl-alert vl-alert--${tone}`} role={tone === "error" ? "alert" : "status"}>
      <Icon aria-hidden />
      <div className="vl-alert-text">
        {title && <strong>{title}</strong>}
        {children && <div>{children}</div>}
      </div>
      {action}
    </div>
  );
}
