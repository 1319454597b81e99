import type { ClipRecord } from "../clip.ts";
import { isWholeFrame, layoutCanvas } from "../exporting/exportCanvas.ts";
import type { WebcamPlacement } from "../geometry.ts";
import { resolveWebcamPlacement } from "../webcamPlacement.ts";
import type { ClipLayout, LayoutElement } from "./layout.ts";

const CAMERA_Z = 40;

/** What an export of this clip through the layout draws. */
export function layoutForClip(layout: ClipLayout, { userEdit, webcamPath }: ClipRecord): ClipLayout {
  const wantsCamera = Boolean(userEdit?.webcam && webcamPath?.trim());
  return composeLayoutForCamera(layout, wantsCamera, userEdit?.webcam?.placement);
}

/**
 * The layout with the editor's camera in it. A placement of the user's own replaces the layout's camera blocks; without
 * one a layout that has a block keeps it, and any other gets the default inset.
 */
export function composeLayoutForCamera(
  layout: ClipLayout,
  wantsCamera: boolean,
  placement: WebcamPlacement | undefined,
): ClipLayout {
  const elements = layout.elements ?? [];
  if (!wantsCamera || (!placement && elements.some(({ kind }) => kind === "webcam"))) return layout;
  const { width, height } = layoutCanvas(layout.aspect);
  const { frame, source, cornerRadius, fit } = resolveWebcamPlacement(placement, width / height);
  const camera: LayoutElement = {
    id: "editor-webcam",
    kind: "webcam",
    rect: frame,
    z: CAMERA_Z,
    ...(isWholeFrame(source) ? {} : { crop: source }),
    fit,
    cornerRadius,
  };
  return { ...layout, elements: [...elements.filter(({ kind }) => kind !== "webcam"), camera] };
}
