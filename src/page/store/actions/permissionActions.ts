import type { ScreenPermissionOutcome } from "#contract/desktopApi.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup } from "../state.ts";
import { errorMessage, withBoot } from "../stateHelpers.ts";
import { platformLabelOf } from "../statusTexts.ts";
import { pushToast } from "../toasts.ts";

/** The operating system's privacy permissions. */
export const permissionActions: ActionGroup<
  "refreshPermissions" | "requestScreenPermission" | "openPermissionSettings"
> = (set, get) => {
  let latestRefresh = 0;

  return {
    async refreshPermissions() {
      if (!get().boot) return;
      latestRefresh += 1;
      const request = latestRefresh;
      set({ permissionsRefreshing: true, permissionsError: undefined });
      try {
        const permissions = await desktop().refreshPermissions();
        if (request !== latestRefresh) return;
        set((state) => ({
          ...withBoot(state, { permissions }),
          permissionsRefreshing: false,
          permissionsError: undefined,
        }));
      } catch (error) {
        if (request !== latestRefresh) return;
        set((state) => {
          const fallback = `${platformLabelOf(state)} privacy status could not be refreshed.`;
          const message = errorMessage(error, fallback);
          return {
            permissionsRefreshing: false,
            permissionsError: message,
            toasts: pushToast(state, "error", "Could not refresh permissions", message),
          };
        });
      }
    },

    async requestScreenPermission() {
      if (!get().boot || get().screenPermissionRequesting) return;
      set({
        screenPermissionRequesting: true,
        screenPermissionRequiresRestart: false,
        screenPermissionMessage: undefined,
        screenPermissionError: undefined,
      });
      try {
        const outcome = await desktop().requestScreenPermission();
        set((state) => ({
          ...withBoot(state, { permissions: outcome.permissions }),
          screenPermissionRequesting: false,
          screenPermissionRequiresRestart: outcome.requiresRestart,
          screenPermissionMessage: outcomeMessage(outcome),
        }));
        if (outcome.granted && !outcome.requiresRestart) {
          await get().loadSources();
          await get().refreshThumbnails();
        }
      } catch (error) {
        const message = errorMessage(error, "macOS did not complete the Screen Recording request.");
        set((state) => ({
          screenPermissionRequesting: false,
          screenPermissionRequiresRestart: false,
          screenPermissionError: message,
          toasts: pushToast(state, "error", "Screen Recording request failed", message),
        }));
      }
    },

    async openPermissionSettings(kind) {
      set({ permissionsError: undefined });
      try {
        await desktop().openPermissionSettings(kind);
      } catch (error) {
        set((state) => {
          const fallback = `${platformLabelOf(state)} could not open the ${kind} privacy settings.`;
          const message = errorMessage(error, fallback);
          const settings = state.boot?.permissions.platform === "win32" ? "Settings" : "System Settings";
          return {
            permissionsError: message,
            toasts: pushToast(state, "error", `Could not open ${settings}`, message),
          };
        });
      }
    },
  };
};

function outcomeMessage({ granted, helperRestarted }: ScreenPermissionOutcome): string {
  if (!granted) {
    return "macOS did not grant Screen Recording. You can review the current status in System Settings.";
  }
  return helperRestarted
    ? "Screen Recording is granted and the capture helper was restarted. Refreshing the live source list now."
    : "Screen Recording is granted. Refreshing the live source list now.";
}
