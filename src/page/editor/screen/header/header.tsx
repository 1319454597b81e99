import { Check, Clock, Download, FolderOpen, Info, Sparkles, Trash2, TriangleAlert } from "lucide-react";
import { hasMedia } from "#model/clip.ts";
import { EM_DASH, plainNumber } from "#model/tradeFigures.ts";
import { clipName } from "#model/trades.ts";
import { useWaitsForPost } from "../../../account/waitingPost.tsx";
import { useExportFault } from "../../../clips/useExportFault.ts";
import { useRunningExport } from "../../../clips/useRunningExport.ts";
import { mergeLabel } from "../../../logic/clipFacts.ts";
import { sharingProblem } from "../../../logic/cloudStateTexts.ts";
import { formatPnl } from "../../../logic/formats.ts";
import { renderProgressPresentation } from "../../../logic/renderProgress.ts";
import { desktop } from "../../../store/desktop.ts";
import { EXPORT_FAULTS, useAccountStore, useVelmoraStore } from "../../../store/index.ts";
import { Badge, Button, classes, IconButton, Spinner, useDeliberatePress } from "../../../ui/index.ts";
import { ClipTickerPicker } from "../../widgets/tickerPicker.tsx";
import { WayBack } from "../../widgets/wayBack.tsx";
import { isDirty } from "../clipDocument.ts";
import { useClip, useDocument, useEditor, useScreen } from "../context.ts";
import { EditorCloudSync } from "./cloudSync.tsx";
import { PostControls } from "./postControls.tsx";
import { useOlderPosts, useUploadButton } from "./sharing.ts";

export function Header() {
  const editor = useEditor();
  const clip = useClip();
  const planning = useScreen((state) => state.autoEditRun !== undefined);
  const accountEpoch = useAccountStore((state) => state.epoch);
  const { deleteClip } = useVelmoraStore.getState();

  return (
    <header className="ce-header">
      <div className="ce-header-row">
        <WayBack />
        <h1 className="vl-visually-hidden">Edit {clipName(clip)}</h1>
        <ClipTickerPicker clip={clip} />
        {!clip.merge && (
          <span className="ce-fact">
            <Badge tone={clip.side === "long" ? "success" : "destructive"}>
              {clip.side === "long" ? "LONG" : "SHORT"}
            </Badge>
          </span>
        )}
        <span className="ce-fact vl-muted">
          {clip.merge ? mergeLabel(clip.merge) : plainNumber(clip.quantity)}
        </span>
        {clip.pnl === undefined ? (
          <strong className="ce-fact">{EM_DASH}</strong>
        ) : (
          <strong className={classes("ce-fact", clip.pnl < 0 ? "vl-loss" : "vl-profit")}>
            {formatPnl(clip.pnl, clip.pnlUnit)}
          </strong>
        )}
        <ClipWarning />
        <PostControls key={`post-${accountEpoch}`} />
        <span className="ce-rule" />
        <SaveStatus />
        <IconButton label="Delete this clip and its exports" {...useDeliberatePress(() => deleteClip(clip))}>
          <Trash2 />
        </IconButton>
        <IconButton label="Open this clip's folder" onClick={() => desktop().revealClip(clip.id)}>
          <FolderOpen />
        </IconButton>
        <Button
          density="compact"
          icon={<Sparkles />}
          hint="Cut this trade down to the length you want"
          disabled={planning || !hasMedia(clip)}
          onClick={() => editor.showDialog({ kind: "auto-edit" })}
        >
          Auto Edit
        </Button>
        <EditorCloudSync key={`sync-${accountEpoch}`} />
        <ExportButton />
      </div>
      <UploadNotice />
    </header>
  );
}

function UploadNotice() {
  const { notice } = useUploadButton();
  return (
    notice && (
      <p role="status" className="ce-status ce-upload-notice">
        <Info /> {notice}
      </p>
    )
  );
}

/** How the clip's post or last export differs from the stage, in one sentence: the one that matters most. */
function ClipWarning() {
  const clip = useClip();
  const view = useAccountStore((state) => state.cloudClips[clip.id]);
  const { isPublicOlder, isWaitingOlder } = useOlderPosts();
  const isChanging = useWaitsForPost(clip.id) || view?.to_be_taken_down;
  const advice = isChanging ? "" : " Replace it under Posted.";
  const older = isPublicOlder ? `Your public page shows an earlier version.${advice}` : undefined;
  const waiting = isWaitingOlder
    ? "An earlier version waits to be posted. Call it off to post this one."
    : undefined;
  const post = waiting ?? sharingProblem(view) ?? older;
  const fault = useExportFault(clip);
  const text = post ?? (fault && EXPORT_FAULTS[fault].label);
  return (
    <p
      role="status"
      className="ce-status ce-status--warning ce-clip-warning"
      title={post ?? (fault && EXPORT_FAULTS[fault].detail)}
    >
      {text && <TriangleAlert />}
      <span>{text}</span>
    </p>
  );
}

const SAVE_STATES = {
  failed: { mark: <TriangleAlert />, text: "Not saved", tone: "ce-status--warning" },
  saving: { mark: <Spinner />, text: "Saving…", tone: "ce-status--pending" },
  dirty: { mark: <Clock />, text: "Unsaved changes", tone: "ce-status--pending" },
  saved: { mark: <Check />, text: "Saved", tone: undefined },
};

function SaveStatus() {
  const phase = useDocument((state) =>
    state.saveError ? "failed" : state.saving ? "saving" : isDirty(state) ? "dirty" : "saved",
  );
  const { mark, text, tone } = SAVE_STATES[phase];
  return (
    <span role="status" className={classes("ce-status ce-save", tone)}>
      {mark}
      <span className="vl-truncate">{text}</span>
    </span>
  );
}

function ExportButton() {
  const { document } = useEditor();
  const clip = useClip();
  const { exporting, isAsked, stage, ratio } = useRunningExport(clip);
  const { label } = renderProgressPresentation(stage, ratio);
  const startExport = async () => {
    if (await document.flushSave()) useVelmoraStore.getState().renderClip(document.clip);
  };
  return (
    <Button
      variant="primary"
      data-tour="editor-export"
      icon={<Download />}
      busy={isAsked}
      hint={exporting && !isAsked ? `${label}. Your export takes the place of the automatic one.` : undefined}
      disabled={!hasMedia(clip)}
      onClick={startExport}
    >
      <span className="vl-truncate">{isAsked ? label : "Export"}</span>
    </Button>
  );
}
