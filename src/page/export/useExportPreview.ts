import { useEffect, useState } from "react";
import type { ExportPreview } from "#contract/desktopApi.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { desktop } from "../store/desktop.ts";
import type { ExportTarget } from "../store/state.ts";
import { errorMessage } from "../store/stateHelpers.ts";
import { sourceOf } from "./exportSummary.ts";

const SETTLE_MS = 140;

export interface PlannedExport {
  preview?: ExportPreview;
  /** The size of the footage, as last measured. It is kept while a new plan is made, since no choice changes it. */
  footage?: Size;
  /** Kept likewise. */
  lacksCamera?: boolean;
  failure?: string;
  loading: boolean;
}

/** The core's plan for these choices, asked for once they rest. Answers to earlier choices are dropped. */
export function useExportPreview(
  clipId: string,
  target: ExportTarget,
  settings: ExportSettings,
): PlannedExport {
  const [planned, setPlanned] = useState<PlannedExport>({ loading: true });
  const { resolution, quality, frameRate, allowUpscale } = settings;

  useEffect(() => {
    let wanted = true;
    const answer = (plan: Omit<PlannedExport, "loading">) =>
      wanted &&
      setPlanned(({ footage, lacksCamera }) => ({
        footage: sourceOf(plan.preview) ?? footage,
        lacksCamera: plan.preview?.lacksCamera ?? lacksCamera,
        ...plan,
        loading: false,
      }));
    // The dialog tells by itself of a clip without sound.
    const choices = { resolution, quality, frameRate, allowUpscale, includeCameraAudio: false };
    const through = target.kind === "layout" ? { layoutId: target.layout.id } : { template: target.template };
    setPlanned(({ preview: _, ...known }) => ({ ...known, loading: true }));
    const timer = setTimeout(() => {
      desktop()
        .previewExportPlan(clipId, choices, through)
        .then(
          (preview) => answer({ preview }),
          (error) =>
            answer({ failure: errorMessage(error, "The desktop process did not describe this export.") }),
        );
    }, SETTLE_MS);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [clipId, target, resolution, quality, frameRate, allowUpscale]);
  return planned;
}
