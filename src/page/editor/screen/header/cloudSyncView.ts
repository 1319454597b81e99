import type { ClipProjectSyncState } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";

/** What the record says of the clip's cloud project, until the core has been asked. */
export function initialEditorCloudState(
  { id, cloudProject: project }: ClipRecord,
  accountId: string | null,
): ClipProjectSyncState | undefined {
  if (!project?.revision || project.accountId !== accountId) return undefined;
  return { clipId: id, state: project.localEditsPending ? "dirty" : "synced", revision: project.revision };
}

export function editorCloudSyncPresentation(
  status: ClipProjectSyncState | undefined,
  localEdits: boolean,
  saving: boolean,
) {
  const { state, revision = 0, latestRevision = 0 } = status ?? {};
  const busy = saving || state === "saving";
  const synced = state === "synced" || state === "dirty" || revision > 0;
  const dirty = localEdits || state === "dirty";
  const conflict = state === "error" && latestRevision > revision;
  const warning = synced && (dirty || state === "error");
  const label = busy ? "Saving to cloud…" : synced ? "Synced" : undefined;
  const unsaved = warning || busy;
  return { busy, synced, conflict, warning, unsaved, label, ...explanation(conflict, unsaved) };
}

function explanation(conflict: boolean, unsaved: boolean) {
  if (conflict)
    return {
      heading: "Newer cloud version",
      message: "A newer version was saved on another device. Your edits are still saved on this computer.",
    };
  if (unsaved)
    return {
      heading: "Edited changes not synced",
      message: "The original footage is synced. Your latest edited changes have not been saved to cloud yet.",
    };
  return {
    heading: "Synced across devices",
    message: "The footage and this saved edit are synced across your devices.",
  };
}
