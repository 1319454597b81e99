import { MIN_ELEMENT_SECONDS } from "#model/editing/withinRecording.ts";
import { type CameraLane, TAKEN_OUT } from "#model/effectiveEdit.ts";
import type { WebcamPlacement } from "#model/geometry.ts";
import {
  cameraElement,
  type EditorState,
  type EditResult,
  type ElementRange,
  WEBCAM_ELEMENT_ID,
  WEBCAM_TRACK,
  type WebcamElement,
} from "./document.ts";
import { removeElement, withElement } from "./elements.ts";
import { validateElementRange } from "./limits.ts";
import { changedTo, unchanged } from "./reconcile.ts";

/** The operations on the camera's lane and on its place in the picture. */

export const cameraLane = (
  { startSeconds, endSeconds }: ElementRange,
  placement?: WebcamPlacement,
): WebcamElement => ({
  kind: "webcam",
  id: WEBCAM_ELEMENT_ID,
  trackId: WEBCAM_TRACK.id,
  startSeconds,
  endSeconds,
  placement,
});

/** What an export learns of the camera: its lane, that it was taken out, or nothing, which leaves it to the layout. */
export const cameraOfDocument = (state: EditorState): CameraLane | undefined =>
  cameraElement(state) ?? (state.hasWebcamRecording && !state.isCameraLeftToLayouts ? TAKEN_OUT : undefined);

export function addWebcamElement(state: EditorState): EditResult {
  const { sourceDurationSeconds: duration } = state;
  if (!state.hasWebcamRecording)
    return unchanged(state, "This clip has no camera recording, so there is no webcam lane to add.");
  if (cameraElement(state))
    return unchanged(state, "The camera already has its lane; a clip only has one recording.");
  if (duration < MIN_ELEMENT_SECONDS)
    return unchanged(state, "The recording is too short to hold the camera lane.");
  const range = { startSeconds: state.webcamOffsetSeconds, endSeconds: duration };
  const problem = validateElementRange(range, duration);
  if (problem) return unchanged(state, problem);
  const elements = [...state.elements, cameraLane(range)];
  return changedTo({ ...state, elements, isCameraLeftToLayouts: false });
}

export function removeWebcamElement(state: EditorState): EditResult {
  const camera = cameraElement(state);
  return camera
    ? removeElement(state, camera.id)
    : unchanged(state, "This clip has no camera lane to remove.");
}

/**
 * Changes the box, the crop, the corners or the fit. `shown` is how the camera looks on this canvas or in this layout,
 * so that a change alters nothing but what it names.
 */
export function placeWebcam(
  state: EditorState,
  shown: WebcamPlacement,
  change: Partial<WebcamPlacement>,
): EditResult {
  const camera = cameraElement(state);
  if (!camera) return unchanged(state, "This clip has no camera lane, so there is nothing to place.");
  const { frame, canvasRatio } = (!change.frame && camera.placement) || shown;
  return withElement(state, { ...camera, placement: { ...shown, frame, canvasRatio, ...change } });
}
