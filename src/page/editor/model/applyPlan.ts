import type { EditPlan } from "#model/editing/editSegments.ts";
import { normalizeUserSegments } from "#model/editing/withinRecording.ts";
import { type EditorState, type EditResult, type ElementRange, isText, NO_SELECTION } from "./document.ts";
import { rangeOutputWindows } from "./plan.ts";
import { changedTo } from "./reconcile.ts";

/**
 * Puts a plan in place of the cut, as Auto Edit does. All elements stay on their part of the recording. A plan without a
 * usable segment changes nothing.
 */
export function applyPlan(
  state: EditorState,
  plan: Pick<EditPlan, "sourceDurationSeconds" | "segments">,
): EditResult {
  const duration = plan.sourceDurationSeconds > 0 ? plan.sourceDurationSeconds : state.sourceDurationSeconds;
  const segments = normalizeUserSegments(plan.segments, duration);
  if (segments.length === 0) return changedTo(state);
  return changedTo({
    ...state,
    sourceDurationSeconds: duration,
    segments,
    playheadOutputSeconds: 0,
    selection: NO_SELECTION,
  });
}

const READABLE_SECONDS = 1;

/** How many captions never show, or too briefly; nothing when there are none. */
export function describeLostCaptions({ elements, segments }: EditorState): string | undefined {
  const secondsShown = (caption: ElementRange) =>
    rangeOutputWindows(segments, caption).reduce(
      (sum, shown) => sum + shown.endSeconds - shown.startSeconds,
      0,
    );
  const lost = elements.filter((element) => isText(element) && secondsShown(element) < READABLE_SECONDS);
  return lost.length > 0
    ? `${lost.length} caption${lost.length === 1 ? "" : "s"} cut out or too brief to read`
    : undefined;
}
