import { useEffect } from "react";
import type { ClipRecord } from "#model/clip.ts";
import { useVelmoraStore } from "./store.ts";

/** One for each place that shows a clip's recording. */
const places = new Set<{ clipId: string }>();

/** The clips whose recording is on screen. The core does not delete their playable files. */
export const shownClips = (): string[] => [...places].map(({ clipId }) => clipId);

/** Has the clip's footage joined into one playable recording, and kept for as long as it is shown. */
export function useRecording(clip: ClipRecord | undefined): void {
  const clipId = clip?.id;
  useEffect(() => {
    if (!clipId) return undefined;
    const place = { clipId };
    places.add(place);
    return () => void places.delete(place);
  }, [clipId]);

  // Asked once for each state of the footage: a clip opened right after its trade has none yet.
  const unjoinedParts = clip && !clip.rawPath ? clip.segments.length : 0;
  useEffect(() => {
    if (clipId && unjoinedParts > 0) void useVelmoraStore.getState().ensureClipPreview(clipId);
  }, [clipId, unjoinedParts]);
}
