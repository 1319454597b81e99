import type { ClipRecord, ListedClip } from "#model/clip.ts";

/** The clip as one of its descriptions has it, with the edit of the other one where that is newer. */
export const withNewerEdit = (clip: ClipRecord, known: ListedClip | undefined): ClipRecord => ({
  ...clip,
  ...(known && newerEdit(known, clip)),
});

/** All that belongs to the clip's edit, where the other description has an older one. */
export function newerEdit(known: ListedClip, other: ListedClip): Partial<ClipRecord> {
  const editedAt = ({ userEdit }: ListedClip) => userEdit?.updatedAt ?? "";
  if (editedAt(known) <= editedAt(other)) return {};
  const { userEdit, template, layoutId, cloudProject } = known;
  // The last export shows the earlier edit.
  return { userEdit, template, layoutId, cloudProject, status: "raw" };
}
