import { remoteClipNeedsDownload, useVelmoraStore } from "../store/index.ts";
import { ClipEditor } from "./screen/clipEditor.tsx";
import { RemoteClipDownload } from "./screen/remoteClipDownload.tsx";

/** The open clip in the editor, once its recording and its latest edit are on this computer. */
export function OpenClip() {
  const clip = useVelmoraStore((state) => state.editorClip);
  const latestVersion = useVelmoraStore((state) => state.cloudProjectLoadingId === state.editorClip?.id);
  if (!clip) return null;
  return latestVersion || remoteClipNeedsDownload(clip) ? (
    <RemoteClipDownload clip={clip} latestVersion={latestVersion} />
  ) : (
    <ClipEditor key={clip.id} clipId={clip.id} />
  );
}
