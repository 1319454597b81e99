import type { ListedClip } from "#model/clip.ts";
import { hasCameraSound } from "#model/effectiveEdit.ts";
import {
  choicesOfVersion,
  type ExportSettings,
  normalizeExportSettings,
} from "#model/exporting/exportSettings.ts";
import { type AppSettings, exportChoicesOf } from "#model/settings.ts";

/** The choices an export of this clip starts from: each stored one that is valid, else the default. */
export function defaultExportSettings(
  clip: ListedClip,
  stored: Pick<AppSettings, "exportSettings" | "postingAccountId">,
  /** Who is signed in. */
  accountId: string | null,
  /** The clip's public video, or else its last one. A voice that was left out of it is not brought back unasked. */
  earlier?: { settings?: object | undefined },
): ExportSettings {
  const choices = exportChoicesOf(stored, accountId);
  const settings = normalizeExportSettings({ ...choices, destinationDirectory: undefined });
  const { includeCameraAudio } = { ...settings, ...choicesOfVersion(earlier) };
  return { ...settings, includeCameraAudio: hasCameraSound(clip) && includeCameraAudio };
}
