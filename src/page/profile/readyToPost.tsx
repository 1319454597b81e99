import { Upload } from "lucide-react";
import { memo } from "react";
import type { ClipRecord } from "#model/clip.ts";
import { captureTime } from "../logic/clipFacts.ts";
import { formatPnl } from "../logic/formats.ts";
import { useAccountStore, useVelmoraStore } from "../store/index.ts";
import { Button, Card, classes, Windowed } from "../ui/index.ts";
import { clipSymbolLabel, pnlClass } from "./labels.ts";

/** The synced clips that are not public yet. */
export function ReadyToPost() {
  const clips = useVelmoraStore((state) => state.boot?.clips) ?? [];
  const cloud = useAccountStore((state) => state.cloudClips);
  const posted = useAccountStore((state) => state.postedClips);
  const syncing = useAccountStore((state) => state.section?.cloud.sync_enabled === true);
  const { openUploadPrompt } = useAccountStore.getState();
  // Another computer's clip is in the cloud already.
  const newest = clips.find(({ cloudSource }) => !cloudSource);
  const ready = clips
    .filter(
      ({ id }) =>
        cloud[id]?.state === "synced" && !cloud[id].posted && !posted.some((post) => post.id === id),
    )
    .sort((a, b) => b.closedAt.localeCompare(a.closedAt));

  return (
    <Card
      title="Ready to post"
      description={`Posting publishes the export already in your cloud library, so only synced clips are here.${syncing ? "" : " Cloud sync is off, so nothing can be posted yet."}`}
      data-tour="profile-ready"
    >
      {ready.length === 0 ? (
        <div className="profile-hint">
          <p>
            No synced clips are waiting. Upload a clip to the cloud from the library and it turns up here.
          </p>
          {newest && syncing && (
            <Button icon={<Upload />} onClick={() => openUploadPrompt(newest.id)}>
              Upload your newest clip
            </Button>
          )}
        </div>
      ) : (
        <Windowed
          items={ready}
          itemKey={({ id }) => id}
          className="profile-ready"
          label="Clips ready to post"
        >
          {(clip) => <ReadyRow clip={clip} unedited={cloud[clip.id]?.unedited} syncing={syncing} />}
        </Windowed>
      )}
    </Card>
  );
}

interface ReadyRowProps {
  clip: ClipRecord;
  unedited: boolean | undefined;
  syncing: boolean;
}

/** Not drawn again for every step of another clip's upload. */
const ReadyRow = memo(({ clip, unedited, syncing }: ReadyRowProps) => {
  const posting = useAccountStore((state) => state.postingClipId);
  return (
    <>
      <strong className="vl-truncate">{clipSymbolLabel(clip.symbol)}</strong>
      <span className={classes("vl-num", pnlClass(clip.pnl))}>{formatPnl(clip.pnl, clip.pnlUnit)}</span>
      <span className="vl-truncate vl-muted">
        {captureTime(clip)}
        {unedited && " · Raw footage, without your edits or crop"}
      </span>
      <Button
        size="small"
        icon={<Upload />}
        busy={posting === clip.id}
        disabled={posting !== null || !syncing}
        onClick={() => useAccountStore.getState().postClip(clip.id)}
      >
        Post
      </Button>
    </>
  );
});
