import type { ClipProjectSyncState } from "#contract/desktopApi.ts";

export function editorCloudSyncPresentation(
  { state, revision = 0, latestRevision = 0 }: ClipProjectSyncState,
  localEdits: boolean,
  saving: boolean,
) {
  const busy = saving || state === "saving";
  const synced = state === "synced" || state === "dirty" || revision > 0;
  const dirty = localEdits || state === "dirty";
  const conflict = latestRevision > revision && (state === "error" || state === "synced");
  const warning = synced && (dirty || state === "error");
  const isOlder = conflict && !dirty && state === "synced";
  const label = busy ? "Saving to cloud…" : isOlder ? NEWER_VERSION : synced ? "Synced" : undefined;
  const unsaved = warning || busy;
  return { busy, synced, conflict, warning, unsaved, label, ...explanation(conflict, unsaved) };
}

const NEWER_VERSION = "Newer cloud version";

function explanation(conflict: boolean, unsaved: boolean) {
  if (conflict)
    return {
      heading: NEWER_VERSION,
      message: `A newer version was saved on another device.${unsaved ? " Your edits are still saved on this computer." : ""}`,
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
