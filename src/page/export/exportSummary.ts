import type { ExportPreview } from "#contract/desktopApi.ts";
import { type ClipRecord, type ExportAspect, hasMedia } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import {
  CLIP_EXPORT_ASPECT_LABELS,
  exportResolutionOf,
  framedSourceGeometry,
} from "#model/exporting/exportCanvas.ts";
import { buildExportFileName } from "#model/exporting/exportName.ts";
import type {
  ExportResolution,
  ExportResolutionOutcome,
  ExportSettings,
} from "#model/exporting/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import type { LayoutAspect } from "#model/layouts/layout.ts";
import { templateDetails } from "../logic/templates.ts";
import type { ExportTarget } from "../store/state.ts";

/** What the export dialog tells before the export starts: the core's plan, and until it comes the same rules' answer. */
export interface ExportSummary {
  shape: ExportShape;
  /** The part of the recording that shows; none until it is measured. */
  footage?: Size;
  /** What another resolution would give. */
  sizeAt(resolution: ExportResolution): ExportResolutionOutcome | undefined;
  sizeLabel: string;
  fileName: string;
  /** Named by the core. */
  directory?: string;
  estimatedSecondsLabel: string;
  estimatedSizeLabel: string;
  /** What forbids the export. */
  blocker?: string;
  warnings: string[];
}

export function summarizeExport(
  clip: ClipRecord,
  target: ExportTarget,
  settings: ExportSettings,
  preview?: ExportPreview,
): ExportSummary {
  const template = target.kind === "template" ? target.template : clip.template;
  const layout = target.kind === "layout" ? target.layout : undefined;
  const footage = footageOf(clip, preview);
  const sizeAt = (resolution: ExportResolution) =>
    footage && exportResolutionOf(clip, { template, layout }, { ...settings, resolution }, footage);
  const resolution = preview?.resolution ?? sizeAt(settings.resolution);
  const warnings = [
    resolution
      ? resolution.note
      : "Velmora has not measured this footage yet, so it cannot yet tell you the exact frame this produces.",
    clip.hasGaps &&
      "The retained footage has a gap, so the exported clip will jump where segments are missing.",
    ...(preview?.warnings ?? []),
  ];
  return {
    shape: resolveExportShape(clip, target),
    footage,
    sizeAt,
    sizeLabel: formatPixelSize(resolution),
    fileName:
      preview?.fileName ??
      (resolution ? buildExportFileName({ ...clip, variant: layout?.name ?? template, resolution }) : "—"),
    directory: preview?.destinationDirectory.trim() || undefined,
    estimatedSecondsLabel: formatEstimatedSeconds(preview?.estimatedEncodeSeconds),
    estimatedSizeLabel: formatEstimatedMegabytes(preview?.estimatedMegabytes),
    blocker: hasMedia(clip)
      ? undefined
      : "No media was retained for this clip, so there is nothing to export.",
    warnings: [...new Set(warnings.filter((warning) => typeof warning === "string"))],
  };
}

function footageOf(clip: ClipRecord, preview: ExportPreview | undefined): Size | undefined {
  if (clip.recordedSize) return framedSourceGeometry(clip.recordedSize, clip.region);
  const { sourceWidth: width = 0, sourceHeight: height = 0 } = (preview ?? clip.lastExport)?.resolution ?? {};
  return width > 0 && height > 0 ? { width, height } : undefined;
}

interface ExportShape {
  aspect: ExportAspect;
  label: string;
  /** Who set the shape, in a few words and as a sentence. */
  origin: string;
  originNote: string;
}

const LAYOUT_EXPORT_ASPECT: Record<LayoutAspect, ExportAspect> = {
  desktop: "16:9",
  mobile: "9:16",
  square: "1:1",
};

function resolveExportShape(clip: ClipRecord, target: ExportTarget): ExportShape {
  const shape = (aspect: ExportAspect, origin: string, who: string) => ({
    aspect,
    label: CLIP_EXPORT_ASPECT_LABELS[aspect],
    origin,
    originNote: `${who} sets the shape.`,
  });
  if (target.kind === "layout") {
    return shape(
      LAYOUT_EXPORT_ASPECT[target.layout.aspect],
      "the layout",
      `The “${target.layout.name}” layout`,
    );
  }
  const { aspect } = effectiveEdit(clip);
  if (aspect) return shape(aspect, "this clip's edit", "This clip's own edit");
  const { format } = templateDetails.find(({ id }) => id === target.template)!;
  return shape(format, "the template", `The ${target.template} template`);
}

export const formatPixelSize = (size: Size | undefined): string =>
  size ? `${Math.round(size.width)} × ${Math.round(size.height)}` : "—";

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
