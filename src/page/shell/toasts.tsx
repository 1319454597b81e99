/*
 * Draws the store's toasts as a stack and has each one dismissed by a timer or a press. `usePlace`
 * measures the stack against the last pointer position, and its `small` result sets both the
 * stack's class and the button size. Each `Toast` runs its own timer and reports back to the store
 * through `dismissToast`.
 */
import { Check, TriangleAlert, X } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { type ToastRecord, useVelmoraStore } from "../store/index.ts";
import { Button, classes, IconButton, useAnyDialogOpen } from "../ui/index.ts";
import "./toasts.css";

/**
 * A toast with an action gets twice the time, since its button has to be read and reached.
 */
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
  const dialogOpen = useAnyDialogOpen();
  const { stack, small } = usePlace(toasts, dialogOpen || cornerTaken);
  return (
    <div ref={stack} className={classes("toasts", small && "toasts--small")} role="status" aria-live="polite">
      {toasts.map((toast) => (
        <Toast key={toast.id} toast={toast} buttons={small ? "tiny" : "small"} />
      ))}
    </div>
  );
}

/**
 * Notices leave the corner when it is taken, or when one would come under the pointer, which rests on what is pressed
 * next. They return once all have gone.
 */
function usePlace(toasts: readonly ToastRecord[], cornerTaken: boolean) {
  const stack = useRef<HTMLDivElement>(null);
  // A ref, so that pointer moves do not redraw the stack. It is undefined until the first move.
  const pointer = useRef<PointerEvent>(undefined);
  const [left, setLeft] = useState(false);
  useEffect(() => {
    const follow = (event: PointerEvent) => {
      pointer.current = event;
    };
    addEventListener("pointermove", follow);
    return () => removeEventListener("pointermove", follow);
  }, []);
  // A layout effect runs when the new toast is already laid out but not yet painted, so the stack
  // can be measured and moved without a visible jump.
  useLayoutEffect(() => {
    // Only the left and top edges are compared, so the gap between the stack and the window's edge
    // counts too. With the stack starting at 900, 600, a pointer at 950, 650 is covered and one at
    // 850, 650 is not. A pointer on a notice is left out, or reading one would drive it away.
    const covers = ({ clientX, clientY, target }: PointerEvent) => {
      const corner = stack.current!.getBoundingClientRect();
      const isOnNotice = stack.current!.contains(target as Node);
      return !isOnNotice && clientX > corner.left && clientY > corner.top;
    };
    const leaves = cornerTaken || (pointer.current !== undefined && covers(pointer.current));
    // `before` keeps the stack away even after the pointer has moved off; an empty list clears it.
    setLeft((before) => toasts.length > 0 && (before || leaves));
  }, [toasts, cornerTaken]);
  // `left` is false while there are no toasts, so `cornerTaken` is also read directly. The first
  // toast over a dialog is then small from its first render.
  return { stack, small: cornerTaken || left };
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
  // Holding clears the timer, and letting go starts the full lifetime again. A toast held after 5
  // of its 6 seconds stays 6 more once released.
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
      <IconButton
        label="Dismiss notification"
        size={buttons}
        className="toast-close"
        onClick={() => dismissToast(id)}
      >
        <X />
      </IconButton>
    </div>
  );
}
