import type { AppFields, ToastRecord } from "./state.ts";

const MAX_TOASTS = 4;
let toastSequence = 0;

export function createToast(
  level: ToastRecord["level"],
  title: string,
  message: string,
  more?: Pick<ToastRecord, "action" | "clipId">,
): ToastRecord {
  toastSequence += 1;
  return { id: `toast-${toastSequence}`, level, title, message, ...more };
}

const isTrouble = ({ level }: ToastRecord): boolean => level === "warning" || level === "error";

/**
 * The toast list with a new one at its end. It takes the place of what was last said about the same clip, and keeps its
 * button, unless that was a warning or an error. A fifth pushes the oldest out.
 */
export function pushToast(
  state: Pick<AppFields, "toasts">,
  ...toast: Parameters<typeof createToast>
): ToastRecord[] {
  const added = createToast(...toast);
  const isOutdated = (earlier: ToastRecord) =>
    added.clipId !== undefined && earlier.clipId === added.clipId && !isTrouble(earlier);
  const action = added.action ?? state.toasts.find(isOutdated)?.action;
  const others = state.toasts.filter((earlier) => !isOutdated(earlier));
  return [...others, action ? { ...added, action } : added].slice(-MAX_TOASTS);
}

/** The change that only adds a toast: `set(toast("error", title, message))`. */
export const toast =
  (...toast: Parameters<typeof createToast>) =>
  (state: Pick<AppFields, "toasts">) => ({ toasts: pushToast(state, ...toast) });
