import type { ClipLayout } from "#model/layouts/layout.ts";
import { createLayout, duplicateLayout, touchLayout } from "../../logic/layoutDocument.ts";
import { LAYOUT_ASPECT_LABELS } from "../../logic/layoutTables.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup } from "../state.ts";
import { errorMessage, withBoot } from "../stateHelpers.ts";
import { pushToast, toast } from "../toasts.ts";

/** The saved layouts, and the one open in the layout designer. */
export const layoutActions: ActionGroup<
  | "refreshLayouts"
  | "newLayout"
  | "editLayout"
  | "updateLayoutDraft"
  | "closeLayoutEditor"
  | "duplicateLayoutDraft"
  | "saveLayoutDraft"
  | "deleteLayout"
  | "setDefaultLayout"
  | "setPreviewClipId"
> = (set, get) => {
  const openDraft = (layoutDraft: ClipLayout) => set({ layoutDraft, editorClip: undefined });
  const freeName = (name: string) => firstFreeName(name, get().boot?.layouts ?? []);

  return {
    async refreshLayouts() {
      if (!get().boot) return;
      try {
        const layouts = await desktop().listLayouts();
        set((state) => withBoot(state, { layouts }));
      } catch (error) {
        const message = errorMessage(error, "The desktop process did not return the saved layouts.");
        set(toast("error", "Layouts could not be loaded", message));
      }
    },

    newLayout(aspect) {
      const [shape] = LAYOUT_ASPECT_LABELS[aspect].split(" ");
      openDraft(createLayout(aspect, freeName(`${shape} layout`)));
    },

    editLayout(layout) {
      openDraft(layout);
    },

    duplicateLayoutDraft(layout) {
      openDraft(duplicateLayout(layout, freeName(`${layout.name} copy`)));
    },

    updateLayoutDraft(layoutDraft) {
      // The last moves of a drag may come after the designer was closed.
      if (get().layoutDraft) set({ layoutDraft });
    },

    closeLayoutEditor() {
      set({ layoutDraft: undefined });
    },

    async saveLayoutDraft() {
      const draft = get().layoutDraft;
      if (!draft || get().layoutSaving) return;
      if (!draft.name.trim()) {
        const message = "Give the layout a name before saving it.";
        return set(toast("warning", "Layout needs a name", message));
      }
      set({ layoutSaving: true });
      const saved = touchLayout(draft);
      try {
        const layouts = await desktop().saveLayout(saved);
        set((state) => ({
          ...withBoot(state, { layouts }),
          layoutSaving: false,
          toasts: pushToast(
            state,
            "success",
            "Layout saved",
            `“${saved.name}” is ready to export clips through.`,
          ),
        }));
      } catch (error) {
        const message = errorMessage(error, "The desktop process did not save the layout.");
        set((state) => ({
          layoutSaving: false,
          toasts: pushToast(state, "error", "Layout not saved", message),
        }));
      }
    },

    async deleteLayout({ id }) {
      if (get().layoutBusy) return;
      set({ layoutBusy: true });
      try {
        const layouts = await desktop().deleteLayout(id);
        set((state) => ({
          ...withBoot(state, { layouts }),
          layoutBusy: false,
          ...(state.layoutDraft?.id === id && { layoutDraft: undefined }),
        }));
      } catch (error) {
        const message = errorMessage(error, "The desktop process did not delete the layout.");
        set((state) => ({
          layoutBusy: false,
          toasts: pushToast(state, "error", "Layout not deleted", message),
        }));
      }
    },

    setDefaultLayout: (defaultLayoutId) => get().updateSettings({ defaultLayoutId }),

    setPreviewClipId(previewClipId) {
      set({ previewClipId });
    },
  };
};

function firstFreeName(name: string, layouts: readonly ClipLayout[]): string {
  const taken = new Set(layouts.map((layout) => layout.name));
  let free = name;
  for (let number = 2; taken.has(free); number++) free = `${name} ${number}`;
  return free;
}
