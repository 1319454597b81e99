import { copyToClipboard } from "../clipboard.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup } from "../state.ts";
import { errorMessage, withBoot } from "../stateHelpers.ts";
import { pushToast } from "../toasts.ts";

export const diagnosticsActions: ActionGroup<
  "saveDiagnosticFrame" | "copyDiagnostics" | "restartNativeHelper"
> = (set) => ({
  async saveDiagnosticFrame() {
    set({ diagnosticFrameSaving: true, diagnosticFrameError: undefined, diagnosticFramePath: undefined });
    try {
      const path = await desktop().saveDiagnosticFrame();
      if (typeof path !== "string" || !path.trim()) {
        throw new Error("The desktop process returned an empty path for the diagnostic frame.");
      }
      set({ diagnosticFrameSaving: false, diagnosticFramePath: path });
    } catch (error) {
      const message = errorMessage(error, "The diagnostic frame could not be written.");
      set((state) => ({
        diagnosticFrameSaving: false,
        diagnosticFrameError: message,
        toasts: pushToast(state, "error", "Diagnostic frame not saved", message),
      }));
    }
  },

  async copyDiagnostics() {
    set({ diagnosticsCopying: true, diagnosticsCopyError: undefined });
    try {
      await copyToClipboard(JSON.stringify(await desktop().getDiagnostics(), null, 2));
      set((state) => ({
        diagnosticsCopying: false,
        toasts: pushToast(
          state,
          "success",
          "Diagnostics copied",
          "The full diagnostics snapshot is on the clipboard as formatted JSON.",
        ),
      }));
    } catch (error) {
      const message = errorMessage(error, "The diagnostics snapshot could not be copied.");
      set((state) => ({
        diagnosticsCopying: false,
        diagnosticsCopyError: message,
        toasts: pushToast(state, "error", "Diagnostics not copied", message),
      }));
    }
  },

  async restartNativeHelper() {
    set({ helperRestarting: true, helperRestartError: undefined });
    try {
      const nativeEngine = await desktop().restartNativeHelper();
      set((state) => ({ ...withBoot(state, { nativeEngine }), helperRestarting: false }));
    } catch (error) {
      const message = errorMessage(error, "The native helper could not be restarted.");
      set((state) => ({
        helperRestarting: false,
        helperRestartError: message,
        toasts: pushToast(state, "error", "Helper restart failed", message),
      }));
    }
  },
});
