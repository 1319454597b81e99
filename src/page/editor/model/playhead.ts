import type { EditSegment } from "#model/editing/editSegments.ts";
import { mapOutputToSource } from "#model/editing/outputTime.ts";
import { clampToSource } from "#model/editing/withinRecording.ts";
import { memoize } from "#model/memoize.ts";
import {
  type EditorSelection,
  type EditorState,
  type ElementRange,
  findElement,
  NO_SELECTION,
  selectedElementId,
  selectedSegmentIndex,
} from "./document.ts";
import { outputDurationSeconds } from "./plan.ts";

/** Moving the playhead and selecting. An operation that cannot act returns the state that it was given. */

/** What plays at a moment of the output. */
export interface PlayerCue {
  segmentIndex: number;
  segment: EditSegment;
  sourceSeconds: number;
}

export const playheadCue = memoize(
  ({ segments, playheadOutputSeconds }: EditorState): PlayerCue | undefined => {
    const point = mapOutputToSource(segments, playheadOutputSeconds);
    return point && { ...point, segment: segments[point.segmentIndex]! };
  },
);

/** The source second whose picture is shown for a cue. At a segment's very end it lies just before the cut. */
export const shownSeconds = ({ sourceSeconds, segment }: PlayerCue): number =>
  Math.min(sourceSeconds, segment.end - 0.001);

export function showsAtPlayhead(state: EditorState, range: ElementRange): boolean {
  const cue = playheadCue(state);
  if (!cue) return false;
  const at = shownSeconds(cue) + 0.0005;
  return range.startSeconds <= at && at < range.endSeconds;
}

export function setPlayheadOutput(state: EditorState, outputSeconds: number): EditorState {
  if (!Number.isFinite(outputSeconds)) return state;
  const playheadOutputSeconds = clampToSource(outputSeconds, outputDurationSeconds(state.segments));
  return playheadOutputSeconds === state.playheadOutputSeconds ? state : { ...state, playheadOutputSeconds };
}

export const selectSegment = (state: EditorState, index: number): EditorState =>
  state.segments[index] ? { ...state, selection: { kind: "segment", index } } : state;

/** In another plan the index can name a different segment, so the selection follows its footage, unless that was deleted. */
export function selectionIn(segments: EditSegment[], before: EditorState): EditorSelection {
  const selected = before.segments[selectedSegmentIndex(before) ?? -1];
  if (!selected) return before.selection;
  const index = segments.findIndex(({ start, end }) => start <= selected.start && selected.start < end);
  return index < 0 ? before.selection : { kind: "segment", index };
}

export const selectElement = (state: EditorState, id: string): EditorState =>
  findElement(state, id) && selectedElementId(state) !== id
    ? { ...state, selection: { kind: "element", id } }
    : state;

export const clearSelection = (state: EditorState): EditorState =>
  state.selection.kind === "none" ? state : { ...state, selection: NO_SELECTION };
