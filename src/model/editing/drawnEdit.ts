import type { ClipRecord, ClipTemplate, ListedClip } from "../clip.ts";
import { canvasRatioOf, recordedRatioOf } from "../exporting/chartPlace.ts";
import type { WebcamPlacement } from "../geometry.ts";
import { withStarterCamera } from "../layouts/builtInLayouts.ts";
import type { ClipLayout } from "../layouts/layout.ts";
import { frameOnCanvas } from "../webcamPlacement.ts";
import { drawnRegion } from "./pinnedRegion.ts";

type Layout = Pick<ClipLayout, "aspect"> & Partial<ClipLayout>;

/** A camera's place with the canvas it was placed on: the edit's own, where none is noted. */
export function notedPlacement(
  clip: ListedClip,
  placement: WebcamPlacement,
  ownLayout?: Layout,
): WebcamPlacement {
  const { template, userEdit } = clip;
  if (placement.canvasRatio || (userEdit?.selectedLayoutId && !ownLayout)) return placement;
  const picture = { template, aspect: userEdit?.aspect };
  return { ...placement, canvasRatio: canvasRatioOf(ownLayout, picture, recordedRatioOf(clip)) };
}

type Edit = NonNullable<ClipRecord["userEdit"]>;

/** Changes the camera's place in both forms in which an edit holds it: `webcam` for the export, and the editor's element. */
function withPlacement(edit: Edit, change: (placement: WebcamPlacement) => WebcamPlacement): Edit {
  const changed = <Camera extends { placement?: WebcamPlacement }>(camera: Camera): Camera =>
    camera.placement ? { ...camera, placement: change(camera.placement) } : camera;
  const elements = edit.elements?.map((element) => (element.kind === "webcam" ? changed(element) : element));
  return { ...edit, webcam: edit.webcam && changed(edit.webcam), elements };
}

/** The clip with the canvas noted on which its camera was placed. `ownLayout` is the layout that its edit names. */
export const withNotedCamera = (clip: ClipRecord, ownLayout: Layout | undefined): ClipRecord =>
  clip.userEdit
    ? {
        ...clip,
        userEdit: withPlacement(clip.userEdit, (placement) => notedPlacement(clip, placement, ownLayout)),
      }
    : clip;

/** The clip with its camera and regions where an export draws them: as plain boxes, which any build and the service know. */
export function withDrawnBoxes<Clip extends ListedClip>(
  clip: Clip,
  template: ClipTemplate,
  layout: Layout | undefined,
): Clip {
  if (!clip.userEdit) return clip;
  const picture = { template, aspect: clip.userEdit.aspect };
  const recordedRatio = recordedRatioOf(clip);
  const canvasRatio = canvasRatioOf(layout, picture, recordedRatio);
  const userEdit = withPlacement(clip.userEdit, (stored) => {
    const { canvasRatio: _, ...placement } = stored;
    return {
      ...placement,
      frame: frameOnCanvas(withStarterCamera(notedPlacement(clip, stored), layout), canvasRatio),
    };
  });
  const elements = userEdit.elements?.flatMap((element) =>
    element.kind === "region" ? (drawnRegion(element, picture, recordedRatio) ?? []) : element,
  );
  return { ...clip, userEdit: { ...userEdit, elements } };
}
