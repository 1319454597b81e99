import type { ListedClip } from "#model/clip.ts";
import { type ExportSettings, normalizeExportSettings } from "#model/exporting/exportSettings.ts";
import { isVoiced } from "#model/exporting/voice.ts";
import { type AppSettings, exportChoicesOf } from "#model/settings.ts";

/** The choices an export of this clip starts from: each stored one that is valid, else the default. */
export function defaultExportSettings(
  clip: ListedClip,
  stored: Pick<AppSettings, "exportSettings" | "postingAccountId">,
  /** Who is signed in. */
  accountId: string | null,
): ExportSettings {
  const settings = normalizeExportSettings(exportChoicesOf(stored, accountId));
  return { ...settings, includeCameraAudio: isVoiced(clip) };
}
