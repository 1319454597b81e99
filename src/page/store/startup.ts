import { CLIPS_REMOVED_NOTICE_TITLE, clipsRemovedNoticeMessage } from "#contract/removedClips.ts";
import { parseCaptureRegion } from "./captureRegion.ts";
import { desktop } from "./desktop.ts";
import { hearDesktop } from "./desktopEvents.ts";
import { applyDesktopEvents } from "./events.ts";
import type { ActionGroup } from "./state.ts";
import { errorMessage } from "./stateHelpers.ts";
import { createToast, pushToast } from "./toasts.ts";
import { readUnsavedLayout } from "./unsavedLayout.ts";

export const startupActions: ActionGroup<"initialize" | "setView" | "dismissToast"> = (set) => {
  let latestRequest = 0;
  let unsubscribe: (() => void) | undefined;
  const endSubscription = () => {
    unsubscribe?.();
    unsubscribe = undefined;
  };

  return {
    async initialize() {
      latestRequest += 1;
      const request = latestRequest;
      set({ loading: true, startupError: undefined });
      try {
        const boot = await desktop().bootstrap();
        if (request !== latestRequest) return () => {};
        const removed = boot.library?.removed ?? 0;
        set((state) => ({
          boot,
          loading: false,
          startupError: undefined,
          captureRegion: parseCaptureRegion(boot.settings.captureRegion),
          ...(!state.layoutDraft && readUnsavedLayout(boot.layouts)),
          ...(removed > 0 && {
            toasts: pushToast(
              state,
              "warning",
              CLIPS_REMOVED_NOTICE_TITLE,
              clipsRemovedNoticeMessage(removed, boot.clipsFolder),
            ),
          }),
        }));
        endSubscription();
        unsubscribe = hearDesktop((events) => set((state) => applyDesktopEvents(state, events)));
      } catch (error) {
        if (request !== latestRequest) return () => {};
        const message = errorMessage(error, "The desktop bridge did not return startup status.");
        set({
          boot: undefined,
          loading: false,
          startupError: message,
          toasts: [createToast("error", "Velmora could not start", message)],
        });
      }
      return endSubscription;
    },

    setView(view) {
      set(({ editorClip, viewsChosenFromClips }) => ({
        view,
        viewsChosenFromClips: viewsChosenFromClips + (editorClip ? 1 : 0),
        editorClip: undefined,
        layoutPickerClipId: undefined,
        exportDialog: undefined,
        ...(view === "library" && { unseenClipIds: [] }),
      }));
    },

    dismissToast(id) {
      set((state) => ({ toasts: state.toasts.filter((toast) => toast.id !== id) }));
    },
  };
};
