import type { ListedClip } from "../clip.ts";
import { withDrawnBoxes } from "../editing/drawnEdit.ts";
import { type CameraLane, type CameraUse, cameraUse, effectiveEdit } from "../effectiveEdit.ts";
import { isWholeFrame, layoutCanvas } from "../exporting/exportCanvas.ts";
import { resolveWebcamPlacement } from "../webcamPlacement.ts";
import { withStarterCamera } from "./builtInLayouts.ts";
import type { ClipLayout, LayoutElement } from "./layout.ts";

const CAMERA_Z = 40;

/** What an export of this clip through the layout draws. */
export const layoutForClip = (layout: ClipLayout, clip: ListedClip): ClipLayout =>
  composeLayoutForCamera(layout, clip, effectiveEdit(withDrawnBoxes(clip, clip.template, layout)).camera);

/** Whether the layout has a visible place for the camera. */
export const showsCamera = (
  layout: { elements?: readonly Pick<LayoutElement, "kind" | "hidden">[] } | undefined,
): boolean => layout?.elements?.some(({ kind, hidden }) => kind === "webcam" && !hidden) ?? false;

/** Where an export through the layout, or without one, shows the clip's camera and lets it be heard. */
export const cameraInExport = (
  clip: ListedClip,
  lane: CameraLane | undefined,
  layout: ClipLayout | undefined,
): CameraUse => cameraUse(clip, lane, layout && showsCamera(composeLayoutForCamera(layout, clip, lane)));

/**
 * The layout with the editor's camera in it: a placement of the user's own replaces the layout's camera blocks. Without a
 * visible one the layout leaves the camera out, wherever it was placed.
 */
export function composeLayoutForCamera(
  layout: ClipLayout,
  { webcamPath }: Pick<ListedClip, "webcamPath">,
  lane: CameraLane | undefined,
): ClipLayout {
  if (!webcamPath?.trim() || !lane || !showsCamera(layout)) return layout;
  const { placement, hidden } = lane;
  const others = layout.elements.filter(({ kind }) => kind !== "webcam");
  if (hidden) return { ...layout, elements: others };
  if (!placement) return layout;
  const { width, height } = layoutCanvas(layout.aspect);
  const { frame, source, cornerRadius, fit } = resolveWebcamPlacement(
    withStarterCamera(placement, layout),
    width / height,
  );
  const camera: LayoutElement = {
    id: "editor-webcam",
    kind: "webcam",
    rect: frame,
    z: CAMERA_Z,
    ...(isWholeFrame(source) ? {} : { crop: source }),
    fit,
    cornerRadius,
  };
  return { ...layout, elements: [...others, camera] };
}
