import { MERGE_MIN_PARTS } from "#model/editing/mergeRules.ts";
import { reorderParts } from "../../logic/reorderParts.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup } from "../state.ts";
import { errorMessage } from "../stateHelpers.ts";
import { pushToast } from "../toasts.ts";

/** The clips picked for a merge, in the order they will be joined. */
export const mergeActions: ActionGroup<
  | "toggleMergeSelection"
  | "moveMergeSelection"
  | "removeFromMergeSelection"
  | "clearMergeSelection"
  | "mergeSelectedClips"
> = (set, get) => ({
  toggleMergeSelection(clipId) {
    set(({ mergeSelection }) => ({
      mergeSelection: mergeSelection.includes(clipId)
        ? mergeSelection.filter((id) => id !== clipId)
        : [...mergeSelection, clipId],
    }));
  },

  moveMergeSelection(from, to) {
    set(({ mergeSelection }) => ({ mergeSelection: reorderParts(mergeSelection, from, to) }));
  },

  removeFromMergeSelection(clipId) {
    set(({ mergeSelection }) => ({ mergeSelection: mergeSelection.filter((id) => id !== clipId) }));
  },

  clearMergeSelection() {
    set({ mergeSelection: [] });
  },

  async mergeSelectedClips() {
    const { mergeInFlight, mergeSelection } = get();
    if (mergeInFlight || mergeSelection.length < MERGE_MIN_PARTS) return;
    set({ mergeInFlight: true });
    try {
      await desktop().mergeClips([...mergeSelection]);
      set((state) => ({
        mergeInFlight: false,
        mergeSelection: [],
        toasts: pushToast(
          state,
          "info",
          `Merging ${mergeSelection.length} clips…`,
          "The merged clip is at the top of your library. You can edit and export it once the clips are joined.",
        ),
      }));
    } catch (error) {
      const message = errorMessage(error, "The desktop process did not report a reason.");
      set((state) => ({ mergeInFlight: false, toasts: pushToast(state, "error", "Merge failed", message) }));
    }
  },
});
