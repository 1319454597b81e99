import { CloudDownload, RefreshCw } from "lucide-react";
import type { ClipRecord } from "#model/clip.ts";
import { clipName } from "#model/trades.ts";
import { remoteClipDownloadPresentation, useVelmoraStore } from "../../store/index.ts";
import { Button, Progress } from "../../ui/index.ts";
import { WayBack } from "../widgets/wayBack.tsx";

/** Stands in for the editor while a recording, or an edit saved on another device, is on its way. */
export function RemoteClipDownload({ clip }: { clip: ClipRecord }) {
  const { ensureCloudClipSource } = useVelmoraStore.getState();
  const { failed, checking, updating, ratio, title, message } = remoteClipDownloadPresentation(clip);
  const downloaded =
    ratio === undefined ? "Downloading the full recording" : `${Math.round(ratio * 100)}% downloaded`;
  return (
    <main className="ce-download">
      <WayBack />
      <div role={failed ? "alert" : "status"}>
        <span className="vl-tile" aria-hidden>
          <CloudDownload />
        </span>
        <span className="vl-eyebrow">{clipName(clip)} · Cloud library</span>
        <h1>{title}</h1>
        <p className="vl-muted">{message}</p>
        {failed ? (
          <Button variant="primary" icon={<RefreshCw />} onClick={() => ensureCloudClipSource(clip.id)}>
            Retry download
          </Button>
        ) : (
          <>
            <Progress label="Recording download progress" ratio={ratio} />
            {!checking && (
              <>
                <p className="vl-num">{updating ? "Loading the latest saved edit" : downloaded}</p>
                <p className="ce-note">
                  Your recording and saved edits will open here when the download finishes.
                </p>
              </>
            )}
          </>
        )}
      </div>
    </main>
  );
}
