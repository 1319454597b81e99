import { clamp } from "../clamp.ts";
import type { ClipTemplate, ExportAspect, ListedClip } from "../clip.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import { FULL_SOURCE, type Rect, rectsMatch, type Size } from "../geometry.ts";
import { LAYOUT_CANVAS, type LayoutAspect } from "../layouts/layout.ts";
import { EXPORT_RESOLUTIONS, type ExportResolution, type ExportResolutionOutcome } from "./exportSettings.ts";

/** Which picture size an export gets, from its shape, the requested size and the footage there is. */

/** Canvas of each export shape at the 1080 resolution; "original" keeps the recording's own size. */
export const CLIP_EXPORT_CANVAS = {
  "9:16": { width: 1080, height: 1920 },
  "4:5": { width: 1080, height: 1350 },
  "1:1": { width: 1080, height: 1080 },
  "16:9": { width: 1920, height: 1080 },
} as const satisfies Record<Exclude<ExportAspect, "original">, Size>;

export const CLIP_EXPORT_ASPECT_LABELS: Readonly<Record<ExportAspect, string>> = {
  "9:16": "Vertical 9:16",
  "4:5": "Portrait 4:5",
  "1:1": "Square 1:1",
  "16:9": "Landscape 16:9",
  original: "Original size",
};

/** "fit" shows all of the footage; "fill-right" fills the canvas and keeps the chart's right-hand edge. */
export type ExportFraming = "fit" | "fill-right";

const TEMPLATES = {
  clean: { canvas: CLIP_EXPORT_CANVAS["16:9"], framing: "fit" },
  vertical: { canvas: CLIP_EXPORT_CANVAS["9:16"], framing: "fit" },
  story: { canvas: CLIP_EXPORT_CANVAS["9:16"], framing: "fill-right" },
  square: { canvas: CLIP_EXPORT_CANVAS["1:1"], framing: "fill-right" },
} as const satisfies Record<ClipTemplate, { canvas: Size; framing: ExportFraming }>;

export function assertTemplate(template: ClipTemplate): void {
  if (!Object.hasOwn(TEMPLATES, template)) throw new RangeError(`Unsupported clip template: ${template}`);
}

export function exportFramingFor(template: ClipTemplate): ExportFraming {
  assertTemplate(template);
  return TEMPLATES[template].framing;
}

/** The base canvas of a template export; none when it keeps the recording's own size. */
export function resolveExportCanvas(template: ClipTemplate, aspect?: ExportAspect): Size | undefined {
  assertTemplate(template);
  if (aspect === undefined) return TEMPLATES[template].canvas;
  if (aspect === "original") return undefined;
  if (!Object.hasOwn(CLIP_EXPORT_CANVAS, aspect))
    throw new RangeError(`Unsupported export aspect: ${aspect}`);
  return CLIP_EXPORT_CANVAS[aspect];
}

export function layoutCanvas(aspect: LayoutAspect): Size {
  if (!Object.hasOwn(LAYOUT_CANVAS, aspect)) throw new RangeError(`Unsupported layout aspect: ${aspect}`);
  return LAYOUT_CANVAS[aspect];
}

/** H.264 with subsampled colour needs even sides. */
function evenPixels(value: number): number {
  if (!Number.isFinite(value)) throw new RangeError("A canvas dimension must be a finite number");
  const rounded = Math.round(value);
  return Math.max(2, rounded + Math.abs(rounded % 2));
}

/** Rounds a side down to an even number, where pixels can be cut off but not added. */
export const evenDown = (pixels: number): number => Math.max(2, Math.floor(pixels / 2) * 2);

function scaleCanvasToResolution(base: Size, resolution: ExportResolution): Size {
  const shortSide = Math.min(base.width, base.height);
  if (!(Number.isFinite(shortSide) && shortSide > 0))
    throw new RangeError("Base canvas must have positive, finite dimensions");
  assertResolution(resolution);
  const factor = resolution / shortSide;
  return { width: evenPixels(base.width * factor), height: evenPixels(base.height * factor) };
}

/** At 1 or more the footage fills the canvas without being enlarged. */
function sourceFillFactor(canvas: Size, source: Size, framing: ExportFraming): number {
  if (![source.width, source.height].every((side) => Number.isFinite(side) && side > 0))
    throw new RangeError("Source geometry must have positive, finite dimensions");
  if (framing === "fit") return Math.min(source.width / canvas.width, source.height / canvas.height);
  return Math.min(source.width, (source.height * canvas.width) / canvas.height) / canvas.width;
}

const FILL_EPSILON = 1e-6;

export interface ExportResolutionInput {
  /** Absent for an export at the recording's own size. */
  baseCanvas?: Size;
  resolution: ExportResolution;
  allowUpscale: boolean;
  framing: ExportFraming;
  source: Size;
}

