import type { ClipRecord, ListedClip } from "#model/clip.ts";

/** The clip as one of its descriptions has it, with the edit of the other one where that is newer. */
export function withNewerEdit(clip: ClipRecord, known: ListedClip | undefined): ClipRecord {
  const editedAt = ({ userEdit }: ListedClip) => userEdit?.updatedAt ?? "";
  if (!known || editedAt(known) <= editedAt(clip)) return clip;
  const { userEdit, template, layoutId, cloudProject } = known;
  // The last export shows the earlier edit.
  return { ...clip, userEdit, template, layoutId, cloudProject, status: "raw" };
}
