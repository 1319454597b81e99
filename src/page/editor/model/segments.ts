import type { ClipTemplate, ExportAspect } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { clampSpeed, EDIT_EPSILON, roundSeconds } from "#model/editing/outputTime.ts";
import { MIN_SEGMENT_SECONDS } from "#model/editing/withinRecording.ts";
import { CLIP_EXPORT_ASPECT_LABELS } from "#model/exporting/exportCanvas.ts";
import type { EditorState, EditResult } from "./document.ts";
import { validatePlan } from "./plan.ts";
import { selectionIn } from "./playhead.ts";
import { changedTo, unchanged } from "./reconcile.ts";

/** The operations on the cut and on the shape of the export. Messages number segments from 1. */

const SPEED_TOLERANCE = 1e-4;
const NOT_IN_PLAN = "That segment is not in the plan.";

function withSegments(state: EditorState, segments: EditSegment[]): EditResult {
  const problem = validatePlan(segments, state.sourceDurationSeconds);
  return problem
    ? unchanged(state, problem)
    : changedTo({ ...state, segments, selection: selectionIn(segments, state) });
}

export function splitSegmentAt(state: EditorState, index: number, sourceSeconds: number): EditResult {
  const segment = state.segments[index];
  if (!segment) return unchanged(state, NOT_IN_PLAN);
  if (!Number.isFinite(sourceSeconds)) return unchanged(state, "The playhead is not at a valid time.");
  const at = roundSeconds(sourceSeconds);
  if (roundSeconds(Math.min(at - segment.start, segment.end - at)) < MIN_SEGMENT_SECONDS)
    return unchanged(state, "A split must leave at least 0.1s on each side.");
  const halves = [
    { ...segment, end: at },
    { ...segment, start: at },
  ];
  return withSegments(state, state.segments.toSpliced(index, 1, ...halves));
}

export function deleteSegment(state: EditorState, index: number): EditResult {
  if (!state.segments[index]) return unchanged(state, NOT_IN_PLAN);
  if (state.segments.length === 1)
    return unchanged(
      state,
      "This is the only segment left. A clip must keep at least one, so delete is refused.",
    );
  return withSegments(state, state.segments.toSpliced(index, 1));
}

export function setSegmentSpeed(state: EditorState, index: number, wanted: number): EditResult {
  const segment = state.segments[index];
  if (!segment) return unchanged(state, NOT_IN_PLAN);
  if (!Number.isFinite(wanted)) return unchanged(state, "That speed is not a number.");
  const speed = clampSpeed(wanted);
  if (Math.abs(speed - segment.speed) < SPEED_TOLERANCE)
    return unchanged(state, `Segment ${index + 1} is already at ${speed}x.`);
  return withSegments(state, state.segments.with(index, { ...segment, speed }));
}

function mergeProblem(segments: EditSegment[], index: number): string | undefined {
  const [left, right] = [segments[index], segments[index + 1]];
  if (!left || !right) return "There is no segment after this one to merge into.";
  if (Math.abs(right.start - left.end) > EDIT_EPSILON)
    return "Those two segments are not adjacent - footage between them has been cut, so merging them would put it back.";
  if (Math.abs(right.speed - left.speed) > SPEED_TOLERANCE)
    return `Those segments run at ${left.speed}x and ${right.speed}x. Match their speeds first.`;
  return undefined;
}

export const canMergeWithNext = (segments: EditSegment[], index: number): boolean =>
  mergeProblem(segments, index) === undefined;

export function mergeWithNext(state: EditorState, index: number): EditResult {
  const { segments } = state;
  const problem = mergeProblem(segments, index);
  if (problem) return unchanged(state, problem);
  const merged = { ...segments[index]!, end: segments[index + 1]!.end };
  return withSegments(state, segments.toSpliced(index, 2, merged));
}

export const setAspect = (state: EditorState, aspect: ExportAspect): EditResult =>
  aspect === state.aspect
    ? unchanged(state, `This clip already exports at ${CLIP_EXPORT_ASPECT_LABELS[aspect]}.`)
    : changedTo({ ...state, aspect });

export const setStrategy = (state: EditorState, template: ClipTemplate): EditResult =>
  changedTo({ ...state, template });

/** Without an id the clip goes back to the editor's own composition. */
export const setLayout = (state: EditorState, selectedLayoutId: string | undefined): EditResult =>
  changedTo({ ...state, selectedLayoutId });
