import { clamp } from "#model/clamp.ts";
import { EDIT_EPSILON, roundSeconds } from "#model/editing/outputTime.ts";
import { MIN_ELEMENT_SECONDS } from "#model/editing/withinRecording.ts";
import type { Rect } from "#model/geometry.ts";
import {
  type EditorElement,
  type EditorState,
  type EditorTrack,
  type EditResult,
  type ElementRange,
  elementRows,
  findElement,
  isText,
  newRow,
  nextElementId,
  pictureOf,
  type RegionElement,
  type TextElement,
} from "./document.ts";
import { DEFAULT_REGION_STYLE, sanitizePosition, sanitizeRect, validateElementRange } from "./limits.ts";
import { rangeOutputWindows } from "./plan.ts";
import { changedTo, unchanged } from "./reconcile.ts";

/** The operations on captions and pinned regions, and on the range of every kind of element. */

export const ELEMENT_GONE = "That element is no longer in the clip.";
const ELEMENT_ALL_CUT =
  "Every moment that range covers has been cut, so it would never appear. Put it over footage you kept.";

/** Two lines with their box, in font sizes: a sentence seldom has more. */
const CAPTION_HEIGHT = 2.9;

export type TextElementInput = Pick<TextElement, "content" | "startSeconds" | "endSeconds" | "style">;

/** Replaces the element that has the same id. */
export const withElement = (state: EditorState, element: EditorElement): EditResult =>
  changedTo({ ...state, elements: state.elements.map((old) => (old.id === element.id ? element : old)) });

const overlap = (a: ElementRange, b: ElementRange) =>
  a.startSeconds < b.endSeconds && b.startSeconds < a.endSeconds;

/** A new element goes on the first row that is free for its time, or on a new one. */
function withNewElement(state: EditorState, element: EditorElement): EditorState {
  const rows = elementRows(state);
  const isTaken = (row: EditorTrack) =>
    state.elements.some((other) => other.trackId === row.id && overlap(other, element));
  const row = rows.find((row) => !isTaken(row)) ?? newRow(rows.length);
  return {
    ...state,
    tracks: rows.includes(row) ? state.tracks : [...state.tracks, row],
    elements: [...state.elements, { ...element, trackId: row.id }],
  };
}

const rangeProblem = (state: EditorState, range: ElementRange): string | undefined =>
  validateElementRange(range, state.sourceDurationSeconds) ??
  (rangeOutputWindows(state.segments, range).length === 0 ? ELEMENT_ALL_CUT : undefined);

const near = (a: number, b: number) => Math.abs(a - b) <= EDIT_EPSILON;

const sameRange = (a: ElementRange, b: ElementRange) =>
  near(a.startSeconds, b.startSeconds) && near(a.endSeconds, b.endSeconds);

const textFields = ({ content, startSeconds, endSeconds, style }: TextElementInput): TextElementInput => ({
  content: content.trim(),
  startSeconds,
  endSeconds,
  style,
});

export function addTextElement(state: EditorState, input: TextElementInput): EditResult {
  if (!input.content.trim()) return unchanged(state, "Type the text before adding the element.");
  const problem = rangeProblem(state, input);
  if (problem) return unchanged(state, problem);
  const height = CAPTION_HEIGHT * input.style.fontSize;
  const shown = state.elements.filter(isText).filter((other) => overlap(other, input));
  let { x, y } = sanitizePosition();
  // Above what is there already, or both would be unreadable.
  while (shown.some(({ position }) => Math.abs(position.y - y) < height - EDIT_EPSILON)) y -= height;
  return changedTo(
    withNewElement(state, {
      kind: "text",
      id: nextElementId(),
      trackId: "",
      ...textFields(input),
      position: sanitizePosition({ x, y }),
    }),
  );
}

