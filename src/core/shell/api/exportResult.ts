import type { RenderResult } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { lacksRegion } from "#model/editing/drawnEdit.ts";
import { describeLost, withoutLost } from "#model/editing/lostFootage.ts";
import { REGION_CUT_OFF } from "#model/editing/pinnedRegion.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { wouldShowTrader } from "#model/exporting/cameraConsent.ts";
import { versionsIn } from "#model/exporting/exportFreshness.ts";
import { exportNamesOf } from "#model/exporting/exportName.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { hidesOfChart } from "#model/layouts/uncovers.ts";

/** What a finished export leaves on its clip, wherever it was rendered. */

export type ExportResult = Omit<RenderResult, "estimatedDurationSeconds">;

export interface ExportCircumstances {
  layout?: ClipLayout;
  withoutCamera?: boolean;
  completedAt: string;
  encodeSeconds: number;
}

export const exportedFields = (
  exported: ClipRecord,
  result: ExportResult,
  { layout, ...circumstances }: ExportCircumstances,
): Partial<ClipRecord> => ({
  exportPath: result.outputPath,
  exportNames: exportNamesOf(exported, result.outputPath),
  verified: result.verified,
  lastExport: {
    settings: result.settings,
    resolution: result.resolution,
    frameRate: result.settings.frameRate,
    quality: result.settings.quality,
    outputPath: result.outputPath,
    fileBytes: result.fileBytes,
    layoutId: layout?.id ?? null,
    showsTrader:
      (effectiveEdit(exported).camera?.hidden && !circumstances.withoutCamera) ||
      wouldShowTrader(exported, layout, result.settings),
    madeFrom: versionsIn(exported, layout),
    ...circumstances,
    encodeSeconds: Math.round(circumstances.encodeSeconds * 100) / 100,
    segments: withoutLost(effectiveEdit(exported).plan?.segments ?? [], result.lostFootage),
    pipeline: result.pipeline,
    warnings: warningsOf(exported, result, layout),
  },
  status: "ready",
  awaitsExport: undefined,
  failureReason: undefined,
});

/** An export that the user has cancelled is no failure. The clip counts as not exported: an earlier file may differ. */
export const CANCELLED_EXPORT = { status: "raw", awaitsExport: undefined, failureReason: undefined } as const;

const MAY_BE_UNCOVERED =
  "The chart's window changed its size in this trade, or its recording was interrupted. The layout may not hide all that it should, so look at the video before you share it.";

/** In a window of another size, which is fitted into the video, a layout does not find what it hides at its place. */
const mayBeResized = ({ segments }: ClipRecord): boolean =>
  new Set(segments.map(({ initializationPath }) => initializationPath)).size > 1;

function warningsOf(
  exported: ClipRecord,
  { lostFootage = [], warnings = [] }: ExportResult,
  layout: ExportCircumstances["layout"],
): string[] | undefined {
  const all = [
    ...(lostFootage.length > 0 ? [describeLost(lostFootage)] : []),
    ...(!layout && lacksRegion(exported, exported.template) ? [REGION_CUT_OFF] : []),
    ...(layout && hidesOfChart(layout) && mayBeResized(exported) ? [MAY_BE_UNCOVERED] : []),
    ...warnings,
  ];
  return all.length > 0 ? all : undefined;
}

/** The clip with the edit that its export was made from: another may have been saved meanwhile. */
export const asExported = (
  completed: ClipRecord,
  { userEdit, autoEdit, template, layoutId }: ClipRecord,
): ClipRecord => ({ ...completed, userEdit, autoEdit, template, layoutId });
