import type { ClipRecord } from "../clip.ts";
import type { ClipLayout } from "./layout.ts";

type InLayout = Pick<ClipRecord, "userEdit" | "layoutId">;

/** The layout that the clip is shown and exported in: what its edit chose, before any edit that of its last export. */
export const layoutIdOf = ({ userEdit, layoutId }: InLayout): string | undefined =>
  userEdit ? userEdit.selectedLayoutId : layoutId;

/** "missing" when the edit chose a layout that was deleted since; nobody chose that of an earlier export. */
export function layoutOfClip(
  clip: InLayout,
  find: (id: string) => ClipLayout | undefined,
): ClipLayout | "missing" | undefined {
  const id = layoutIdOf(clip);
  return id ? (find(id) ?? (clip.userEdit && "missing")) : undefined;
}
