import type { ClipRecord } from "#model/clip.ts";
import type { EditPlan } from "#model/editing/editSegments.ts";
import { EDIT_EPSILON } from "#model/editing/outputTime.ts";
import { MIN_ELEMENT_SECONDS, normalizeUserSegments } from "#model/editing/withinRecording.ts";
import { tradeAt } from "#model/trades.ts";
import {
  type EditorElement,
  type EditorState,
  type EditResult,
  type ElementRange,
  findElement,
  isText,
  NO_SELECTION,
} from "./document.ts";
import { overlap, withNewElement } from "./elements.ts";
import { NEW_ELEMENT_SECONDS, newElementRange, type Plan, rangeOutputWindows } from "./plan.ts";
import { changedTo } from "./reconcile.ts";
import { type CaptionFrame, freePosition, PLAIN_FRAME } from "./textPlaces.ts";

/** Puts a plan in place of the cut, as Auto Edit does. A plan without a usable segment changes nothing. */
export function applyPlan(
  state: EditorState,
  plan: Pick<EditPlan, "sourceDurationSeconds" | "segments">,
  clip: ClipRecord,
  frame: CaptionFrame = PLAIN_FRAME,
): EditResult {
  const duration = plan.sourceDurationSeconds > 0 ? plan.sourceDurationSeconds : state.sourceDurationSeconds;
  const segments = normalizeUserSegments(plan.segments, duration);
  if (segments.length === 0) return changedTo(state);
  const elements = state.elements.map((element) =>
    isText(element) ? { ...element, ...captionRange(element, state.segments, segments, clip) } : element,
  );
  return changedTo({
    ...setCaptionsApart({ ...state, elements }, state, frame),
    sourceDurationSeconds: duration,
    segments,
    playheadOutputSeconds: 0,
    selection: NO_SELECTION,
  });
}

const secondsShown = (segments: Plan, range: ElementRange): number =>
  rangeOutputWindows(segments, range).reduce((sum, shown) => sum + shown.endSeconds - shown.startSeconds, 0);

/** Differences that nobody sees. */
const TOLERANCE_SECONDS = 0.05;
const BRIEF_SECONDS = NEW_ELEMENT_SECONDS + TOLERANCE_SECONDS;

/**
 * A caption stays at its moment, and on screen for as long as it was before. Of one that was there for longer than a new
 * caption, at least that much stays.
 */
function captionRange(range: ElementRange, before: Plan, after: Plan, clip: ClipRecord): ElementRange {
  const { startSeconds, endSeconds } = range;
  const length = endSeconds - startSeconds;
  const [was, is] = [secondsShown(before, range), secondsShown(after, range)];
  // Nobody places a shorter one: the cut before has left no more of it.
  const isRemnant = was < MIN_ELEMENT_SECONDS - EDIT_EPSILON;
  // It lies over fast footage, and would be on screen for minutes, should that play slowly now.
  const isStretched = !isRemnant && was < BRIEF_SECONDS && length > BRIEF_SECONDS;
  if (is === 0) return isStretched ? { startSeconds, endSeconds: startSeconds + was } : range;
  const wanted = Math.min(isRemnant ? length : was, NEW_ELEMENT_SECONDS);
  if (is > wanted - TOLERANCE_SECONDS && (!isStretched || is < wanted + TOLERANCE_SECONDS)) return range;

  const tradeOf = (second: number) => tradeAt(clip, second).id;
  const trade = tradeOf(after.find(({ start, end }) => start < endSeconds && end > startSeconds)!.start);
  const ofTrade = after.filter(({ start }) => tradeOf(start) === trade);
  const [shown] = rangeOutputWindows(ofTrade, range);
  const kept = shown && newElementRange(ofTrade, shown.startSeconds, wanted);
  return kept ? { ...kept, startSeconds: Math.min(startSeconds, kept.startSeconds) } : range;
}

/** A caption that now meets others, and did not before, gets a row of its own and lies on none of them. */
function setCaptionsApart(state: EditorState, before: EditorState, frame: CaptionFrame): EditorState {
  const metBefore = (a: EditorElement, b: EditorElement) =>
    overlap(findElement(before, a.id)!, findElement(before, b.id)!);
  let placed: EditorState = { ...state, elements: state.elements.filter((element) => !isText(element)) };
  for (const caption of state.elements.filter(isText)) {
    const met = placed.elements.filter((other) => overlap(other, caption));
    placed = met.every((other) => metBefore(other, caption))
      ? { ...placed, elements: [...placed.elements, caption] }
      : withNewElement(placed, {
          ...caption,
          position: freePosition(caption, met.filter(isText), frame),
        });
  }
  return placed;
}

/** How many captions and regions never show, as all their moments are cut; nothing when there are none. */
export function describeCutElements({ elements, segments }: EditorState): string | undefined {
  const cut = elements.filter(
    (element) => element.kind !== "webcam" && rangeOutputWindows(segments, element).length === 0,
  );
  const name = cut.every(isText) ? "caption" : "element";
  return cut.length > 0 ? `${cut.length} ${name}${cut.length === 1 ? "" : "s"} in cut footage` : undefined;
}
