import { Check, Info, TriangleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import { type ToastLevel, type ToastRecord, useVelmoraStore } from "../store/index.ts";
import { Button, IconButton, useAnyDialogOpen } from "../ui/index.ts";
import "./toasts.css";

const TOAST_MS = 6_000;
const TOAST_WITH_ACTION_MS = 12_000;

const ICONS: Record<ToastLevel, typeof Check> = {
  success: Check,
  error: X,
  warning: TriangleAlert,
  info: Info,
};

/** Lower than the page is made for: several toasts would cover most of it. */
const isLowWindow = () => window.innerHeight < 700;

/** Where there is room for one toast, errors come first. The others wait, and their time has not begun. */
export function ToastStack() {
  const toasts = useVelmoraStore((state) => state.toasts);
  const dialogOpen = useAnyDialogOpen();
  // A style sheet's `body:has()` would have the whole page styled anew whenever anything is added to it.
  const freeCorner = useVelmoraStore(({ editorClip, view, mergeSelection, layoutDraft }) => {
    if (editorClip || (view === "templates" && layoutDraft)) return "editor";
    return view === "library" && mergeSelection.length > 0 ? "merging" : "corner";
  });
  const errors = toasts.filter(({ level }) => level === "error");
  const place = dialogOpen ? "dialog" : freeCorner;
  const shown =
    place === "dialog" || place === "editor" || isLowWindow()
      ? (errors.length > 0 ? errors : toasts).slice(-1)
      : toasts;
  return (
    <div className={`toasts toasts--${place}`} role="status" aria-live="polite">
      {shown.map((toast) => (
        <Toast key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function Toast({ toast: { id, level, title, message, action } }: { toast: ToastRecord }) {
  const dismissToast = useVelmoraStore((state) => state.dismissToast);
  const setView = useVelmoraStore((state) => state.setView);
  const lifetime = action ? TOAST_WITH_ACTION_MS : TOAST_MS;
  /** Pointed at or focused: someone reads it, or copies the place it names. */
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
