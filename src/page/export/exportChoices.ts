import {
  EXPORT_FRAME_RATES,
  EXPORT_QUALITIES,
  EXPORT_RESOLUTION_LABELS,
  EXPORT_RESOLUTIONS,
  type ExportFrameRate,
  type ExportResolution,
  qualityProfile,
} from "#model/exporting/exportSettings.ts";

/** What the export dialog offers, with what each choice leads to. */

const RESOLUTION_DETAILS: Readonly<Record<ExportResolution, string>> = {
  1080: "A smaller frame that usually renders faster and takes less storage.",
  1440: "More detail when the recording supports it, with a larger file than 1080p.",
  2160: "The largest preset. Extra detail depends on the recording; larger frames take more time and storage.",
};

export const RESOLUTION_OPTIONS = EXPORT_RESOLUTIONS.map((value) => ({
  value,
  label: EXPORT_RESOLUTION_LABELS[value],
  detail: RESOLUTION_DETAILS[value],
}));

export const QUALITY_OPTIONS = EXPORT_QUALITIES.map(qualityProfile).map(
  ({ id, label, description, x264Preset, crf }) => ({
    value: id,
    label,
    figure: `x264 ${x264Preset} · CRF ${crf}`,
    detail: description,
  }),
);

const FRAME_RATES: Readonly<Record<ExportFrameRate, { label: string; consequence: string }>> = {
  source: {
    label: "As recorded",
    consequence: "Leaves the recording's own rate alone. Fast candles stay as smooth as they were captured.",
  },
  60: {
    label: "60 fps",
    consequence: "Writes 60 frames a second whatever the recording carries.",
  },
  30: {
    label: "30 fps",
    consequence:
      "Half the frames of a 60fps capture: a smaller file and a shorter encode, slightly less fluid motion.",
  },
};

export const FRAME_RATE_OPTIONS = EXPORT_FRAME_RATES.map((value) => ({ value, ...FRAME_RATES[value] }));
