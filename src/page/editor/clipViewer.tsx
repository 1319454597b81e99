/*
 * Shows one clip over the whole window, with its result and the buttons to open its folder and to
 * export it. If the clip has segments but no video address, the viewer asks the store for a
 * preview and shows a message until an address arrives. Rendering is followed through the store,
 * by the clip's id.
 */
import { ArrowLeft, Download, Film, FolderOpen } from "lucide-react";
import { useEffect, useState } from "react";
import type { ClipRecord } from "#model/clip.ts";
import { captureTime, mergeIdentity } from "../logic/clipFacts.ts";
import { formatPnl, tone } from "../logic/formats.ts";
import { clipThumbnailUrl, clipVideoUrl } from "../logic/mediaAddresses.ts";
import { renderProgressPresentation } from "../logic/renderProgress.ts";
import { hasMedia, useVelmoraStore } from "../store/index.ts";
import { Button, EmptyState, IconButton, useKeys } from "../ui/index.ts";
import "./clipViewer.css";

/** Plays an open clip over the whole window. */
export function ClipViewer({ clip }: { clip: ClipRecord }) {
  // Read once without subscribing: these are actions, and a change elsewhere in the store need not
  // draw the viewer again.
  const { closeEditor, ensureClipPreview } = useVelmoraStore.getState();
  const video = clipVideoUrl(clip);
  // Keeps the address that failed, not a flag, so a video at another address is tried without any
  // reset.
  const [failedVideo, setFailedVideo] = useState<string>();
  const needsPreview = !video && clip.segments.length > 0;

  // Runs again when the clip changes or the need for a preview returns, not at every draw.
  useEffect(() => {
    if (needsPreview) void ensureClipPreview(clip.id);
  }, [needsPreview, clip.id, ensureClipPreview]);

  useKeys("screen", ({ key }) => {
    // In full screen, Escape belongs to the browser, which leaves that mode; the viewer should
    // stay open then.
    if (key === "Escape" && !document.fullscreenElement) closeEditor();
  });

  return (
    <div className="clip-viewer">
      <header>
        <IconButton label="Back" onClick={closeEditor}>
          <ArrowLeft />
        </IconButton>
        <div>
          <h1>{mergeIdentity(clip).label}</h1>
          <p className="vl-muted vl-num">{captureTime(clip)}</p>
        </div>
        <strong className={`clip-result clip-result--${tone(clip.pnl)} vl-num`}>
          {formatPnl(clip.pnl, clip.pnlUnit)}
        </strong>
        <span className="clip-viewer-space" />
        <Button icon={<FolderOpen />} onClick={() => window.velmora?.revealClip(clip.id)}>
          Open folder
        </Button>
        <ExportButton clip={clip} />
      </header>
      {video && video !== failedVideo ? (
        // biome-ignore lint/a11y/useMediaCaption: a recorded chart has no spoken text to caption
        <video
          key={video}
          src={video}
          poster={clipThumbnailUrl(clip)}
          controls
          autoPlay
          onError={() => setFailedVideo(video)}
        />
      ) : (
        <EmptyState icon={<Film />} title={video ? "This video cannot be played" : "No playable file yet"}>
          {video
            ? "Its file may have been moved or removed. Export the clip again to write a new one."
            : needsPreview
              ? "Velmora is joining the recorded footage."
              : "No playable file has been written for this clip yet."}
        </EmptyState>
      )}
    </div>
  );
}

function ExportButton({ clip }: { clip: ClipRecord }) {
  // Selecting by id limits redraws to this clip's own progress, while other clips may be rendering
  // too.
  const stage = useVelmoraStore((state) => state.renderStages[clip.id]);
  const ratio = useVelmoraStore((state) => state.renderProgress[clip.id]);
  const renderClip = useVelmoraStore((state) => state.renderClip);
  // Either sign is enough: the store may have a stage before the record's status says so, or the
  // record may be marked without a stage.
  const rendering = stage !== undefined || clip.status === "rendering";
  return (
    <Button
      variant="primary"
      icon={<Download />}
      busy={rendering}
      disabled={!hasMedia(clip)}
      onClick={() => renderClip(clip, clip.template)}
    >
      {rendering ? renderProgressPresentation(stage, ratio).label : "Export clip"}
    </Button>
  );
}
