import {
  EXPORT_QUALITIES,
  EXPORT_RESOLUTION_LABELS,
  type ExportFrameRate,
  type ExportResolution,
  qualityProfile,
} from "#model/exporting/exportSettings.ts";

/** What the export dialog offers, with what each choice leads to. */

export const RESOLUTION_OPTIONS: readonly { value: ExportResolution; label: string; detail: string }[] = [
  {
    value: 1080,
    label: EXPORT_RESOLUTION_LABELS[1080],
    detail: "A smaller frame that usually renders faster and takes less storage.",
  },
  {
    value: 1440,
    label: EXPORT_RESOLUTION_LABELS[1440],
    detail: "More detail when the recording supports it, with a larger file than 1080p.",
  },
  {
    value: 2160,
    label: EXPORT_RESOLUTION_LABELS[2160],
    detail:
      "The largest preset. Extra detail depends on the recording; larger frames take more time and storage.",
  },
];

export const QUALITY_OPTIONS = EXPORT_QUALITIES.map(qualityProfile).map(
  ({ id, label, description, x264Preset, crf }) => ({
    value: id,
    label,
    figure: `x264 ${x264Preset} · CRF ${crf}`,
    detail: description,
  }),
);

export interface FrameRateOption {
  value: ExportFrameRate;
  label: string;
  consequence: string;
}

export const FRAME_RATE_OPTIONS: readonly FrameRateOption[] = [
  {
    value: "source",
    label: "As recorded",
    consequence: "Leaves the recording's own rate alone. Fast candles stay as smooth as they were captured.",
  },
  {
    value: 60,
    label: "60 fps",
    consequence: "Writes 60 frames a second whatever the recording carries.",
  },
  {
    value: 30,
    label: "30 fps",
    consequence:
      "Half the frames of a 60fps capture: a smaller file and a shorter encode, slightly less fluid motion.",
  },
];
