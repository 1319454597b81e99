import { type ClipRecord, remoteClipNeedsDownload } from "#model/clip.ts";
import {
  type ExportSettings,
  lastingExportChoices,
  normalizeExportSettings,
} from "#model/exporting/exportSettings.ts";
import { layoutOfClip } from "#model/layouts/clipLayout.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { defaultExportSettings } from "../../logic/exportSettings.ts";
import { useAccountStore } from "../account/accountStore.ts";
import { desktop } from "../desktop.ts";
import type { ActionGroup, ExportTarget } from "../state.ts";
import { errorMessage, isRemoteClip, rememberedExportSettings, withBoot, withClip } from "../stateHelpers.ts";
import { toast } from "../toasts.ts";

const EXPORT_FAILED = "The renderer did not complete the export.";

/** The clip's own strategy, unless it has a layout. */
const targetOf = ({ template }: ClipRecord, layout: ClipLayout | undefined): ExportTarget =>
  layout ? { kind: "layout", layout } : { kind: "template", template };

/** Every export goes through the export dialog; these decide what it renders through and send the request. */
export const exportActions: ActionGroup<
  | "renderClip"
  | "openExportDialog"
  | "setExportLayout"
  | "closeExportDialog"
  | "confirmExport"
  | "exportForUpload"
  | "cancelCloudExport"
  | "openLayoutPicker"
  | "closeLayoutPicker"
  | "exportClipWithLayout"
> = (set, get) => {
  const clipOf = (id: string) => get().boot?.clips.find((clip) => clip.id === id);
  const layoutOf = (id: string) => get().boot?.layouts.find((layout) => layout.id === id);
  const warn = (title: string, message: string) => set(toast("warning", title, message));

  return {
    renderClip(clip) {
      const { editorClip } = get();
      const freshest = (editorClip?.id === clip.id ? editorClip : clipOf(clip.id)) ?? clip;
      const layout = layoutOfClip(freshest, layoutOf);
      if (layout === "missing")
        return warn(
          "Layout unavailable",
          "Choose another layout or Original composition in the editor before exporting.",
        );
      get().openExportDialog(freshest, targetOf(freshest, layout));
    },

    openExportDialog(clip, target) {
      if (remoteClipNeedsDownload(clip)) return get().openEditor(clip);
      set({ exportDialog: { clipId: clip.id, target }, layoutPickerClipId: undefined });
    },

    setExportLayout(layoutId) {
      const dialog = get().exportDialog;
      const clip = dialog && clipOf(dialog.clipId);
      if (!clip) return;
      const layout = layoutId ? (layoutOf(layoutId) ?? "missing") : layoutOfClip(clip, layoutOf);
      if (layout === "missing")
        return warn("Layout unavailable", "Choose a saved layout that is still in your library.");
      set({ exportDialog: { ...dialog, target: targetOf(clip, layout) } });
    },

    closeExportDialog() {
      set({ exportDialog: undefined });
    },

    async confirmExport(chosen) {
      const dialog = get().exportDialog;
      if (!dialog) return;
      const clip = clipOf(dialog.clipId);
      if (!clip) return set({ exportDialog: undefined });
      const settings: ExportSettings = isRemoteClip(clip) ? { ...chosen, exportMode: "cloud" } : chosen;
      const { exportMode, includeCameraAudio } = rememberedExportSettings(get()) ?? {};
      const choices = normalizeExportSettings({
        exportMode,
        includeCameraAudio,
        ...lastingExportChoices(clip, chosen),
      });
      set({ exportDialog: undefined, lastExportSettings: choices });
      rememberExportSettings(choices);
      const { epoch } = useAccountStore.getState();
      try {
        const { target } = dialog;
        const rendered =
          target.kind === "layout"
            ? await desktop().renderClipWithLayout(clip.id, target.layout.id, settings)
            : await desktop().renderClip(clip.id, target.template, settings);
        if (typeof rendered?.id === "string") set((state) => withClip(state, rendered));
        if (!settings.postToProfile) return;
        if (rendered?.status === "ready") await post(clip.id, epoch);
        else if (rendered?.status === "rendering")
          warn(
            "Not posted yet",
            "The cloud export is still in progress and will reconnect automatically. Post the finished video from the editor once it is ready.",
          );
      } catch (error) {
        if (get().deletedClipIds.includes(clip.id)) return;
        set(toast("error", "Export failed", errorMessage(error, EXPORT_FAILED)));
      }
    },

    async exportForUpload(clipId) {
      const clip = clipOf(clipId);
      if (!clip) return { ok: false, message: "Velmora could not find that clip to export." };
      const settings: ExportSettings | undefined = isRemoteClip(clip)
        ? { ...defaultExportSettings(clip, rememberedExportSettings(get())), exportMode: "cloud" }
        : undefined;
      try {
        const rendered = await desktop().renderClip(clipId, clip.template, settings);
        if (rendered.status === "ready") return { ok: true };
        if (rendered.status === "failed")
          return { ok: false, message: rendered.failureReason ?? EXPORT_FAILED };
        return {
          ok: false,
          message:
            "The cloud export is still in progress and will reconnect automatically. Upload the finished video once it is ready.",
        };
      } catch (error) {
        return { ok: false, message: errorMessage(error, EXPORT_FAILED) };
      }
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

  /** Only for the account that asked: another may have signed in while the export ran. */
  async function post(clipId: string, askedInEpoch: number): Promise<void> {
    const { epoch, uploadClip } = useAccountStore.getState();
    const outcome =
      epoch === askedInEpoch
        ? await uploadClip(clipId, "export", true)
        : { ok: false, message: "The account changed while the clip was exported." };
    if (!outcome.ok)
      warn("Exported, but not posted", `${outcome.message} The file is in this clip's folder.`);
  }

  /** The next export starts from these choices; a failure to remember them is not worth a word. */
  function rememberExportSettings(exportSettings: ExportSettings): void {
    desktop()
      .updateSettings({ exportSettings })
      .then(
        (settings) => set((state) => withBoot(state, { settings })),
        () => {},
      );
  }
};
