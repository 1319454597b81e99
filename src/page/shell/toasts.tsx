import { Check, TriangleAlert, X } from "lucide-react";
import { useEffect } from "react";
import { type ToastRecord, useVelmoraStore } from "../store/index.ts";
import { Button, classes, IconButton, useAnyDialogOpen } from "../ui/index.ts";
import "./toasts.css";

const TOAST_MS = 6_000;
const TOAST_WITH_ACTION_MS = 12_000;

const ICONS: Record<ToastRecord["level"], typeof Check> = {
  success: Check,
  error: X,
  warning: TriangleAlert,
  info: TriangleAlert,
};

export function ToastStack() {
  const toasts = useVelmoraStore((state) => state.toasts);
  const dialogOpen = useAnyDialogOpen();
  return (
    <div className={classes("toasts", dialogOpen && "toasts--dialog")} role="status" aria-live="polite">
      {toasts.map((toast) => (
        <Toast key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function Toast({ toast: { id, level, title, message, action } }: { toast: ToastRecord }) {
  const { dismissToast, setView } = useVelmoraStore.getState();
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
        <p className="vl-selectable">{message}</p>
        {action && (
          <Button
            size="small"
            className="toast-action"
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
