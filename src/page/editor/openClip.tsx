import { remoteClipNeedsDownload } from "#model/clip.ts";
import { useVelmoraStore } from "../store/index.ts";
import { ClipDocument } from "./screen/clipDocument.ts";
import { ClipEditor } from "./screen/clipEditor.tsx";
import { RemoteClipDownload } from "./screen/remoteClipDownload.tsx";

// Before the page closes, every edit is saved, also those that could not be saved when their editor was left.
window.velmoraSaveEdits = ClipDocument.saveAll;
for (const type of ["pagehide", "beforeunload"])
  window.addEventListener(type, () => void ClipDocument.saveAll());

/** The open clip in the editor, once its recording and its latest edit are on this computer. */
export function OpenClip() {
  const clip = useVelmoraStore((state) => state.editorClip);
  const checking = useVelmoraStore((state) => state.cloudProjectLoadingId === state.editorClip?.id);
  if (!clip) return null;
  return checking || remoteClipNeedsDownload(clip) ? (
    <RemoteClipDownload clip={clip} />
  ) : (
    <ClipEditor key={clip.id} clipId={clip.id} />
  );
}
