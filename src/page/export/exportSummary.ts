import type { ExportPreview } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ExportSettings } from "#model/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import type { ExportTarget } from "../store/state.ts";
import { hasMedia } from "../store/stateHelpers.ts";
import { EXPORT_RESOLUTION_LABELS } from "./exportChoices.ts";
import {
  type EffectiveSize,
  type ExportShape,
  formatPixelSize,
  previewCanvasSize,
  previewSourceSize,
  readKnownSourceSize,
  resolveEffectiveSize,
  resolveExportShape,
} from "./exportSize.ts";

const CLIP_FOLDER_DESTINATION = "This clip's own folder";

/** What the export dialog tells before the export starts. */
export interface ExportSummary extends EffectiveSize {
  shape: ExportShape;
  sizeLabel: string;
  fileName: string;
  directoryLabel: string;
  /** The label is a real folder, named by the core. */
  directoryResolved: boolean;
  /** The core planned exactly this picture, so its figures hold. */
  previewApplies: boolean;
  estimatedSecondsLabel: string;
  estimatedSizeLabel: string;
  /** Any of them forbids the export. */
  blockers: string[];
  warnings: string[];
}

export function summarizeExport(
  clip: ClipRecord,
  target: ExportTarget,
  settings: ExportSettings,
  preview?: ExportPreview,
): ExportSummary {
  const shape = resolveExportShape(clip, target);
  const source = previewSourceSize(preview) ?? readKnownSourceSize(clip);
  const effective = resolveEffectiveSize(shape, settings.resolution, source, settings.allowUpscale);
  const planned = target.kind === "template" ? previewCanvasSize(preview) : undefined;
  const applicable = planned && sameSize(planned, effective.size) ? preview : undefined;
  const directory = preview?.destinationDirectory.trim();
  return {
    ...effective,
    shape,
    sizeLabel: formatPixelSize(effective.size),
    fileName: applicable?.fileName ?? exportFileName(clip, target),
    directoryLabel: directory || CLIP_FOLDER_DESTINATION,
    directoryResolved: Boolean(directory),
    previewApplies: applicable !== undefined,
    estimatedSecondsLabel: formatEstimatedSeconds(applicable?.estimatedEncodeSeconds),
    estimatedSizeLabel: formatEstimatedMegabytes(applicable?.estimatedMegabytes),
    blockers: hasMedia(clip) ? [] : ["No media was retained for this clip, so there is nothing to export."],
    warnings: [
      ...new Set(
        [
          applicable?.resolution.note ?? sizeWarning(effective, source, settings),
          clip.hasGaps &&
            "The retained footage has a gap, so the exported clip will jump where segments are missing.",
          ...(preview?.warnings ?? []),
        ].filter((warning) => typeof warning === "string"),
      ),
    ],
  };
}

const sameSize = (a: Size, b: Size | undefined) => a.width === b?.width && a.height === b.height;

function sizeWarning(
  { size, fill, capped }: EffectiveSize,
  source: Size | undefined,
  { resolution }: ExportSettings,
): string | undefined {
  if (fill === "unknown") {
    return "Velmora has not measured this footage yet, so it cannot yet tell you the exact frame this produces.";
  }
  const [output, footage] = [formatPixelSize(size), formatPixelSize(source)];
  if (capped) {
    return `${EXPORT_RESOLUTION_LABELS[resolution]} is more than this footage has. Velmora will export at ${output}, the largest size ${footage} of footage really fills.`;
  }
  if (fill === "upscale") {
    return `Upscaling is on, so ${footage} of footage is being enlarged to ${output}. The file carries the label, not the detail.`;
  }
  return;
}

/** Shown only until the core has named the file. */
export function exportFileName(clip: Pick<ClipRecord, "symbol" | "closedAt">, target: ExportTarget): string {
  const variant = target.kind === "layout" ? sanitizeExportSegment(target.layout.name) : target.template;
  return `${sanitizeExportSegment(clip.symbol)}-${clip.closedAt.replace(/[:.]/g, "-")}-${variant}.mp4`;
}

const sanitizeExportSegment = (text: string) => text.replace(/[^A-Za-z0-9_-]/g, "-");

export function formatEstimatedSeconds(seconds: number | undefined): string {
  if (!isPositive(seconds)) return "—";
  if (seconds < 45) return `about ${Math.max(5, Math.round(seconds / 5) * 5)} seconds`;
  const minutes = seconds / 60;
  return `about ${minutes < 10 ? Math.round(minutes * 2) / 2 : Math.round(minutes)} minutes`;
}

export function formatEstimatedMegabytes(megabytes: number | undefined): string {
  if (!isPositive(megabytes)) return "—";
  if (megabytes < 10) return `about ${Math.round(megabytes * 10) / 10} MB`;
  if (megabytes < 1024) return `about ${Math.round(megabytes)} MB`;
  return `about ${(megabytes / 1024).toFixed(1)} GB`;
}

const isPositive = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;
