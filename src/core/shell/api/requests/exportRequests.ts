import { receiptsAfterEdit } from "#core/cloud/index.ts";
import { describeError } from "#core/common/index.ts";
import { cameraFault } from "#core/render/index.ts";
import { effectiveEdit, hasCameraSound } from "#model/effectiveEdit.ts";
import { estimateExportCost } from "#model/exporting/exportEstimate.ts";
import {
  type ExportSettings,
  normalizeExportSettings,
  qualityProfile,
} from "#model/exporting/exportSettings.ts";
import { isVoiced, withVoice } from "#model/exporting/voice.ts";
import { changeSettings } from "../../changeSettings.ts";
import type { Handlers } from "../answering.ts";
import type { ClipExporter } from "../clipExporter.ts";
import { assertHasFootage, chosenLayout, planExport } from "../exportPlan.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

/** Exports asked for on the page, and what they would produce. */
export function exportRequests(
  services: Services,
  events: PageEvents,
  exporter: ClipExporter,
): Handlers<"previewExportPlan" | "renderClip" | "renderClipWithLayout"> {
  const { store, clips, layouts, renderer } = services;

  void store.whole.then(async () => {
    if (store.getLoadReport().interruptedRenderCount) await exporter.clearInterrupted();
  });

  /** The clip's edit tells from now on whether the trader is heard, whatever becomes of this export. */
  async function noteVoice(id: string, wanted: boolean): Promise<void> {
    const accountId = services.account?.session.accountId;
    await clips.apply(id, (latest) => {
      const isNoted = latest.autoEdit?.isVoiced === wanted || (wanted && isVoiced(latest));
      // The dialog has no choice to offer for a clip without sound.
      if (isNoted || !hasCameraSound(latest)) return undefined;
      const autoEdit = withVoice(latest, wanted);
      return { autoEdit, ...receiptsAfterEdit(latest, { autoEdit }, accountId) };
    });
  }

  /** The export does not wait for the disk. */
  function remember(id: string, choices?: Partial<ExportSettings>) {
    if (!choices) return undefined;
    if (choices.includeCameraAudio !== undefined)
      noteVoice(id, choices.includeCameraAudio).catch((error) => console.warn(describeError(error)));
    // A clip of another computer leaves no choice: it is always exported in the cloud.
    const { exportMode, ...others } = choices;
    const exportSettings = store.getClip(id)?.cloudSource ? others : choices;
    const postingAccountId = services.account?.session.accountId ?? undefined;
    // Choices that cannot be stored hold until the application ends, and must not stop the export.
    changeSettings(services, { exportSettings, postingAccountId }, events).catch((error) =>
      console.warn(describeError(error)),
    );
    return choices;
  }

  return {
    async previewExportPlan(id, patch, target) {
      const clip = store.getClip(id);
      if (!clip) throw new Error("The requested clip no longer exists.");
      await assertHasFootage(clip);
      const settings = normalizeExportSettings({
        ...store.getSettings().exportSettings,
        ...patch,
      });
      const layout = chosenLayout(layouts, clip, target?.layoutId);
      const plan = await planExport(services, clip, target?.template ?? clip.template, layout, settings);
      const { resolution, destination, source, recordedSize } = plan;

      await clips.apply(id, ({ recordedSize: known }) =>
        known?.width === recordedSize.width && known.height === recordedSize.height
          ? undefined
          : { recordedSize },
      );

      const edit = effectiveEdit(clip).plan;
      const outputDurationSeconds = edit?.estimatedDurationSeconds ?? clip.durationSeconds;
      const cost = estimateExportCost({
        quality: settings.quality,
        canvas: resolution,
        source,
        sourceDurationSeconds: edit?.sourceDurationSeconds ?? clip.durationSeconds,
        outputDurationSeconds,
        frameRate: settings.frameRate,
        pipeline: await renderer.exportPipeline(),
      });
      const withoutCamera = await cameraFault(clip);
      const warnings = [resolution.note, withoutCamera].filter((each) => each !== undefined);
      if (settings.includeCameraAudio && !clip.webcamHasAudio)
        warnings.push("This clip has no camera sound, so the export is silent either way.");
      return {
        clipId: id,
        resolution,
        quality: qualityProfile(settings.quality),
        frameRate: settings.frameRate,
        outputDurationSeconds,
        destinationDirectory: destination.directory,
        fileName: destination.fileName,
        outputPath: destination.outputPath,
        ...cost,
        lacksCamera: !clip.webcamPath || withoutCamera !== undefined,
        warnings,
      };
    },

    renderClip: (id, template, patch, share, edit) =>
      exporter.export(id, { template, settings: remember(id, patch), share, edit }),

    async renderClipWithLayout(id, layoutId, patch, share, edit) {
      const layout = layouts.getLayout(layoutId);
      if (!layout) throw new Error("That layout no longer exists.");
      return exporter.export(id, { layout, settings: remember(id, patch), share, edit });
    },
  };
}
