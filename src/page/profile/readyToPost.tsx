import { Upload } from "lucide-react";
import { memo, useState } from "react";
import type { CloudClipView, CloudSyncState } from "#contract/account/section.ts";
import type { ClipRecord } from "#model/clip.ts";
import { isEdited } from "#model/effectiveEdit.ts";
import { clipNeedsExport } from "#model/exporting/exportFreshness.ts";
import { tickerOf } from "#model/trades.ts";
import { useRunningExport } from "../clips/useRunningExport.ts";
import { captureTime } from "../logic/clipFacts.ts";
import { formatPnl } from "../logic/formats.ts";
import { renderProgressPresentation } from "../logic/renderProgress.ts";
import { useAccountStore, useVelmoraStore } from "../store/index.ts";
import {
  Button,
  type ButtonProps,
  Card,
  classes,
  Dialog,
  useDeliberatePress,
  Windowed,
} from "../ui/index.ts";
import { pnlClass, waitingLabel } from "./labels.ts";

const NOT_IN_CLOUD: (CloudSyncState | undefined)[] = [undefined, "local_only", "error", "blocked"];
const ON_ITS_WAY: (CloudSyncState | undefined)[] = ["queued", "uploading", "verifying"];

/** The synced clips that are not public yet. */
export function ReadyToPost() {
  const clips = useVelmoraStore((state) => state.boot?.clips) ?? [];
  const layouts = useVelmoraStore((state) => state.boot?.layouts) ?? [];
  const cloud = useAccountStore((state) => state.cloudClips);
  const posted = useAccountStore((state) => state.postedClips);
  const syncing = useAccountStore((state) => state.section?.cloud.sync_enabled === true);
  const [asking, setAsking] = useState<ClipRecord>();
  const newest = clips.find(({ id, cloudSource }) => !cloudSource && NOT_IN_CLOUD.includes(cloud[id]?.state));
  const coming = clips.find(({ id }) => ON_ITS_WAY.includes(cloud[id]?.state));
  /** What was cut out since the export would be published with it. */
  const isOutdated = (clip: ClipRecord) =>
    !cloud[clip.id]?.unedited && isEdited(clip) && clipNeedsExport(clip, layouts);
  const ready = clips
    .filter(
      (clip) =>
        cloud[clip.id]?.state === "synced" &&
        !isOutdated(clip) &&
        !cloud[clip.id]?.posted &&
        !posted.some((post) => post.id === clip.id),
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
            {coming
              ? `${tickerOf(coming)} is on its way to the cloud.`
              : "No synced clips are waiting. Upload a clip to the cloud from the library and it turns up here."}
          </p>
          {newest && syncing && !coming && <UploadNewest clip={newest} />}
        </div>
      ) : (
        <Windowed
          items={ready}
          itemKey={({ id }) => id}
          className="profile-ready"
          label="Clips ready to post"
        >
          {(clip) => <ReadyRow clip={clip} view={cloud[clip.id]} syncing={syncing} onAsk={setAsking} />}
        </Windowed>
      )}
      {asking && <RawFootageDialog clip={asking} onClose={() => setAsking(undefined)} />}
    </Card>
  );
}

function RawFootageDialog({ clip, onClose }: { clip: ClipRecord; onClose: () => void }) {
  const answer = (label: string, variant: ButtonProps["variant"], act: () => void) => (
    <Button
      variant={variant}
      onClick={() => {
        onClose();
        act();
      }}
    >
      {label}
    </Button>
  );
  return (
    <Dialog
      alert
      title="Post the raw footage?"
      size="small"
      onClose={onClose}
      footer={
        <>
          {answer("Post raw footage", "danger", () => useAccountStore.getState().postClip(clip.id))}
          {answer("Open clip", "primary", () => useVelmoraStore.getState().openEditor(clip))}
        </>
      }
    >
      <p className="vl-muted">
        The cloud has {tickerOf(clip)} as it was recorded: everyone would see the whole window, without your
        edits or crop. To publish it as you edited it, open the clip and post it from there.
      </p>
    </Dialog>
  );
}

function UploadNewest({ clip }: { clip: ClipRecord }) {
  const { exporting, stage, ratio } = useRunningExport(clip);
  return (
    <Button
      icon={<Upload />}
      busy={exporting}
      onClick={() => useAccountStore.getState().openUploadPrompt(clip.id)}
    >
      {exporting ? renderProgressPresentation(stage, ratio).label : "Upload your newest clip"}
    </Button>
  );
}

interface ReadyRowProps {
  clip: ClipRecord;
  view: CloudClipView | undefined;
  syncing: boolean;
  onAsk: (clip: ClipRecord) => void;
}

/** Not drawn again for every step of another clip's upload. */
const ReadyRow = memo(({ clip, view, syncing, onAsk }: ReadyRowProps) => {
  const posting = useAccountStore((state) => state.postingClipId);
  const { postClip } = useAccountStore.getState();
  const warning = waitingLabel(view) ?? (view?.unedited && "Raw footage, without your edits or crop");
  const post = useDeliberatePress(() => (view?.unedited ? onAsk(clip) : postClip(clip.id)));
  const button = { size: "small", busy: posting === clip.id } as const;
  return (
    <>
      <strong className="vl-truncate">{tickerOf(clip)}</strong>
      <span className={classes("vl-num", pnlClass(clip.pnl))}>{formatPnl(clip.pnl, clip.pnlUnit)}</span>
      <span className="vl-truncate vl-muted">
        {captureTime(clip)}
        {warning && <span className="profile-warning"> · {warning}</span>}
      </span>
      <Button {...button} icon={<Upload />} disabled={posting !== null || !syncing} {...post}>
        Post
      </Button>
    </>
  );
});
