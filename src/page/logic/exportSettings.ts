import type { ClipRecord } from "#model/clip.ts";
import { type ExportSettings, normalizeExportSettings } from "#model/exporting/exportSettings.ts";

/** The settings' remembered export choices, unchecked. */
export function readStoredExportSettings(settings: unknown): Partial<ExportSettings> | undefined {
  const stored = (settings as { exportSettings?: unknown } | undefined)?.exportSettings;
  return typeof stored === "object" && stored !== null ? stored : undefined;
}

/** The choices an export of this clip starts from: each stored one that is valid, else the default. */
export function defaultExportSettings(
  clip: Pick<ClipRecord, "webcamHasAudio">,
  stored?: Partial<ExportSettings>,
): ExportSettings {
  const settings = normalizeExportSettings({ ...stored, destinationDirectory: undefined });
  return { ...settings, includeCameraAudio: clip.webcamHasAudio === true && settings.includeCameraAudio };
}
