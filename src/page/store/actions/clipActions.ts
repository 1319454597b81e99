import { isSyncedClip } from "../clipOwner.ts";
import { desktop } from "../desktop.ts";
import { withoutClips } from "../events.ts";
import type { ActionGroup } from "../state.ts";
import { errorMessage, withClip } from "../stateHelpers.ts";
import { toast } from "../toasts.ts";

/** Opening, saving and deleting clips. */
export const clipActions: ActionGroup<
  "openEditor" | "closeEditor" | "ensureClipPreview" | "saveClipEdit" | "setClipSymbol" | "deleteClip"
> = (set, get) => {
  /**
   * Deleting a large folder takes a while. A second request meanwhile would fail, since the clip is gone from
   * the library already.
   */
  const beingDeleted = new Set<string>();

  return {
    openEditor(given) {
      const clip = get().boot?.clips.find(({ id }) => id === given.id) ?? given;
      set({
        // A clip of another device is checked again before the editor shows it, whatever was downloaded before.
        editorClip: clip.cloudSource
          ? { ...clip, cloudSource: { ...clip.cloudSource, downloadState: "pending" } }
          : clip,
        cloudProjectLoadingId: undefined,
      });
      if (clip.cloudSource || clip.cloudProject || isSyncedClip(clip.id))
        void get().ensureCloudClipSource(clip.id);
    },

    closeEditor() {
      set({ editorClip: undefined, cloudProjectLoadingId: undefined });
    },

    async ensureClipPreview(clipId) {
      try {
        const clip = await desktop().ensureClipPreview(clipId);
        set((state) => (state.editorClip?.id === clip.id ? { editorClip: clip } : {}));
      } catch (error) {
        const message = errorMessage(error, "Velmora could not prepare this recording for the editor.");
        set(toast("error", "Recording preview failed", message));
      }
    },

    async saveClipEdit(clipId, edit) {
      try {
        const clip = await desktop().saveClipEdit(clipId, edit);
        set((state) => withClip(state, clip));
        return undefined;
      } catch (error) {
        return errorMessage(error, "Velmora could not save that edit.");
      }
    },

    async setClipSymbol(clipId, symbol) {
      const { clip, cloud } = await desktop().setClipSymbol(clipId, symbol);
      set((state) => withClip(state, clip));
      return cloud;
    },

    async deleteClip({ id }) {
      if (beingDeleted.has(id)) return;
      beingDeleted.add(id);
      try {
        if (await desktop().deleteClip(id)) {
          set((state) => ({
            ...withoutClips(state, [id]),
            deletedClipIds: [id, ...state.deletedClipIds.filter((known) => known !== id)],
          }));
        } else {
          const message = "The desktop process reported that the clip was not removed.";
          set(toast("warning", "Clip not deleted", message));
        }
      } catch (error) {
        const message = errorMessage(error, "The clip could not be deleted.");
        set(toast("error", "Delete failed", message));
      } finally {
        beingDeleted.delete(id);
      }
    },
  };
};
