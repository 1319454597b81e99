import {
  EXPORT_RESOLUTIONS,
  type ExportFrameRate,
  type ExportQuality,
  type ExportResolution,
  qualityProfile,
} from "#model/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { type ExportShape, type FillClass, formatPixelSize, resolveEffectiveSize } from "./exportSize.ts";

/** What the export dialog offers, with what each choice leads to. */

export const EXPORT_RESOLUTION_LABELS: Record<ExportResolution, string> = {
  1080: "1080p",
  1440: "1440p",
  2160: "2160p (4K)",
};

const RESOLUTION_CONSEQUENCES: Record<ExportResolution, string> = {
  1080: "A smaller frame that usually renders faster and takes less storage.",
  1440: "More detail when the recording supports it, with a larger file than 1080p.",
  2160: "The largest preset. Extra detail depends on the recording; larger frames take more time and storage.",
};

export interface ResolutionOption {
  id: ExportResolution;
  label: string;
  consequence: string;
  size?: Size;
  fill: FillClass;
  capped: boolean;
  warning?: string;
}

export const listResolutionOptions = (
  shape: ExportShape,
  source: Size | undefined,
  allowUpscale = false,
): ResolutionOption[] =>
  EXPORT_RESOLUTIONS.map((id) => {
    const { size, fill, capped } = resolveEffectiveSize(shape, id, source, allowUpscale);
    return {
      id,
      label: EXPORT_RESOLUTION_LABELS[id],
      consequence: RESOLUTION_CONSEQUENCES[id],
      size,
      fill,
      capped,
      warning: optionWarning(source, size, fill, capped),
    };
  });

function optionWarning(source: Size | undefined, size: Size | undefined, fill: FillClass, capped: boolean) {
  if (fill === "unknown") {
    return "Velmora has not measured this footage yet, so it cannot promise this is real detail.";
  }
  const footage = formatPixelSize(source);
  if (capped) {
    return `The footage is ${footage}, so this exports at ${formatPixelSize(size)} instead — the largest size the recording really fills.`;
  }
  if (fill === "upscale") {
    return `The footage is only ${footage}. This enlarges it: the file gets the label, not the detail.`;
  }
  return;
}

const EXPORT_QUALITIES: readonly ExportQuality[] = ["fast", "balanced", "high"];
export const listQualityOptions = () => EXPORT_QUALITIES.map(qualityProfile);

export interface FrameRateOption {
  id: ExportFrameRate;
  label: string;
  consequence: string;
}

export const FRAME_RATE_OPTIONS: readonly FrameRateOption[] = [
  {
    id: "source",
    label: "As recorded",
    consequence: "Leaves the recording's own rate alone. Fast candles stay as smooth as they were captured.",
  },
  {
    id: 60,
    label: "60 fps",
    consequence: "Writes 60 frames a second whatever the recording carries.",
  },
  {
    id: 30,
    label: "30 fps",
    consequence:
      "Half the frames of a 60fps capture: a smaller file and a shorter encode, slightly less fluid motion.",
  },
];
