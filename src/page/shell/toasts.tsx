import { Check, TriangleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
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

/** `cornerTaken`: somebody works with something in the window's corner, where notices would cover it. */
export function ToastStack({ cornerTaken }: { cornerTaken: boolean }) {
  const toasts = useVelmoraStore((state) => state.toasts);
  const small = useAnyDialogOpen() || cornerTaken;
  return (
    <div className={classes("toasts", small && "toasts--small")} role="status" aria-live="polite">
      {toasts.map((toast) => (
        <Toast key={toast.id} toast={toast} buttons={small ? "tiny" : "small"} />
      ))}
    </div>
  );
}

interface ToastProps {
  toast: ToastRecord;
  buttons: "tiny" | "small";
}

function Toast({ toast: { id, level, title, message, action }, buttons }: ToastProps) {
  const { dismissToast, setView } = useVelmoraStore.getState();
  const lifetime = action ? TOAST_WITH_ACTION_MS : TOAST_MS;
  /** Pointed at or focused: somebody reads it, or is about to press. */
  const [held, setHeld] = useState(false);
  const hold = () => setHeld(true);
  const release = () => setHeld(false);
  useEffect(() => {
    if (held) return;
    const timer = setTimeout(() => dismissToast(id), lifetime);
    return () => clearTimeout(timer);
  }, [id, lifetime, held, dismissToast]);

  const Icon = ICONS[level];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notices that it is being read
    <div
      className={`toast toast--${level}`}
      role={level === "error" ? "alert" : undefined}
      onPointerMove={hold}
      onPointerLeave={release}
      onFocus={hold}
      onBlur={release}
    >
      <Icon className="toast-icon" aria-hidden />
      <div className="toast-text">
        <strong>{title}</strong> <p className="vl-selectable">{message}</p>
      </div>
      {action && (
        <Button
          size={buttons}
          className="toast-action"
          onClick={() => {
            setView(action.view);
            dismissToast(id);
          }}
        >
          {action.label}
        </Button>
      )}
      <IconButton label="Dismiss notification" size={buttons} onClick={() => dismissToast(id)}>
        <X />
      </IconButton>
    </div>
  );
}
