import { captionPoint } from "#model/captions/look.ts";
import type { ClipRecord, ClipUserEdit, TextOverlay } from "#model/clip.ts";
import { overlayOfCaption } from "#model/editing/captionOverlay.ts";
import { defaultTrackName } from "#model/editing/defaultTrackName.ts";
import { notedPlacement } from "#model/editing/drawnEdit.ts";
import { normalizeSegments, normalizeUserSegments } from "#model/editing/withinRecording.ts";
import { effectiveEdit, hasCameraPicture } from "#model/effectiveEdit.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { cameraLane } from "./camera.ts";
import {
  cameraElement,
  type EditorElement,
  type EditorState,
  type EditorTrack,
  NO_SELECTION,
  type TextElement,
} from "./document.ts";
import { sanitizeStyle } from "./limits.ts";
import { outputDurationSeconds, validatePlan } from "./plan.ts";
import { reconcileState } from "./reconcile.ts";

/** From a clip's record to the editor's document, and from the document to the edit that is saved. */

const FIRST_ROW: EditorTrack = { id: "track-elements", kind: "element", name: defaultTrackName(0) };

type Layouts = readonly Pick<ClipLayout, "id" | "aspect">[];

/** The document that a clip's record holds. A clip that was never edited gets a camera lane, ready to be placed. */
export function createEditorState(clip: ClipRecord, layouts: Layouts = []): EditorState {
  const { userEdit: saved, autoEdit } = clip;
  const { aspect, plan, layoutId, camera } = effectiveEdit(clip);
  const segments = plan?.segments ?? [];
  const lengths = [saved?.sourceDurationSeconds, autoEdit?.sourceDurationSeconds, clip.durationSeconds];
  const duration = lengths.find((seconds = 0) => seconds > 0) ?? 0;
  const webcamOffsetSeconds = clip.webcamOffsetSeconds ?? 0;
  return reconcileState({
    sourceDurationSeconds: duration,
    segments: saved?.segments.length
      ? normalizeUserSegments(segments, duration)
      : normalizeSegments(segments, duration),
    tracks: saved?.tracks ?? [FIRST_ROW],
    elements: saved
      ? savedElements(saved).map((element) => withPlace(element, clip, layouts))
      : [cameraLane({ startSeconds: webcamOffsetSeconds, endSeconds: duration })],
    template: clip.template,
    aspect,
    selectedLayoutId: layoutId,
    hasWebcamRecording: hasCameraPicture(clip),
    isCameraLeftToLayouts: saved !== undefined && !camera,
    webcamOffsetSeconds,
    playheadOutputSeconds: 0,
    selection: NO_SELECTION,
  });
}

/** What the clip looked like before anybody edited it. */
export const automaticState = (clip: ClipRecord): EditorState =>
  createEditorState({ ...clip, userEdit: undefined });

/** Edits saved before there were elements have their captions in `overlays` and the camera in `webcam`. */
function savedElements({ elements, overlays, webcam }: ClipUserEdit): EditorElement[] {
  const read = elements?.length ? elements : overlays.map(captionOfOverlay);
  const lacksCamera = webcam && !webcam.hidden && !read.some(({ kind }) => kind === "webcam");
  return lacksCamera ? [...read, cameraLane(webcam, webcam.placement)] : read;
}

/** Notes in which kind of picture a box was placed. One that does not tell it was placed in its edit's own. */
function withPlace(element: EditorElement, clip: ClipRecord, layouts: Layouts): EditorElement {
  const { template, userEdit } = clip;
  if (element.kind === "region") return { pickedIn: { template, aspect: userEdit?.aspect }, ...element };
  if (element.kind !== "webcam" || !element.placement) return element;
  const layout = layouts.find(({ id }) => id === userEdit?.selectedLayoutId);
  return { ...element, placement: notedPlacement(clip, element.placement, layout) };
}

const captionOfOverlay = (overlay: TextOverlay): TextElement => ({
  kind: "text",
  id: overlay.id,
  trackId: FIRST_ROW.id,
  startSeconds: overlay.startSeconds,
  endSeconds: overlay.endSeconds,
  content: overlay.text,
  style: sanitizeStyle(overlay),
  position: captionPoint(overlay),
});

/**
 * The edit to be saved; none while the plan is illegal. Captions and camera are in it twice: exports read them from
 * `overlays` and `webcam`, the editor from `elements`.
 */
export function toUserEdit(
  state: EditorState,
  updatedAt = new Date().toISOString(),
): ClipUserEdit | undefined {
  const { sourceDurationSeconds, segments, aspect, selectedLayoutId, tracks, elements } = state;
  if (validatePlan(segments, sourceDurationSeconds)) return undefined;
  const camera = cameraElement(state);
  return {
    sourceDurationSeconds,
    estimatedDurationSeconds: outputDurationSeconds(segments),
    segments,
    overlays: elements.filter((element) => element.kind === "text").map(overlayOfCaption),
    aspect,
    selectedLayoutId: selectedLayoutId || undefined,
    webcam: camera && {
      startSeconds: camera.startSeconds,
      endSeconds: camera.endSeconds,
      placement: camera.placement,
    },
    tracks,
    elements,
    updatedAt,
  } satisfies Record<keyof ClipUserEdit, unknown>;
}

/**
 * Leaves the camera of another computer's clip as it was, where its footage was not uploaded: nobody can have meant to take
 * out what they do not see.
 */
export function withUnseenCamera(edit: ClipUserEdit, clip: ClipRecord): ClipUserEdit {
  if (!clip.cloudSource || clip.webcamPath) return edit;
  const before =
    clip.userEdit ?? toUserEdit(createEditorState({ ...clip, webcamPath: "on another computer" }));
  const camera = before?.elements?.filter(({ kind }) => kind === "webcam") ?? [];
  return { ...edit, webcam: before?.webcam, elements: [...(edit.elements ?? []), ...camera] };
}
