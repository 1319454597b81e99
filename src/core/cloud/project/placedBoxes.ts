import { canonicalJson } from "#model/canonicalJson.ts";
import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import { withDrawnBoxes } from "#model/editing/drawnEdit.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";

/**
 * The service and earlier builds draw an edit's camera and regions only as plain boxes in the exported picture. So a
 * recipe has those boxes, and in `placed` the camera and regions as the user placed them, for the editor of another
 * computer.
 */

type Edit = NonNullable<ClipRecord["userEdit"]>;
type PlacedEdit = Edit & { placed?: Pick<Edit, "webcam" | "elements"> };

export function portableEdit(
  clip: ClipRecord,
  template: ClipTemplate,
  layout: ClipLayout | undefined,
): PlacedEdit | undefined {
  const { userEdit } = withAudibleCamera(withDrawnBoxes(clip, template, layout));
  if (!userEdit || canonicalJson(userEdit) === canonicalJson(clip.userEdit)) return userEdit;
  const { webcam, elements } = clip.userEdit!;
  return { ...userEdit, placed: { webcam, elements } };
}

/** A merged clip whose camera was taken out has a hidden lane, which the service would silence, too. */
const withAudibleCamera = (clip: ClipRecord): ClipRecord =>
  clip.merge && clip.userEdit?.webcam?.hidden
    ? { ...clip, userEdit: { ...clip.userEdit, webcam: undefined } }
    : clip;

/** A recipe's clip with the camera and regions as the user placed them. */
export function asPlaced<Clip extends { userEdit?: object }>(clip: Clip): Clip {
  const { placed, ...userEdit } = (clip.userEdit ?? {}) as PlacedEdit;
  return placed ? { ...clip, userEdit: { ...userEdit, ...placed } } : clip;
}
