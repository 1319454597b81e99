import type { ClipMarker, ClipRecord } from "./clip.ts";
import { tradesOf } from "./trades.ts";

/** In seconds. */
const EDGE = 0.05;

/** A position that was held before its recording was not entered there, and one that was held after it was not exited. */
export function seenMarkers(clip: ClipRecord): ClipMarker[] {
  const { markers, pnlTimeline = [], continuesClipId } = clip;
  const stretches = tradesOf(clip).flatMap(({ shown }) =>
    shown.map((stretch, index) => ({ ...stretch, goesOn: index > 0 || continuesClipId !== undefined })),
  );
  return markers.filter(({ type, offsetSeconds }) => {
    // The last exit may be at the recording's very end.
    const moment = offsetSeconds + (type === "exit" ? -EDGE : EDGE);
    const stretch = stretches.find(({ start, end }) => start <= moment && moment < end);
    if (type === "entry") return !stretch?.goesOn;
    if (type !== "exit" || !stretch || stretch.pnl !== undefined) return true;
    // Where the P&L could be read, a result is missing only if nobody saw the exit.
    return !pnlTimeline.some(({ atSeconds }) => stretch.start <= atSeconds && atSeconds < stretch.end);
  });
}
