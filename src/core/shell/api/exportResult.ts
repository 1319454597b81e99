import { statusAtRest } from "#core/library/index.ts";
import type { RenderResult } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { describeLost, withoutLost } from "#model/editing/lostFootage.ts";
import { hasCutOffRegion, REGION_CUT_OFF } from "#model/editing/pinnedRegion.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { wouldShowTrader } from "#model/exporting/cameraConsent.ts";
import { versionsIn } from "#model/exporting/exportFreshness.ts";
import { needsLook } from "#model/exporting/uncovered.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";

/** What a finished export leaves on its clip, wherever it was rendered. */

export type ExportResult = Omit<RenderResult, "estimatedDurationSeconds">;

export interface ExportCircumstances {
  layout?: ClipLayout;
  byDefault?: boolean;
  completedAt: string;
  encodeSeconds: number;
  /** How many bytes of the recording were there. */
  footageBytes?: number;
}

export const exportedFields = (
  exported: ClipRecord,
  result: ExportResult,
  { layout, footageBytes, ...circumstances }: ExportCircumstances,
): Partial<ClipRecord> => ({
  exportPath: result.outputPath,
  verified: result.verified,
  lastExport: {
    settings: result.settings,
    resolution: result.resolution,
    frameRate: result.settings.frameRate,
    quality: result.settings.quality,
    outputPath: result.outputPath,
    fileBytes: result.fileBytes,
    fileMark: result.fileMark,
    layoutId: layout?.id ?? null,
    showsTrader: !result.lacksCamera && wouldShowTrader(exported, layout, result.settings),
    madeFrom: versionsIn(exported, layout),
    ...circumstances,
    encodeSeconds: Math.round(circumstances.encodeSeconds * 100) / 100,
    segments: withoutLost(effectiveEdit(exported).plan?.segments ?? [], result.lostFootage),
    pipeline: result.pipeline,
    lostAmongBytes: result.lostFootage?.length ? footageBytes : undefined,
    warnings: warningsOf(exported, result, layout),
  },
  status: "ready",
  ...(needsLook({ clip: exported, layout }) && { awaitsLook: true }),
  awaitsExport: undefined,
  failureReason: undefined,
});

/** An export that the user has cancelled is no failure, and takes no earlier video away. */
export const cancelledExport = (clip: ClipRecord): Partial<ClipRecord> => ({
  status: statusAtRest(clip),
  awaitsExport: undefined,
  failureReason: undefined,
});

function warningsOf(
  exported: ClipRecord,
  { lostFootage = [], warnings = [] }: ExportResult,
  layout: ExportCircumstances["layout"],
): string[] | undefined {
  const all = [
    ...(lostFootage.length > 0 ? [describeLost(lostFootage)] : []),
    ...(!layout && hasCutOffRegion(exported) ? [REGION_CUT_OFF] : []),
    ...warnings,
  ];
  return all.length > 0 ? all : undefined;
}

/** The clip with the edit that its export was made from: another may have been saved meanwhile. */
export const asExported = (
  completed: ClipRecord,
  { userEdit, autoEdit, template, layoutId }: ClipRecord,
): ClipRecord => ({ ...completed, userEdit, autoEdit, template, layoutId });
