import { Check, Info, TriangleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import {
  foremostToast,
  isUrgent,
  type ToastLevel,
  type ToastRecord,
  useVelmoraStore,
} from "../store/index.ts";
import { Button, IconButton, useAnyDialogOpen } from "../ui/index.ts";
import "./toasts.css";

const TOAST_MS = 6_000;
const TOAST_WITH_ACTION_MS = 12_000;
/** Whoever looks has read its title by then. */
const READ_MS = 2_000;

const ICONS: Record<ToastLevel, typeof Check> = {
  success: Check,
  error: X,
  warning: TriangleAlert,
  info: Info,
};

/** Lower than the page is made for: several toasts would cover most of it. */
const isLowWindow = () => window.innerHeight < 700;

/** Where there is room for one toast, the others wait, and their time has not begun. */
export function ToastStack() {
  const toasts = useVelmoraStore((state) => state.toasts);
  const dialogOpen = useAnyDialogOpen();
  // A style sheet's `body:has()` would have the whole page styled anew whenever anything is added to it.
  const freeCorner = useVelmoraStore(({ editorClip, view, mergeSelection, layoutDraft }) => {
    if (editorClip || (view === "templates" && layoutDraft)) return "editor";
    return view === "library" && mergeSelection.length > 0 ? "merging" : "corner";
  });
  const place = dialogOpen ? "dialog" : freeCorner;
  const hasRoomForOne = place === "dialog" || place === "editor" || isLowWindow();
  const shown = hasRoomForOne ? foremostToast(toasts) : toasts;
  return (
    <div className={`toasts toasts--${place}`} role="status" aria-live="polite">
      {shown.map((toast) => (
        <Toast key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function Toast({ toast }: { toast: ToastRecord }) {
  const { id, level, title, message, action: offered } = toast;
  const urgent = isUrgent(toast);
  const dismissToast = useVelmoraStore((state) => state.dismissToast);
  const setView = useVelmoraStore((state) => state.setView);
  const isThere = useVelmoraStore(({ view, editorClip }) => view === offered?.view && !editorClip);
  const action = isThere ? undefined : offered;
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

  // News that makes room for newer news is not told again.
  useEffect(() => {
    const shownAt = Date.now();
    return () => {
      if (!urgent && Date.now() - shownAt > READ_MS) dismissToast(id);
    };
  }, [id, urgent, dismissToast]);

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
