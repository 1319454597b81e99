import type { RenderResult } from "#core/render/index.ts";
import { type ClipRecord, playedEdit } from "#model/clip.ts";

/** What a finished export leaves on its clip, wherever it was rendered. */

export type ExportResult = Omit<RenderResult, "estimatedDurationSeconds">;

export interface ExportTimes {
  /** When the export read the clip. */
  startedAt?: string;
  completedAt: string;
  encodeSeconds: number;
}

export const exportedFields = (
  exported: ClipRecord,
  result: ExportResult,
  times: ExportTimes,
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
    ...times,
    encodeSeconds: Math.round(times.encodeSeconds * 100) / 100,
    segments: playedEdit(exported)?.segments,
    pipeline: result.pipeline,
    warnings: result.warnings?.length ? result.warnings : undefined,
  },
  status: "ready",
  failureReason: undefined,
});

/** The clip with the edit that its export was made from: another may have been saved meanwhile. */
export const asExported = (
  completed: ClipRecord,
  { userEdit, autoEdit, template, layoutId }: ClipRecord,
): ClipRecord => ({ ...completed, userEdit, autoEdit, template, layoutId });
