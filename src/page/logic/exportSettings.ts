import type { ClipRecord } from "#model/clip.ts";
import { hasCameraSound } from "#model/effectiveEdit.ts";
import { type ExportSettings, normalizeExportSettings } from "#model/exporting/exportSettings.ts";

/** The choices an export of this clip starts from: each stored one that is valid, else the default. */
export function defaultExportSettings(clip: ClipRecord, stored?: Partial<ExportSettings>): ExportSettings {
  const settings = normalizeExportSettings({ ...stored, destinationDirectory: undefined });
  return { ...settings, includeCameraAudio: hasCameraSound(clip) && settings.includeCameraAudio };
}
