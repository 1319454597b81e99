import { useEffect } from "react";
import type { ClipRecord } from "#model/clip.ts";
import { useVelmoraStore } from "../store/index.ts";

/** Has the clip's footage joined into one playable recording, which layouts are previewed over. */
export function useRecording(clip: ClipRecord | undefined): void {
  const unjoinedId = clip && !clip.rawPath && clip.segments.length > 0 ? clip.id : undefined;
  useEffect(() => {
    if (unjoinedId) void useVelmoraStore.getState().ensureClipPreview(unjoinedId);
  }, [unjoinedId]);
}
