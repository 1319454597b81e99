import type { ClipRecord, ListedClip } from "#model/clip.ts";

/** The clip as one of its descriptions has it, with the edit of the other one where that is newer. */
export const withNewerEdit = (clip: ClipRecord, known: ListedClip | undefined): ClipRecord => ({
  ...clip,
  ...(known && newerEdit(known, clip)),
});

/** The known edit with all that belongs to it; nothing where the other description has one as new. */
export function newerEdit(known: ListedClip, other: ListedClip): Partial<ClipRecord> {
  const editedAt = ({ userEdit }: ListedClip) => userEdit?.updatedAt ?? "";
  if (editedAt(known) <= editedAt(other)) return {};
  const { userEdit, template, layoutId, cloudProject } = known;
  return { userEdit, template, layoutId, cloudProject };
}
