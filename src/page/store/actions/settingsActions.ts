import { desktop } from "../desktop.ts";
import type { ActionGroup } from "../state.ts";
import { errorMessage, withBoot } from "../stateHelpers.ts";
import { toast } from "../toasts.ts";

export const settingsActions: ActionGroup<"updateSettings" | "saveGuideSettings"> = (set, get) => ({
  async updateSettings(patch) {
    if (!get().boot) return;
    try {
      const settings = await desktop().updateSettings(patch);
      set((state) => withBoot(state, { settings }));
    } catch (error) {
      const message = errorMessage(error, "The desktop process rejected the setting update.");
      set(toast("error", "Setting not saved", message));
    }
  },

  async saveGuideSettings(guides) {
    if (!get().boot) throw new Error("Local settings have not loaded yet.");
    const settings = await desktop().updateSettings({ guides });
    set((state) => withBoot(state, { settings }));
  },
});
