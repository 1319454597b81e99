import { Upload } from "lucide-react";
import { useState } from "react";
import type { CloudClipView } from "#contract/account/section.ts";
import type { ListedClip } from "#model/clip.ts";
import { clipName, wasRecordedDuring } from "#model/trades.ts";
import { useWaitsForPost, WaitingPost } from "../account/waitingPost.tsx";
import { captureTime } from "../logic/clipFacts.ts";
import { formatPnl } from "../logic/formats.ts";
import { isReadyToPost } from "../logic/posting.ts";
import { useAccountStore, useVelmoraStore } from "../store/index.ts";
import { toast } from "../store/toasts.ts";
import { Button, Card, classes, Dialog, useDeliberatePress, Windowed } from "../ui/index.ts";
import { pnlClass } from "./labels.ts";

/** The synced clips that are not public yet. */
export function ReadyToPost() {
  const clips = useVelmoraStore((state) => state.boot?.clips) ?? [];
  const isReading = useVelmoraStore((state) => (state.boot?.olderClips ?? 0) > 0);
  const layouts = useVelmoraStore((state) => state.boot?.layouts) ?? [];
  const cloud = useAccountStore((state) => state.cloudClips);
  const posts = useAccountStore((state) => state.postedClips);
  const syncing = useAccountStore((state) => state.section?.cloud.sync_enabled === true);
  const { openUploadPrompt, openCloudConsent } = useAccountStore.getState();
  const [asking, setAsking] = useState<ListedClip>();
  const othersSignedIn = useAccountStore((state) => state.section?.cloud.others_signed_in) ?? [];
  const newest = clips.find(
    (clip) => !clip.cloudSource && !isInCloud(cloud[clip.id]) && !wasRecordedDuring(clip, othersSignedIn),
  );
  const ready = clips
    .filter((clip) => isReadyToPost(clip, cloud[clip.id], layouts) && !posts.some(({ id }) => id === clip.id))
    .sort((a, b) => b.closedAt.localeCompare(a.closedAt));

  return (
    <Card
      title="Ready to post"
      description={`Posting publishes the export already in your cloud library, so only synced clips are here.${syncing ? "" : " Cloud sync is off, so nothing can be posted yet."}`}
      actions={!syncing && <Button onClick={() => openCloudConsent()}>Turn on cloud sync</Button>}
      data-tour="profile-ready"
    >
      {ready.length === 0 ? (
        <div className="profile-hint">
          <p>
            {isReading
              ? "Still reading your older clips…"
              : "No synced clips are waiting. A clip turns up here once your cloud library has it as it is now."}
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
          {(clip) => (
            <ReadyRow
              clip={clip}
              syncing={syncing}
              onPost={() => (cloud[clip.id]?.unedited ? setAsking(clip) : post(clip))}
            />
          )}
        </Windowed>
      )}
      {asking && <RawFootageDialog clip={asking} onClose={() => setAsking(undefined)} />}
    </Card>
  );
}

/** Posts the clip, unless another computer has edited it since it was uploaded. */
async function post(clip: ListedClip): Promise<void> {
  const { bringLatestEdit, askForLook } = useVelmoraStore.getState();
  if (!(await askForLook(clip.id))) return;
  await bringLatestEdit(clip.id).catch(() => {});
  const { boot } = useVelmoraStore.getState();
  const { cloudClips, postClip } = useAccountStore.getState();
  const latest = boot?.clips.find(({ id }) => id === clip.id);
  if (latest && isReadyToPost(latest, cloudClips[clip.id], boot!.layouts)) return void postClip(clip.id);
  const message = "It was edited on another computer. Post it from the editor, which exports it anew.";
  useVelmoraStore.setState(toast("warning", `${clipName(clip)} was not posted`, message));
}

/** Whether the clip is in the cloud or on its way there. */
const isInCloud = (view: CloudClipView | undefined): boolean =>
  view !== undefined && !["local_only", "error", "blocked"].includes(view.state);

function RawFootageDialog({ clip, onClose }: { clip: ListedClip; onClose: () => void }) {
  const confirm = () => {
    onClose();
    void post(clip);
  };
  return (
    <Dialog
      alert
      title="Post the raw footage?"
      size="small"
      onClose={onClose}
      footer={
        <>
          <Button variant="ghost" data-autofocus onClick={onClose}>
            Cancel
          </Button>
          <Button variant="danger" onClick={confirm}>
            Post raw footage
          </Button>
        </>
      }
    >
      <p className="vl-muted">
        The cloud has {clipName(clip)} as it was recorded: everyone would see the whole window.
      </p>
    </Dialog>
  );
}

interface ReadyRowProps {
  clip: ListedClip;
  syncing: boolean;
  onPost: () => void;
}

function ReadyRow({ clip, syncing, onPost }: ReadyRowProps) {
  const isPosting = useAccountStore((state) => state.posting.length > 0);
  const waits = useWaitsForPost(clip.id);
  const post = useDeliberatePress(onPost);
  return (
    <>
      <strong className="vl-truncate">{clipName(clip)}</strong>
      <span className="vl-muted vl-num vl-truncate">{captureTime(clip)}</span>
      <span className={classes("vl-num", pnlClass(clip.pnl))}>{formatPnl(clip.pnl, clip.pnlUnit)}</span>
      {waits ? (
        <WaitingPost clipId={clip.id} size="small" />
      ) : (
        <Button size="small" icon={<Upload />} disabled={isPosting || !syncing} {...post}>
          Post
        </Button>
      )}
    </>
  );
}