export function resolveExportResolution(input: ExportResolutionInput): ExportResolutionOutcome {
  const { baseCanvas, resolution: requested, allowUpscale, framing, source } = input;
  assertResolution(requested);
  const sourceWidth = Math.round(source.width);
  const sourceHeight = Math.round(source.height);
  const footage = `${sourceWidth}x${sourceHeight}`;
  const outcome = { requested, sourceWidth, sourceHeight };
  if (!baseCanvas) {
    const { width, height } = wholePixels(source);
    return {
      ...outcome,
      applied: "source",
      width,
      height,
      upscaled: false,
      note: `This clip exports at its original size (${width}x${height}), so the ${requested}p setting does not apply. Choose an aspect ratio in the clip editor to use it.`,
    };
  }

  const fills = (resolution: ExportResolution) =>
    sourceFillFactor(scaleCanvasToResolution(baseCanvas, resolution), source, framing) >= 1 - FILL_EPSILON;
  const filled = fills(requested)
    ? requested
    : EXPORT_RESOLUTIONS.findLast((resolution) => resolution <= requested && fills(resolution));
  const applied = allowUpscale ? requested : (filled ?? EXPORT_RESOLUTIONS[0]);
  const canvas = scaleCanvasToResolution(baseCanvas, applied);
  const size = `${canvas.width}x${canvas.height}`;
  const decided = { ...outcome, applied, ...canvas, upscaled: filled !== applied };
  if (filled === requested) return decided;
  if (allowUpscale)
    return {
      ...decided,
      note: `The framed footage is ${footage}, so ${size} is a scale-up: the file will be that size but will carry no more detail than the recording.`,
    };
  if (filled)
    return {
      ...decided,
      note: `The framed footage is ${footage}, which cannot fill ${requested}p at this shape, so this export is ${applied}p (${size}) - real pixels rather than an upscale.`,
    };
  return {
    ...decided,
    note: `The framed footage is only ${footage}, so even ${applied}p (${size}) at this shape scales it up. The file will not carry more detail than the recording.`,
  };
}

/** The size of a clip's export through a layout, or without one through the template. */
export function exportResolutionOf(
  clip: ListedClip,
  { template, layout }: { template: ClipTemplate; layout?: { aspect: LayoutAspect } },
  { resolution, allowUpscale }: Pick<ExportResolutionInput, "resolution" | "allowUpscale">,
  source: Size,
): ExportResolutionOutcome {
  return resolveExportResolution({
    baseCanvas: layout
      ? layoutCanvas(layout.aspect)
      : resolveExportCanvas(template, effectiveEdit(clip).aspect),
    framing: layout ? "fit" : exportFramingFor(template),
    resolution,
    allowUpscale,
    source,
  });
}

function assertResolution(resolution: ExportResolution): void {
  if (!EXPORT_RESOLUTIONS.includes(resolution))
    throw new RangeError(`Unsupported export resolution: ${resolution}`);
}

const WHOLE_FRAME_TOLERANCE = 0.001;

/** The part of the recording that a capture region really frames; none when it frames all of it, or nothing. */
export function effectiveRegion(region: Rect | undefined): Rect | undefined {
  if (!region || ![region.x, region.y, region.width, region.height].every(Number.isFinite)) return undefined;
  if (region.width <= 0 || region.height <= 0 || isWholeFrame(region)) return undefined;
  const x = fraction(region.x);
  const y = fraction(region.y);
  const width = fraction(Math.min(region.width, 1 - x));
  const height = fraction(Math.min(region.height, 1 - y));
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

export const isWholeFrame = (rect: Rect): boolean => rectsMatch(rect, FULL_SOURCE, WHOLE_FRAME_TOLERANCE);

const fraction = (value: number) => clamp(value, 0, 1);

/** The pixel size of the footage that an export shows. */
export function framedSourceGeometry(size: Size, region: Rect | undefined): Size {
  const framed = effectiveRegion(region);
  return { width: size.width * (framed?.width ?? 1), height: size.height * (framed?.height ?? 1) };
}

/** Fractions of a frame are rounded, so a side may miss its pixel by this much. */
const ROUNDING = 0.001;

/** Cutting a region out of the recording drops an odd last row or column. */
const wholePixels = ({ width, height }: Size): Size => ({
  width: evenDown(width + ROUNDING),
  height: evenDown(height + ROUNDING),
});

/** As `framedSourceGeometry`, in the pixels that are really cut out. */
export const framedPixels = (size: Size, region: Rect | undefined): Size =>
  wholePixels(framedSourceGeometry(size, region));

/** The pixels that a capture region frames. They begin at an even one, as colour is stored once for two pixels. */
export function framedBox(size: Size, region: Rect | undefined): Rect {
  const { x, y } = effectiveRegion(region) ?? FULL_SOURCE;
  const pixel = (start: number) => 2 * Math.floor(start / 2);
  return { x: pixel(x * size.width), y: pixel(y * size.height), ...framedPixels(size, region) };
}
