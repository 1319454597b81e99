import type { AppFields, ToastRecord } from "./state.ts";

const MAX_TOASTS = 4;
let toastSequence = 0;

export function createToast(
  level: ToastRecord["level"],
  title: string,
  message: string,
  action?: ToastRecord["action"],
): ToastRecord {
  toastSequence += 1;
  return { id: `toast-${toastSequence}`, level, title, message, ...(action && { action }) };
}

/** The toast list with a new one at its end; a fifth pushes the oldest out. */
export function pushToast(
  state: Pick<AppFields, "toasts">,
  ...toast: Parameters<typeof createToast>
): ToastRecord[] {
  return [...state.toasts, createToast(...toast)].slice(-MAX_TOASTS);
}

/** The change that only adds a toast: `set(toast("error", title, message))`. */
export const toast =
  (...toast: Parameters<typeof createToast>) =>
  (state: Pick<AppFields, "toasts">) => ({ toasts: pushToast(state, ...toast) });
