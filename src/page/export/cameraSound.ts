import type { ListedClip } from "#model/clip.ts";
import {
  FASTEST_HEARD_SPEED,
  mapSourceRangeToOutputSpans,
  planOutputSeconds,
} from "#model/editing/outputTime.ts";
import { effectiveEdit, UNNOTICED_SECONDS } from "#model/effectiveEdit.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { cameraInExport } from "#model/layouts/layoutCamera.ts";
import { formatDuration } from "#model/tradeFigures.ts";

/** When the camera is heard in the finished video, such as "Until 0:12"; nothing when it never is. */
export function describeCameraSound(clip: ListedClip, layout: ClipLayout | undefined): string | undefined {
  const whole = { start: 0, end: clip.durationSeconds, speed: 1 };
  const { camera, plan } = effectiveEdit(clip);
  const segments = plan?.segments ?? [whole];
  const spoken = cameraInExport(clip, camera, layout).heard.flatMap(({ start, end }) =>
    mapSourceRangeToOutputSpans(segments, start, Math.min(end, Number.MAX_VALUE)),
  );
  const played = spoken.filter(({ speed }) => speed <= FASTEST_HEARD_SPEED);
  const [first, last] = [played[0], played.at(-1)];
  if (!first || !last) return undefined;
  // Between two merged clips one camera may have ended early, and the next begun late.
  const pauses = played
    .slice(1)
    .some(({ startSeconds }, index) => startSeconds - played[index]!.endSeconds > 2 * UNNOTICED_SECONDS);
  const from = first.startSeconds > UNNOTICED_SECONDS && formatDuration(first.startSeconds);
  const until =
    planOutputSeconds(segments) - last.endSeconds > UNNOTICED_SECONDS && formatDuration(last.endSeconds);
  // Where the video hurries, a moment's silence can be minutes of talk.
  const skips = spoken.some(
    ({ speed, startSeconds, sourceStartSeconds, sourceEndSeconds }) =>
      speed > FASTEST_HEARD_SPEED &&
      sourceEndSeconds - sourceStartSeconds > UNNOTICED_SECONDS &&
      startSeconds >= (from ? first.startSeconds : 0) &&
      startSeconds < (until ? last.endSeconds : Number.POSITIVE_INFINITY),
  );
  if (pauses || skips) return "In parts";
  if (from) return until ? `${from} to ${until}` : `From ${from}`;
  return until ? `Until ${until}` : "Included";
}
