import type { EditPlan } from "#model/editing/editSegments.ts";
import { normalizeUserSegments } from "#model/editing/withinRecording.ts";
import { type EditorElement, type EditorState, type EditResult, isText, NO_SELECTION } from "./document.ts";
import { rangeOutputWindows } from "./plan.ts";
import { changedTo } from "./reconcile.ts";

/**
 * Puts a plan in place of the cut, as Auto Edit does. All elements stay on their part of the recording, which they may be
 * there to cover. A plan without a usable segment changes nothing.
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

/** How many captions and regions never show, or too briefly; nothing when there are none. */
export function describeCutElements({ elements, segments }: EditorState): string | undefined {
  const secondsShown = (element: EditorElement) =>
    rangeOutputWindows(segments, element).reduce(
      (sum, shown) => sum + shown.endSeconds - shown.startSeconds,
      0,
    );
  const cut = elements.filter(
    (element) => element.kind !== "webcam" && secondsShown(element) < READABLE_SECONDS,
  );
  const name = cut.every(isText) ? "caption" : "element";
  return cut.length > 0
    ? `${cut.length} ${name}${cut.length === 1 ? "" : "s"} cut out or too brief to read`
    : undefined;
}
