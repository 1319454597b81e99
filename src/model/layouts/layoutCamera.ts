import type { ClipRecord } from "../clip.ts";
import { effectiveEdit } from "../effectiveEdit.ts";
import { isWholeFrame, layoutCanvas } from "../exporting/exportCanvas.ts";
import type { WebcamPlacement } from "../geometry.ts";
import { resolveWebcamPlacement } from "../webcamPlacement.ts";
import type { ClipLayout, LayoutElement } from "./layout.ts";

const CAMERA_Z = 40;

/** What an export of this clip through the layout draws. */
export const layoutForClip = (layout: ClipLayout, clip: ClipRecord): ClipLayout =>
  clip.userEdit ? composeLayoutForCamera(layout, clip, effectiveEdit(clip).camera) : layout;

/** Whether the layout shows the camera in a place of its own. */
export const hasCameraBox = (layout: ClipLayout | undefined): boolean =>
  layout?.elements?.some(({ kind }) => kind === "webcam") ?? false;

/**
 * The layout with the editor's camera in it. A placement of the user's own replaces the layout's camera blocks; without
 * one a layout that has a block keeps it, and any other gets the default inset. Without a lane the user has taken the
 * camera out, unless the clip was merged: that begins without one.
 */
export function composeLayoutForCamera(
  layout: ClipLayout,
  { webcamPath, merge }: Pick<ClipRecord, "webcamPath" | "merge">,
  lane: { placement?: WebcamPlacement } | undefined,
): ClipLayout {
  if (!webcamPath?.trim() || (merge && !lane)) return layout;
  const others = (layout.elements ?? []).filter(({ kind }) => kind !== "webcam");
  if (!lane) return { ...layout, elements: others };
  const { placement } = lane;
  if (!placement && hasCameraBox(layout)) return layout;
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
  return { ...layout, elements: [...others, camera] };
}
