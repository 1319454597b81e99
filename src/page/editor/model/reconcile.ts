import { defaultTrackName } from "#model/editing/defaultTrackName.ts";
import { roundSeconds } from "#model/editing/outputTime.ts";
import { clampElementRange, clampToSource } from "#model/editing/withinRecording.ts";
import {
  type EditorElement,
  type EditorSelection,
  type EditorState,
  type EditorTrack,
  type EditResult,
  elementRows,
  NO_SELECTION,
  newRow,
  VIDEO_TRACK,
  WEBCAM_TRACK,
} from "./document.ts";
import { keepIfSame } from "./equality.ts";
import { keptRect, sanitizePlacement, sanitizePosition, sanitizeStyle } from "./limits.ts";
import { outputDurationSeconds } from "./plan.ts";

export const changedTo = (state: EditorState): EditResult => ({
  changed: true,
  state: reconcileState(state),
});

export const unchanged = (state: EditorState, message: string): EditResult => ({
  changed: false,
  state,
  message,
});

/**
 * The one repair pass that every changed, loaded or restored state goes through. It leaves the segments alone:
 * a plan is checked where it is changed and normalised where it is read.
 */
export function reconcileState(state: EditorState): EditorState {
  const duration = Math.max(0, roundSeconds(state.sourceDurationSeconds));
  const camera = state.hasWebcamRecording && state.elements.find(({ kind }) => kind === "webcam");
  const wanted = state.elements.filter((element) => element.kind !== "webcam" || element === camera);

  const rows = distinctRows(state);
  if (rows.length === 0 && wanted.some(({ kind }) => kind !== "webcam")) rows.push(newRow(0));

  const elements = wanted
    .flatMap((element) => {
      const repaired = repairElement(element, rows, duration);
      return repaired ? [keepIfSame(element, repaired)] : [];
    })
    .sort(byElementStart);
  const cameraLane = elements.some(({ kind }) => kind === "webcam") ? [WEBCAM_TRACK] : [];

  return {
    ...state,
    sourceDurationSeconds: duration,
    tracks: keepIfSame(state.tracks, [...cameraLane, VIDEO_TRACK, ...rows]),
    elements: keepIfSame(state.elements, elements),
    webcamOffsetSeconds: clampToSource(state.webcamOffsetSeconds, duration),
    playheadOutputSeconds: clampToSource(state.playheadOutputSeconds, outputDurationSeconds(state.segments)),
    selection: namesSomething(state.selection, { ...state, elements }) ? state.selection : NO_SELECTION,
  };
}

function distinctRows(state: EditorState): EditorTrack[] {
  const taken = new Set([VIDEO_TRACK.id, WEBCAM_TRACK.id]);
  return elementRows(state)
    .filter(({ id }) => !taken.has(id) && taken.add(id))
    .map((row, index) => ({ ...row, name: row.name.trim() || defaultTrackName(index) }));
}

function repairElement(
  element: EditorElement,
  rows: EditorTrack[],
  duration: number,
): EditorElement | undefined {
  const range = clampElementRange(element, duration);
  if (!range) return undefined;
  if (element.kind === "webcam") {
    const { placement: stored, ...camera } = element;
    const placement = sanitizePlacement(stored);
    return { ...camera, ...range, trackId: WEBCAM_TRACK.id, ...(placement && { placement }) };
  }
  const trackId = (rows.find(({ id }) => id === element.trackId) ?? rows[0]!).id;
  if (element.kind === "text") {
    const look = { style: sanitizeStyle(element.style), position: sanitizePosition(element.position) };
    return { ...element, ...range, trackId, ...look };
  }
  return {
    ...element,
    ...range,
    trackId,
    source: keptRect(element.source),
    frame: keptRect(element.frame),
  };
}

const byElementStart = (a: EditorElement, b: EditorElement): number =>
  a.startSeconds - b.startSeconds || a.endSeconds - b.endSeconds || (a.id < b.id ? -1 : 1);

function namesSomething(selection: EditorSelection, { segments, elements }: EditorState): boolean {
  if (selection.kind === "segment") return segments[selection.index] !== undefined;
  return selection.kind === "none" || elements.some(({ id }) => id === selection.id);
}