/** A caption whose range is all cut can still be reworded. */
export function updateTextElement(state: EditorState, id: string, input: TextElementInput): EditResult {
  const caption = findElement(state, id);
  if (caption?.kind !== "text") return unchanged(state, ELEMENT_GONE);
  if (!input.content.trim()) return unchanged(state, "Type the text before saving the element.");
  const problem = sameRange(caption, input) ? undefined : rangeProblem(state, input);
  return problem ? unchanged(state, problem) : withElement(state, { ...caption, ...textFields(input) });
}

export function setElementPosition(state: EditorState, id: string, x: number, y: number): EditResult {
  const caption = findElement(state, id);
  if (!caption) return unchanged(state, ELEMENT_GONE);
  if (caption.kind !== "text")
    return unchanged(state, "The camera's position on screen comes from the clip's layout.");
  const position = sanitizePosition({ x, y });
  if (near(position.x, caption.position.x) && near(position.y, caption.position.y))
    return unchanged(state, "The element is already there.");
  return withElement(state, { ...caption, position });
}

/** The region starts where it was picked, lasts the whole recording and is selected, so that its handles show. */
export function addRegionElement(state: EditorState, picked: Rect): EditResult {
  const source = sanitizeRect(picked);
  if (!source) return unchanged(state, "Drag a bigger area of the video to use as a region.");
  const range = { startSeconds: 0, endSeconds: state.sourceDurationSeconds };
  const problem = rangeProblem(state, range);
  if (problem) return unchanged(state, problem);
  const region: RegionElement = {
    kind: "region",
    id: nextElementId(),
    trackId: "",
    ...range,
    source,
    frame: source,
    pickedIn: pictureOf(state),
    style: DEFAULT_REGION_STYLE,
  };
  return changedTo({ ...withNewElement(state, region), selection: { kind: "element", id: region.id } });
}

export function setRegionFrame(state: EditorState, id: string, wanted: Rect): EditResult {
  const region = findElement(state, id);
  if (region?.kind !== "region") return unchanged(state, "That region is no longer in the clip.");
  const frame = sanitizeRect(wanted);
  if (!frame) return unchanged(state, "A region cannot be made that small.");
  return withElement(state, { ...region, frame, placedIn: pictureOf(state) });
}

export function dragElementEdge(
  state: EditorState,
  id: string,
  edge: "start" | "end",
  sourceSeconds: number,
): EditResult {
  const element = findElement(state, id);
  if (!element) return unchanged(state, ELEMENT_GONE);
  if (!Number.isFinite(sourceSeconds)) return unchanged(state, "That is not a valid time.");
  const { startSeconds, endSeconds } = element;
  const moved =
    edge === "start"
      ? { startSeconds: clamp(sourceSeconds, 0, endSeconds - MIN_ELEMENT_SECONDS), endSeconds }
      : {
          startSeconds,
          endSeconds: clamp(sourceSeconds, startSeconds + MIN_ELEMENT_SECONDS, state.sourceDurationSeconds),
        };
  if (sameRange(element, moved)) return unchanged(state, "That edge is already there.");
  return withElement(state, { ...element, ...moved });
}

/** Shifts the range and keeps its length. */
export function nudgeElement(state: EditorState, id: string, deltaSeconds: number): EditResult {
  const element = findElement(state, id);
  if (!element) return unchanged(state, ELEMENT_GONE);
  if (!Number.isFinite(deltaSeconds)) return unchanged(state, "That is not a valid amount of time.");
  const span = element.endSeconds - element.startSeconds;
  const latest = state.sourceDurationSeconds - span;
  const startSeconds = roundSeconds(clamp(element.startSeconds + deltaSeconds, 0, latest));
  if (near(startSeconds, element.startSeconds))
    return unchanged(state, "The element is already as far as the recording goes.");
  return withElement(state, { ...element, startSeconds, endSeconds: startSeconds + span });
}

export const removeElement = (state: EditorState, id: string): EditResult =>
  findElement(state, id)
    ? changedTo({ ...state, elements: state.elements.filter((element) => element.id !== id) })
    : unchanged(state, ELEMENT_GONE);
