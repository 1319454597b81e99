import { useEffect } from "react";
import type { ListedClip } from "#model/clip.ts";
import { isCaptureActive } from "./statusTexts.ts";
import { useVelmoraStore } from "./store.ts";

/** Has the clip's footage joined into one playable recording. */
export function useRecording(clip: ListedClip | undefined): void {
  const clipId = clip?.id;
  // Asked once for each state of the footage: a clip opened right after its trade has none yet.
  const unjoinedParts = clip && !clip.rawPath ? clip.segments.length : 0;
  const sessionRuns = useVelmoraStore(({ boot }) => isCaptureActive(boot));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a session may have needed the room for it on the disk
  useEffect(() => {
    if (clipId && unjoinedParts > 0) void useVelmoraStore.getState().ensureClipPreview(clipId);
  }, [clipId, unjoinedParts, sessionRuns]);
  useEffect(() => {
    if (!clipId) return;
    window.velmoraShownClips ??= [];
    const shown = window.velmoraShownClips;
    shown.push(clipId);
    return () => void shown.splice(shown.indexOf(clipId), 1);
  }, [clipId]);
}
