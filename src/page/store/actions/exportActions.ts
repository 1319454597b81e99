import type { Share } from "#contract/desktopApi.ts";
import { type ListedClip, remoteClipNeedsDownload } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup, ExportForUploadOutcome, ExportTarget } from "../state.ts";
import { errorMessage, isRemoteClip, unsavedCameraOf, withClip } from "../stateHelpers.ts";
import { toast } from "../toasts.ts";

const NO_LAYOUT = "Choose another layout or Original composition in the editor before exporting.";
const EXPORT_FAILED = "The renderer did not complete the export.";

/** Opens the export dialog, decides which template or layout a clip is exported through, and has the core export it. */
export const exportActions: ActionGroup<
  | "renderClip"
  | "openExportDialog"
  | "setExportLayout"
  | "closeExportDialog"
  | "confirmExport"
  | "exportForUpload"
  | "postFromStage"
  | "cancelCloudExport"
  | "openLayoutPicker"
  | "closeLayoutPicker"
  | "exportClipWithLayout"
> = (set, get) => {
  const clipOf = (id: string) => get().boot?.clips.find((clip) => clip.id === id);
  const layoutOf = (id: string) => get().boot?.layouts.find((layout) => layout.id === id);
  const warn = (title: string, message: string) => set(toast("warning", title, message));

  /** The layout or template that belongs to the clip. None when that layout was deleted, which may have hidden a part. */
  function ownTarget(clip: ListedClip): ExportTarget | undefined {
    const { layoutId } = effectiveEdit(clip);
    if (!layoutId) return { kind: "template", template: clip.template };
    const layout = layoutOf(layoutId);
    return layout && { kind: "layout", layout };
  }

  async function render(clip: ListedClip, target: ExportTarget, settings?: ExportSettings, share?: Share) {
    const unsaved = unsavedCameraOf(get(), clip, target);
    if (unsaved) {
      const problem = await get().saveClipEdit(clip.id, unsaved);
      if (problem) throw new Error(problem);
    }
    return target.kind === "layout"
      ? desktop().renderClipWithLayout(clip.id, target.layout.id, settings, share)
      : desktop().renderClip(clip.id, target.template, settings, share);
  }

  return {
    renderClip(clip) {
      const { editorClip } = get();
      const freshest = (editorClip?.id === clip.id ? editorClip : clipOf(clip.id)) ?? clip;
      const target = ownTarget(freshest);
      if (target) return get().openExportDialog(freshest, target);
      warn("Layout unavailable", NO_LAYOUT);
    },

    openExportDialog(clip, target) {
      if (remoteClipNeedsDownload(clip)) void get().openEditor(clip);
      else set({ exportDialog: { clipId: clip.id, target }, layoutPickerClipId: undefined });
    },

    setExportLayout(layoutId) {
      const dialog = get().exportDialog;
      const clip = dialog && clipOf(dialog.clipId);
      if (!clip) return;
      const layout = layoutId ? layoutOf(layoutId) : undefined;
      const target = layoutId ? layout && ({ kind: "layout", layout } as const) : ownTarget(clip);
      if (target) set({ exportDialog: { ...dialog, target } });
      else warn("Layout unavailable", "Choose a saved layout that is still in your library.");
    },

    closeExportDialog() {
      set({ exportDialog: undefined });
    },

    async confirmExport(chosen) {
      const dialog = get().exportDialog;
      if (!dialog) return;
      const clip = clipOf(dialog.clipId);
      if (!clip) return set({ exportDialog: undefined });
      const layout = dialog.target.kind === "layout" ? dialog.target.layout : undefined;
      if (chosen.postToProfile && !(await get().askForLook(clip.id, layout))) return;
      const settings: ExportSettings = isRemoteClip(clip) ? { ...chosen, exportMode: "cloud" } : chosen;
      set({ exportDialog: undefined });
      try {
        const rendered = await render(
          clip,
          dialog.target,
          settings,
          settings.postToProfile ? "post" : undefined,
        );
        set((state) => withClip(state, rendered));
      } catch (error) {
        if (get().deletedClipIds.includes(clip.id)) return;
        const message = errorMessage(error, EXPORT_FAILED);
        set(toast("error", "Export failed", message, { clipId: clip.id }));
      }
    },

    async exportForUpload(clipId) {
      const clip = clipOf(clipId);
      if (!clip) return { ok: false, message: "Velmora could not find that clip to export." };
      const target = ownTarget(clip);
      if (!target) return { ok: false, message: NO_LAYOUT };
      return outcomeOf(render(clip, target, undefined, "upload"), clip);
    },

    async postFromStage({ clipId, edit, template, layoutId }) {
      if (layoutId && !layoutOf(layoutId)) {
        warn("Layout unavailable", NO_LAYOUT);
        return { ok: false, message: NO_LAYOUT };
      }
      const { renderClip, renderClipWithLayout } = desktop();
      return outcomeOf(
        layoutId
          ? renderClipWithLayout(clipId, layoutId, undefined, "post", edit)
          : renderClip(clipId, template, undefined, "post", edit),
      );
    },

    cancelCloudExport: (clipId) =>
      desktop()
        .cancelCloudRender(clipId)
        .catch((error) => warn("Not cancelled", errorMessage(error, "The render could not be cancelled."))),

    openLayoutPicker(clip) {
      set({ layoutPickerClipId: clip.id });
    },

    closeLayoutPicker() {
      set({ layoutPickerClipId: undefined });
    },

    exportClipWithLayout(clipId, layoutId) {
      const clip = clipOf(clipId);
      const layout = layoutOf(layoutId);
      if (clip && layout) return get().openExportDialog(clip, { kind: "layout", layout });
      set({ layoutPickerClipId: undefined });
      warn(
        "Export not started",
        clip
          ? "That layout is no longer saved, so there is nothing to export through."
          : "That clip is no longer in the library.",
      );
    },
  };
};

/** `before` is the clip as it was, where nothing but a new video will do. */
async function outcomeOf(
  exporting: Promise<ListedClip>,
  before?: ListedClip,
): Promise<ExportForUploadOutcome> {
  try {
    const rendered = await exporting;
    if (rendered.status === "failed") return { ok: false, message: rendered.failureReason ?? EXPORT_FAILED };
    const hasNoNewVideo =
      rendered.status === "ready" &&
      before?.lastExport &&
      before.lastExport.completedAt === rendered.lastExport?.completedAt;
    if (rendered.status === "raw" || hasNoNewVideo)
      return { ok: false, message: "The export was cancelled." };
    // Also while a cloud export reconnects: its video is shared once it is here.
    return { ok: true };
  } catch (error) {
    return { ok: false, message: errorMessage(error, EXPORT_FAILED) };
  }
}
