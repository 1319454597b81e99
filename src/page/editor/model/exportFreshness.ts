import type { ClipRecord } from "#model/clip.ts";
import { layoutIdOf } from "#model/layouts/clipLayout.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";

/** Whether the clip's last export no longer shows its saved edit, through this layout if it has one. */
export function clipNeedsExport(clip: ClipRecord, layout: ClipLayout | undefined): boolean {
  const { lastExport, userEdit } = clip;
  // An export records its layout when it starts: after a failure it is not that of the file.
  if (!lastExport || clip.status !== "ready") return true;
  const layoutId = layoutIdOf(clip);
  if (clip.layoutId !== layoutId) return true;
  if (layoutId && layout?.id !== layoutId) return true;

  const startedAt = lastExport.startedAt
    ? Date.parse(lastExport.startedAt)
    : Date.parse(lastExport.completedAt) - lastExport.encodeSeconds * 1000;
  const changes = [userEdit?.updatedAt, clip.symbolEditedAt, layoutId && layout?.updatedAt];
  return changes.some((time) => time && !(Date.parse(time) <= startedAt));
}
