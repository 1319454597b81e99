import type { ClipRecord, ExportOrigin, ListedClip } from "../clip.ts";
import { hasCameraSound } from "../effectiveEdit.ts";

/** Whether the trader is heard in a clip belongs to its edit. Whoever makes a video of it asks here. */

type Video = Pick<ExportOrigin, "settings">;

const hasVoice = (video: Video | undefined): boolean => video?.settings.includeCameraAudio !== false;

/** Libraries up to schema 4 tell it by the last video alone, and by a hidden lane, which only a merge may have today. */
export const isVoiced = ({ autoEdit, lastExport, userEdit, merge }: ListedClip): boolean =>
  autoEdit?.isVoiced ?? (hasVoice(lastExport) && (!userEdit?.webcam?.hidden || merge !== undefined));

/** The automatic edit, which every clip has, with the voice in it or left out. */
export function withVoice(
  { autoEdit, durationSeconds }: Pick<ClipRecord, "autoEdit" | "durationSeconds">,
  isVoiced: boolean,
): NonNullable<ClipRecord["autoEdit"]> {
  const whole = { start: 0, end: durationSeconds, speed: 1, kind: "context" as const };
  const lengths = { sourceDurationSeconds: durationSeconds, estimatedDurationSeconds: durationSeconds };
  return { ...(autoEdit ?? { ...lengths, segments: [whole] }), isVoiced };
}

/** Whether the clip's edit lets the trader be heard where this video does not, or the other way round. */
export const hasOtherVoice = (video: Video, clip: ListedClip): boolean =>
  clip.autoEdit?.isVoiced !== undefined && clip.autoEdit.isVoiced !== hasVoice(video) && hasCameraSound(clip);
