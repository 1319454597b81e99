import type { ListedClip } from "../clip.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import type { ClipLayout } from "../layouts/layout.ts";
import { cameraInExport } from "../layouts/layoutCamera.ts";
import type { ExportSettings } from "./exportSettings.ts";

/** The trader's face and voice leave this computer only with a consent of their own. Any other video needs none. */

/** Whether a video that is made of the clip now has either. */
export function wouldShowTrader(
  clip: ListedClip,
  layout: ClipLayout | undefined,
  { includeCameraAudio }: Pick<ExportSettings, "includeCameraAudio">,
): boolean {
  if (!clip.webcamPath) return false;
  const { seen, heard } = cameraInExport(clip, effectiveEdit(clip).camera, layout);
  return seen.length > 0 || (includeCameraAudio && heard.length > 0);
}

/** Whether the clip's exported file has either. `completedAt` names an earlier one, of which nobody knows any more. */
export const showsTrader = (
  { webcamPath, lastExport }: Pick<ListedClip, "webcamPath" | "lastExport">,
  completedAt = lastExport?.completedAt,
): boolean =>
  Boolean(webcamPath) && !(lastExport?.showsTrader === false && lastExport.completedAt === completedAt);
