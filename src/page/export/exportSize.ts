import type { ExportPreview } from "#contract/desktopApi.ts";
import type { ClipRecord, ClipTemplate, ExportAspect } from "#model/clip.ts";
import { CLIP_EXPORT_ASPECT_LABELS, CLIP_EXPORT_CANVAS } from "#model/exportCanvas.ts";
import type { ExportResolution } from "#model/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { LAYOUT_CANVAS, type LayoutAspect } from "#model/layout.ts";
import type { ExportTarget } from "../store/state.ts";

/** The page's own estimate of an export's picture size, made before the core has planned the real file. */

export interface ExportShape {
  aspect: ExportAspect;
  label: string;
  origin: "layout" | "clip-edit" | "template";
  /** Says who set the shape. */
  originNote: string;
  /** Absent for "original". */
  baseCanvas?: Size;
}

const TEMPLATE_ASPECT: Record<ClipTemplate, keyof typeof CLIP_EXPORT_CANVAS> = {
  clean: "16:9",
  vertical: "9:16",
  story: "9:16",
  square: "1:1",
};
const LAYOUT_EXPORT_ASPECT: Record<LayoutAspect, keyof typeof CLIP_EXPORT_CANVAS> = {
  desktop: "16:9",
  mobile: "9:16",
  square: "1:1",
};

export function resolveExportShape(clip: Pick<ClipRecord, "userEdit">, target: ExportTarget): ExportShape {
  if (target.kind === "layout") {
    const { name, aspect } = target.layout;
    return {
      ...shapeOf(LAYOUT_EXPORT_ASPECT[aspect]),
      baseCanvas: LAYOUT_CANVAS[aspect],
      origin: "layout",
      originNote: `The “${name}” layout sets the shape.`,
    };
  }
  const edited = clip.userEdit?.aspect;
  if (edited) {
    return { ...shapeOf(edited), origin: "clip-edit", originNote: "This clip's own edit sets the shape." };
  }
  return {
    ...shapeOf(TEMPLATE_ASPECT[target.template]),
    origin: "template",
    originNote: `The ${target.template} template sets the shape.`,
  };
}

const shapeOf = (aspect: ExportAspect) => ({
  aspect,
  label: CLIP_EXPORT_ASPECT_LABELS[aspect],
  ...(aspect !== "original" && { baseCanvas: CLIP_EXPORT_CANVAS[aspect] }),
});

/** How the picture relates to the footage. */
export type FillClass = "native" | "upscale" | "downscale" | "unknown";

export interface EffectiveSize {
  /** What will be written, when known. */
  size?: Size;
  /** What the chosen resolution asks for. */
  requested?: Size;
  fill: FillClass;
  /** Reduced to what the footage fills. */
  capped: boolean;
}

export function resolveEffectiveSize(
  shape: ExportShape,
  resolution: ExportResolution,
  source: Size | undefined,
  allowUpscale = false,
): EffectiveSize {
  const requested = computeRequestedSize(shape, resolution, source);
  if (!requested || !source) return { requested, fill: "unknown", capped: false };
  const fill = classifyFill(requested, source);
  if (fill !== "upscale" || allowUpscale) return { size: requested, requested, fill, capped: false };
  const size = computeCappedSize(shape, source);
  return { size, requested, fill: classifyFill(size, source), capped: true };
}

export function computeRequestedSize(
  shape: ExportShape,
  resolution: ExportResolution,
  source: Size | undefined,
): Size | undefined {
  if (!shape.baseCanvas) return source && { ...source };
  const { width, height } = shape.baseCanvas;
  return scaled(shape.baseCanvas, resolution / Math.min(width, height));
}

/** The largest picture of the shape that the footage fills. */
export function computeCappedSize({ baseCanvas }: ExportShape, source: Size): Size {
  const base = baseCanvas ?? source;
  return scaled(base, Math.min(source.width / base.width, source.height / base.height));
}

export function classifyFill(output: Size | undefined, source: Size | undefined): FillClass {
  if (!output || !source) return "unknown";
  if (output.width === source.width && output.height === source.height) return "native";
  return output.width > source.width || output.height > source.height ? "upscale" : "downscale";
}

const scaled = ({ width, height }: Size, factor: number): Size => ({
  width: toEven(width * factor),
  height: toEven(height * factor),
});

const toEven = (value: number) => Math.max(2, Math.round(value / 2) * 2);

export const readKnownSourceSize = (clip: Pick<ClipRecord, "lastExport">): Size | undefined =>
  usableSize(clip.lastExport?.resolution.sourceWidth, clip.lastExport?.resolution.sourceHeight);

export const previewSourceSize = (preview: ExportPreview | undefined): Size | undefined =>
  usableSize(preview?.resolution.sourceWidth, preview?.resolution.sourceHeight);

export const previewCanvasSize = (preview: ExportPreview | undefined): Size | undefined =>
  usableSize(preview?.resolution.width, preview?.resolution.height);

function usableSize(width: number | undefined, height: number | undefined): Size | undefined {
  const usable = (side: number | undefined): side is number => Number.isFinite(side) && side! > 0;
  return usable(width) && usable(height) ? { width, height } : undefined;
}

export const formatPixelSize = (size: Size | undefined): string =>
  size ? `${size.width} × ${size.height}` : "—";
