import type { ClipRecord, ClipTemplate } from "../clip.ts";
import { canvasRatioOf, recordedRatioOf } from "../exporting/chartPlace.ts";
import type { WebcamPlacement } from "../geometry.ts";
import type { LayoutAspect } from "../layouts/layout.ts";
import { frameOnCanvas } from "../webcamPlacement.ts";
import { drawnRegion } from "./pinnedRegion.ts";

type Layout = { aspect: LayoutAspect };

/** A camera's place with the canvas it was placed on. Earlier builds did not note that: it was the edit's own. */
export function notedPlacement(
  clip: ClipRecord,
  placement: WebcamPlacement,
  ownLayout?: Layout,
): WebcamPlacement {
  const { template, userEdit } = clip;
  if (placement.canvasRatio || (userEdit?.selectedLayoutId && !ownLayout)) return placement;
  const picture = { template, aspect: userEdit?.aspect };
  return { ...placement, canvasRatio: canvasRatioOf(ownLayout, picture, recordedRatioOf(clip)) };
}

/** The clip with its camera and regions where an export draws them, in the words that any build and the service know. */
export function withDrawnBoxes(
  clip: ClipRecord,
  template: ClipTemplate,
  layout: Layout | undefined,
): ClipRecord {
  const { userEdit } = clip;
  if (!userEdit) return clip;
  const picture = { template, aspect: userEdit.aspect };
  const recordedRatio = recordedRatioOf(clip);
  const canvasRatio = canvasRatioOf(layout, picture, recordedRatio);
  const drawn = <Camera extends { placement?: WebcamPlacement }>(camera: Camera): Camera => {
    if (!camera.placement) return camera;
    const { canvasRatio: _, ...placement } = camera.placement;
    const frame = frameOnCanvas(notedPlacement(clip, camera.placement), canvasRatio);
    return { ...camera, placement: { ...placement, frame } };
  };
  const elements = userEdit.elements?.flatMap((element) => {
    if (element.kind === "region") return drawnRegion(element, picture, recordedRatio) ?? [];
    return element.kind === "webcam" ? drawn(element) : element;
  });
  return { ...clip, userEdit: { ...userEdit, webcam: userEdit.webcam && drawn(userEdit.webcam), elements } };
}
