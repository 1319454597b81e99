import { canonicalJson } from "#model/canonicalJson.ts";
import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import { withDrawnBoxes } from "#model/editing/drawnEdit.ts";
import { recordedRatioOf } from "#model/exporting/chartPlace.ts";
import { layoutCanvas } from "#model/exporting/exportCanvas.ts";
import { FULL_SOURCE, fitPicture, ratioOf, rectsMatch } from "#model/geometry.ts";
import { asOlderDesign } from "#model/layouts/designAge.ts";
import { type ClipLayout, fitOf } from "#model/layouts/layout.ts";
import { showsCamera } from "#model/layouts/layoutCamera.ts";
import { layoutInWindow } from "#model/layouts/layoutInWindow.ts";

/**
 * The service draws an edit's camera and regions only as plain boxes in the exported picture. So a recipe has those boxes,
 * and in `placed` the camera and regions as the user placed them, for the editor of another computer.
 */

type Edit = NonNullable<ClipRecord["userEdit"]>;
type PlacedEdit = Edit & { placed?: Pick<Edit, "webcam" | "elements"> };

export function portableEdit(
  clip: ClipRecord,
  template: ClipTemplate,
  layout: ClipLayout | undefined,
): PlacedEdit | undefined {
  const drawn = withDrawnBoxes(clip, template, layout).userEdit;
  // The service would silence a hidden lane, too, and show any other in a layout without a place for the camera.
  const isLeftToLayout = drawn?.webcam?.hidden || (layout && !showsCamera(layout));
  const userEdit = drawn && isLeftToLayout ? { ...drawn, webcam: undefined } : drawn;
  if (!userEdit || canonicalJson(userEdit) === canonicalJson(clip.userEdit)) return userEdit;
  const { webcam, elements } = clip.userEdit!;
  return { ...userEdit, placed: { webcam, elements } };
}

/** A recipe's clip with the camera and regions as the user placed them. */
export function asPlaced<Clip extends { userEdit?: object }>(clip: Clip): Clip {
  const { placed, ...userEdit } = (clip.userEdit ?? {}) as PlacedEdit;
  return placed ? { ...clip, userEdit: { ...userEdit, ...placed } } : clip;
}

const ROUNDING = 0.001;

/**
 * The service keeps the middle of a chart that it cuts, so it is told to crop out the part that the layout shows. That
 * fits this clip alone: in the cloud library, where the service puts it, it counts as older than the layout's own design.
 */
export function layoutForService(layout: ClipLayout, clip: ClipRecord): ClipLayout {
  const recorded = { width: recordedRatioOf(clip), height: 1 };
  const elements = layoutInWindow(layout, clip).elements.map((element) => {
    const { rect, crop = FULL_SOURCE } = element;
    if (fitOf(element) !== "fill-right") return element;
    const { source } = fitPicture(recorded, crop, ratioOf(layoutCanvas(layout.aspect), rect), "fill-right");
    return rectsMatch(source, crop, ROUNDING) ? element : { ...element, crop: source };
  });
  const isCropped = elements.some((element, index) => element !== layout.elements[index]);
  return isCropped ? asOlderDesign({ ...layout, elements }) : layout;
}
