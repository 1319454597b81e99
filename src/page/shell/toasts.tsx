import { Check, TriangleAlert, X } from "lucide-react";
import { useEffect } from "react";
import { type ToastLevel, type ToastRecord, useVelmoraStore } from "../store/index.ts";
import { Button, IconButton } from "../ui/index.ts";
import "./toasts.css";

const TOAST_MS = 6_000;
const TOAST_WITH_ACTION_MS = 12_000;

const ICONS: Record<ToastLevel, typeof Check> = {
  success: Check,
  error: X,
  warning: TriangleAlert,
  info: TriangleAlert,
};

export function ToastStack() {
  const toasts = useVelmoraStore((state) => state.toasts);
  return (
    <div className="toasts" role="status" aria-live="polite">
      {toasts.map((toast) => (
        <Toast key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function Toast({ toast: { id, level, title, message, action } }: { toast: ToastRecord }) {
  const dismissToast = useVelmoraStore((state) => state.dismissToast);
  const setView = useVelmoraStore((state) => state.setView);
  const lifetime = action ? TOAST_WITH_ACTION_MS : TOAST_MS;

  useEffect(() => {
    const timer = setTimeout(() => dismissToast(id), lifetime);
    return () => clearTimeout(timer);
  }, [id, lifetime, dismissToast]);

  const Icon = ICONS[level];
  return (
    <div className={`toast toast--${level}`} role={level === "error" ? "alert" : undefined}>
      <Icon className="toast-icon" aria-hidden />
      <div className="toast-text">
        <strong>{title}</strong>
        <p>{message}</p>
        {action && (
          <Button
            size="small"
            onClick={() => {
              setView(action.view);
              dismissToast(id);
            }}
          >
            {action.label}
          </Button>
        )}
      </div>
      <IconButton label="Dismiss notification" size="small" onClick={() => dismissToast(id)}>
        <X />
      </IconButton>
    </div>
  );
}
