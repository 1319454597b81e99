import type { ClipRecord } from "#model/clip.ts";
import { needsLook } from "#model/exporting/uncovered.ts";
import { desktop } from "../desktop.ts";
import { withoutClips } from "../events.ts";
import type { ActionGroup } from "../state.ts";
import { editorClosed, errorMessage, withClip } from "../stateHelpers.ts";
import { toast } from "../toasts.ts";

/** Opening, saving and deleting clips. */
export const clipActions: ActionGroup<
  | "openEditor"
  | "closeEditor"
  | "ensureClipPreview"
  | "saveClipEdit"
  | "setClipSymbol"
  | "noteLook"
  | "askForLook"
  | "deleteClip"
> = (set, get) => ({
  async openEditor({ id }) {
    const { view, editorClip } = get();
    let clip: ClipRecord;
    try {
      clip = await desktop().readClip(id);
    } catch (error) {
      return set(toast("error", "Clip not opened", errorMessage(error, "The clip could not be read.")));
    }
    // The user has gone elsewhere meanwhile.
    if (get().view !== view || get().editorClip !== editorClip) return;
    set({
      // A clip of another device is checked again before the editor shows it, whatever was downloaded before.
      editorClip: clip.cloudSource
        ? { ...clip, cloudSource: { ...clip.cloudSource, downloadState: "pending" } }
        : clip,
      cloudProjectLoadingId: undefined,
    });
    void get().ensureCloudClipSource(clip.id);
  },

  closeEditor() {
    set((state) => ({ ...editorClosed(state), cloudProjectLoadingId: undefined }));
  },

  async ensureClipPreview(clipId) {
    set({ previewFailure: undefined });
    try {
      const clip = await desktop().ensureClipPreview(clipId);
      set((state) => (state.editorClip?.id === clip.id ? { editorClip: clip } : {}));
    } catch (error) {
      if (get().deletedClipIds.includes(clipId)) return;
      const label = "Recording preview failed";
      const detail = errorMessage(error, "Velmora could not prepare this recording for the editor.");
      set({ previewFailure: { clipId, label, detail } });
      set(toast("error", label, detail));
    }
  },

  async saveClipEdit(clipId, edit, template) {
    try {
      const clip = await desktop().saveClipEdit(clipId, edit, template);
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

  async noteLook(clipId) {
    try {
      const clip = await desktop().noteLook(clipId);
      set((state) => withClip(state, clip));
    } catch (error) {
      set(toast("error", "Not noted", errorMessage(error, "The clip could not be changed.")));
    }
  },

  async askForLook(clipId, layout) {
    const clip = get().boot?.clips.find(({ id }) => id === clipId);
    if (!clip || !(clip.awaitsLook || needsLook({ clip, layout }))) return true;
    const mayPost = await new Promise<boolean>((answer) => set({ lookQuestion: { clip, answer } }));
    set({ lookQuestion: undefined });
    if (mayPost) await get().noteLook(clipId);
    return mayPost;
  },

  async deleteClip({ id }) {
    // The clip counts as deleted before its folder is gone, which can take a while. So no other action tells of a
    // failure that only comes of the deletion.
    if (get().deletedClipIds.includes(id)) return;
    set(({ deletedClipIds }) => ({ deletedClipIds: [id, ...deletedClipIds] }));
    try {
      if (await desktop().deleteClip(id)) return set((state) => withoutClips(state, [id]));
      const message = "The desktop process reported that the clip was not removed.";
      set(toast("warning", "Clip not deleted", message));
    } catch (error) {
      const message = errorMessage(error, "The clip could not be deleted.");
      set(toast("error", "Delete failed", message));
    }
    if (get().boot?.clips.some((clip) => clip.id === id))
      set(({ deletedClipIds }) => ({ deletedClipIds: deletedClipIds.filter((gone) => gone !== id) }));
  },
});
