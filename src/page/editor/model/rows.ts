import { removeWebcamElement } from "./camera.ts";
import {
  type EditorState,
  type EditResult,
  elementRows,
  findElement,
  newRow,
  VIDEO_TRACK,
  WEBCAM_TRACK,
} from "./document.ts";
import { ELEMENT_GONE, withElement } from "./elements.ts";
import { changedTo, unchanged } from "./reconcile.ts";

/** The operations on the rows of the timeline. */

const ROW_GONE = "That row is no longer in the timeline.";

export function addTrack(state: EditorState): EditResult {
  return changedTo({ ...state, tracks: [...state.tracks, newRow(elementRows(state).length)] });
}

/** Removes the row and everything on it. */
export function removeTrack(state: EditorState, trackId: string): EditResult {
  if (trackId === VIDEO_TRACK.id)
    return unchanged(state, "The video row is the clip itself, so it cannot be removed.");
  if (trackId === WEBCAM_TRACK.id) return removeWebcamElement(state);
  if (!state.tracks.some(({ id }) => id === trackId)) return unchanged(state, ROW_GONE);
  return changedTo({
    ...state,
    tracks: state.tracks.filter(({ id }) => id !== trackId),
    elements: state.elements.filter((element) => element.trackId !== trackId),
  });
}

/** `toIndex` counts among the element rows only. */
export function moveTrack(state: EditorState, trackId: string, toIndex: number): EditResult {
  const rows = elementRows(state);
  const from = rows.findIndex(({ id }) => id === trackId);
  if (from < 0) return unchanged(state, ROW_GONE);
  if (!rows[toIndex]) return unchanged(state, "There is no such row to move it to.");
  if (from === toIndex) return unchanged(state, "That row is already in that position.");
  return changedTo({ ...state, tracks: rows.toSpliced(from, 1).toSpliced(toIndex, 0, rows[from]!) });
}

export function moveElementToTrack(state: EditorState, elementId: string, trackId: string): EditResult {
  const element = findElement(state, elementId);
  const row = state.tracks.find(({ id }) => id === trackId);
  if (!element) return unchanged(state, ELEMENT_GONE);
  if (!row) return unchanged(state, ROW_GONE);
  if (element.trackId === trackId) return unchanged(state, `That element is already on ${row.name}.`);
  if (row.kind === "video")
    return unchanged(state, "The video row holds the clip's own segments, not elements.");
  if (element.kind === "webcam")
    return unchanged(state, "The camera has a lane of its own and cannot be moved off it.");
  if (row.kind === "webcam") return unchanged(state, "The camera lane only holds the camera.");
  return withElement(state, { ...element, trackId });
}
