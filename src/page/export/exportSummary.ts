import type { ExportPreview } from "#contract/desktopApi.ts";
import { type ExportAspect, hasMedia, type ListedClip } from "#model/clip.ts";
import { hasCutOffRegion, REGION_CUT_OFF } from "#model/editing/pinnedRegion.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { CLIP_EXPORT_ASPECT_LABELS, exportResolutionOf } from "#model/exporting/exportCanvas.ts";
import {
  EXPORT_RESOLUTION_LABELS,
  type ExportResolutionOutcome,
  type ExportSettings,
} from "#model/exporting/exportSettings.ts";
import { showsMore } from "#model/exporting/uncovered.ts";
import type { Size } from "#model/geometry.ts";
import type { ClipLayout, LayoutAspect } from "#model/layouts/layout.ts";
import { templateDetails } from "../logic/templates.ts";
import type { ExportTarget } from "../store/state.ts";

/** What the export dialog tells before the export starts: the core's plan, and until it comes the page's own guess. */
export interface ExportSummary {
  shape: ExportShape;
  sizeLabel: string;
  /** Unknown until the core has named the file. */
  fileName: string;
  /** Named by the core. */
  directory?: string;
  estimatedSecondsLabel: string;
  estimatedSizeLabel: string;
  /** What forbids the export. */
  blocker?: string;
  warnings: string[];
}

/** `ownLayout` is the one in which the editor shows the clip. */
export function summarizeExport(
  clip: ListedClip,
  target: ExportTarget,
  settings: ExportSettings,
  preview?: ExportPreview,
  ownLayout?: ClipLayout,
): ExportSummary {
  const shape = resolveExportShape(clip, target);
  // The core's estimates of time and size do not hold for an export through a layout.
  const estimate = target.kind === "template" ? preview : undefined;
  const footage = sourceOf(preview) ?? sourceOf(clip.lastExport);
  const resolution = preview?.resolution ?? plannedResolution(clip, target, settings, footage);
  const warnings = [
    estimate ? estimate.resolution.note : sizeWarning(resolution, settings),
    clip.hasGaps &&
      "The retained footage has a gap, so the exported clip will jump where segments are missing.",
    ...(preview?.warnings ?? []),
    ...pictureWarnings(clip, target, ownLayout),
  ];
  return {
    shape,
    sizeLabel: formatPixelSize(resolution),
    fileName: preview?.fileName ?? "—",
    directory: preview?.destinationDirectory.trim() || undefined,
    estimatedSecondsLabel: formatEstimatedSeconds(estimate?.estimatedEncodeSeconds),
    estimatedSizeLabel: formatEstimatedMegabytes(estimate?.estimatedMegabytes),
    blocker: hasMedia(clip)
      ? undefined
      : "No media was retained for this clip, so there is nothing to export.",
    warnings: [...new Set(warnings.filter((warning) => typeof warning === "string"))],
  };
}

/** What another picture than the clip's own may show of the chart, and lacks of the edit. */
function pictureWarnings(clip: ListedClip, target: ExportTarget, own: ClipLayout | undefined) {
  if (target.kind === "template")
    return [hasCutOffRegion({ ...clip, template: target.template }) && REGION_CUT_OFF];
  const hasRegions = clip.userEdit?.elements?.some(({ kind }) => kind === "region");
  return [
    showsMore({ clip, layout: target.layout }, { clip, layout: own }) &&
      `This layout may show what ${own ? `“${own.name}” leaves` : "your deleted layout left"} out of the chart. Look at it in the editor first.`,
    hasRegions &&
      !effectiveEdit(clip).layoutId &&
      "A layout shows no pinned region. Choose “Current editor layout” to keep yours.",
  ];
}

function sizeWarning(
  planned: ExportResolutionOutcome | undefined,
  { resolution, allowUpscale }: ExportSettings,
): string | undefined {
  if (!planned)
    return "Velmora has not measured this footage yet, so it cannot yet tell you the exact frame this produces.";
  const { upscaled, applied, note } = planned;
  const [size, recorded] = [formatPixelSize(planned), formatPixelSize(sourceOf({ resolution: planned }))];
  if (upscaled && allowUpscale)
    return `Upscaling is on, so ${recorded} of footage is being enlarged to ${size}. The file carries the label, not the detail.`;
  if (upscaled || applied === resolution || applied === "source") return note;
  return `${EXPORT_RESOLUTION_LABELS[resolution]} is more than this footage has. Velmora will export at ${size}, the largest size ${recorded} of footage really fills.`;
}

/** The part of the recording that shows, as the core has measured it. */
export function sourceOf(measured: Pick<ExportPreview, "resolution"> | undefined): Size | undefined {
  const { sourceWidth: width = 0, sourceHeight: height = 0 } = measured?.resolution ?? {};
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

function resolveExportShape(clip: ListedClip, target: ExportTarget): ExportShape {
  const shape = (aspect: ExportAspect, origin: string, who: string) => ({
    aspect,
    label: CLIP_EXPORT_ASPECT_LABELS[aspect],
    origin,
    originNote: `${who} sets the shape.`,
  });
  if (target.kind === "layout") {
    const { name, aspect } = target.layout;
    return shape(LAYOUT_EXPORT_ASPECT[aspect], "the layout", `The “${name}” layout`);
  }
  const { aspect } = effectiveEdit(clip);
  if (aspect) return shape(aspect, "this clip's edit", "This clip's own edit");
  const { format } = templateDetails.find(({ id }) => id === target.template)!;
  return shape(format, "the template", `The ${target.template} template`);
}

/** The export's size, found by the same rule as in the core, so that the dialog promises what will be written. */
const plannedResolution = (
  clip: ListedClip,
  target: ExportTarget,
  settings: ExportSettings,
  footage: Size | undefined,
) => footage && exportResolutionOf(clip, { template: clip.template, ...target }, settings, footage);

const tooSmall = (recorded: string, exported: string) =>
  `The footage is ${recorded}, so this exports at ${exported} instead — the largest size the recording really fills.`;

/** As long as the longest warning of `describeResolution`, to keep room for it before the footage is measured. */
export const LONGEST_SIZE_WARNING = tooSmall("0000 × 0000", "0000 × 0000");

/** The frame size that a resolution leads to, with a warning unless the footage is sure to fill it. */
export function describeResolution(
  clip: ListedClip,
  target: ExportTarget,
  settings: ExportSettings,
  footage: Size | undefined,
): { figure: string; warning?: string } {
  const planned = plannedResolution(clip, target, settings, footage);
  const [figure, recorded] = [formatPixelSize(planned), formatPixelSize(footage)];
  if (!planned)
    return {
      figure,
      warning: "Velmora has not measured this footage yet, so it cannot promise this is real detail.",
    };
  if (planned.applied === settings.resolution)
    return {
      figure,
      warning: planned.upscaled
        ? `The footage is only ${recorded}. This enlarges it: the file gets the label, not the detail.`
        : undefined,
    };
  if (planned.upscaled) return { figure, warning: planned.note };
  return { figure, warning: tooSmall(recorded, figure) };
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
