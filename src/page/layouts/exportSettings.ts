/*
 * Turns remembered export choices of unknown shape into complete settings. The reader only makes
 * sure that there is an object, and the defaults then check field by field, so one bad value does
 * not cost the others.
 */
import type { ClipRecord } from "#model/clip.ts";
import {
  DEFAULT_EXPORT_SETTINGS,
  EXPORT_RESOLUTIONS,
  type ExportFrameRate,
  type ExportQuality,
  type ExportResolution,
  type ExportSettings,
} from "#model/exportSettings.ts";

export const EXPORT_QUALITIES: readonly ExportQuality[] = ["fast", "balanced", "high"];
const EXPORT_FRAME_RATES: readonly ExportFrameRate[] = ["source", 60, 30];

/**
 * Makes a type guard from a list of values. Nothing is converted: the number 60 is a frame rate,
 * the string "60" is not.
 */
const memberOf =
  <Value>(values: readonly Value[]) =>
  (value: unknown): value is Value =>
    values.includes(value as Value);
export const isExportResolution = memberOf<ExportResolution>(EXPORT_RESOLUTIONS);
export const isExportQuality = memberOf(EXPORT_QUALITIES);
export const isExportFrameRate = memberOf(EXPORT_FRAME_RATES);
const isExportMode = memberOf(["cloud", "local"] as const);

/** The settings' remembered export choices, unchecked. */
export function readStoredExportSettings(settings: unknown): Partial<ExportSettings> | undefined {
  const stored = (settings as { exportSettings?: unknown } | undefined)?.exportSettings;
  // The type of null is "object" too, so it needs a test of its own.
  return typeof stored === "object" && stored !== null ? stored : undefined;
}

/** The choices an export starts from: each stored one that is valid, else the default. */
export function defaultExportSettings(
  clip: Pick<ClipRecord, "webcamHasAudio">,
  stored: Partial<ExportSettings> = {},
): ExportSettings {
  const { exportMode, resolution, quality, frameRate } = stored;
  // An invalid export mode is left out altogether, as spreading false adds nothing. Camera audio
  // is on unless it was stored as false, but only for a clip whose webcam has audio. The last
  // three are on only if stored as exactly true.
  return {
    ...(isExportMode(exportMode) && { exportMode }),
    resolution: isExportResolution(resolution) ? resolution : DEFAULT_EXPORT_SETTINGS.resolution,
    quality: isExportQuality(quality) ? quality : DEFAULT_EXPORT_SETTINGS.quality,
    frameRate: isExportFrameRate(frameRate) ? frameRate : DEFAULT_EXPORT_SETTINGS.frameRate,
    includeCameraAudio: clip.webcamHasAudio === true && stored.includeCameraAudio !== false,
    allowUpscale: stored.allowUpscale === true,
    revealWhenDone: stored.revealWhenDone === true,
    postToProfile: stored.postToProfile === true,
  };
}
