/*
 * Offers the choice between a clip's raw footage and an export of it, and starts the upload of the
 * one picked. The host shows the dialog while the account store holds a prompt and cloud sync is
 * on. The dialog keeps the choice, phase and problem as its own state, while the upload runs in an
 * async function that outlives it. When that function ends, it compares the store's prompt with
 * its own to decide where the outcome goes.
 */
import { Clapperboard, Film } from "lucide-react";
import { type ReactNode, useState } from "react";
import { clipName } from "#model/trades.ts";
import { wholePercent } from "../logic/cloudStateTexts.ts";
import { type UploadSource, useAccountStore, useShowsTrader, useVelmoraStore } from "../store/index.ts";
import { toast } from "../store/toasts.ts";
import { Alert, Button, Dialog, Spinner } from "../ui/index.ts";
import "./cloud.css";

const CONSENT_BLOCK =
  "This clip has a camera recording, and cloud sync consent covers the chart only. Upload the raw footage, or turn on media tracks under Settings → Account → Cloud sync.";

type Phase = "idle" | "exporting" | "uploading";

export function UploadChoiceHost() {
  const prompt = useAccountStore((state) => (state.section?.cloud.sync_enabled ? state.uploadPrompt : null));
  // The key gives another clip a fresh dialog, so the choice, phase and problem of the one before
  // do not carry over.
  return prompt && <UploadChoiceDialog key={prompt.clipId} prompt={prompt} />;
}

/**
 * Asks whether the cloud should get a clip's footage or an export of it, and uploads that. The upload goes on when the
 * dialog is closed; a failure is then told in a notice.
 */
function UploadChoiceDialog({ prompt }: { prompt: { clipId: string } }) {
  const { clipId } = prompt;
  const clip = useVelmoraStore((state) => state.boot?.clips.find(({ id }) => id === clipId));
  const progress = useVelmoraStore((state) => state.renderProgress[clipId] ?? 0);
  // Missing consent counts as a no, as does an account section that has not loaded.
  const cameraMayGo = useAccountStore((state) => state.section?.cloud.consent?.media_tracks_enabled === true);
  const { closeUploadPrompt, uploadClip } = useAccountStore.getState();
  const [chosen, setChosen] = useState<UploadSource>("export");
  const [phase, setPhase] = useState<Phase>("idle");
  const [problem, setProblem] = useState<string>();
  // The hook has to stay on the left of `&&`. On the right it would be skipped whenever the camera
  // may go, and the order of hooks would change between renders.
  const exportBlocked = useShowsTrader(clip) && !cameraMayGo;
  // Derived rather than written back to `chosen`: with the initial "export" blocked the source is
  // "raw", and once consent arrives "export" applies again by itself.
  const source = exportBlocked ? "raw" : chosen;
  const busy = phase !== "idle";

  async function upload() {
    setProblem(undefined);
    // Reads the store at the time of the call, since the prompt may have been closed during the
    // wait. It compares the object, not the clip id, so a later prompt for the same clip does not
    // count as this one.
    const isOpen = () => useAccountStore.getState().uploadPrompt === prompt;
    const fail = (message: string) => {
      setPhase("idle");
      setProblem(message);
      const { deletedClipIds } = useVelmoraStore.getState();
      // An open dialog shows the message itself, so the notice is for a closed one. A clip deleted
      // in the meantime gets none.
      if (clip && !isOpen() && !deletedClipIds.includes(clipId))
        useVelmoraStore.setState(toast("error", `${clipName(clip)} was not uploaded`, message));
    };
    // The phase stays as set here until the awaited call returns; for an export the dialog shows
    // "Exporting…" all that time.
    setPhase(source === "export" ? "exporting" : "uploading");
    const queued = await (source === "export"
      ? useVelmoraStore.getState().exportForUpload(clipId)
      : uploadClip(clipId, source));
    // Success closes only the prompt that started this upload. Without the check, a prompt opened
    // later for another clip would be closed instead.
    if (!queued.ok) fail(queued.message);
    else if (isOpen()) closeUploadPrompt();
  }

  const option = (value: UploadSource, icon: ReactNode, label: string, description: string) => (
    <button
      type="button"
      className="cloud-option"
      aria-pressed={source === value}
      disabled={busy || (value === "export" && exportBlocked)}
      onClick={() => setChosen(value)}
    >
      {icon}
      <strong>{label}</strong>
      <span>{description}</span>
    </button>
  );

  return (
    <Dialog
      title="Upload to cloud"
      description="What should the cloud library get for this clip?"
      size="small"
      onClose={closeUploadPrompt}
      footer={
        <>
          <Button variant="ghost" onClick={closeUploadPrompt}>
            {busy ? "Close" : "Cancel"}
          </Button>
          <Button variant="primary" disabled={busy} onClick={upload}>
            Upload
          </Button>
        </>
      }
    >
      <div className="cloud-options">
        {option("raw", <Film />, "Raw footage", "the recording as captured, no edits")}
        {option(
          "export",
          <Clapperboard />,
          "Editor preview",
          "exports the clip with your current edits, then uploads that file",
        )}
        {exportBlocked && <Alert>{CONSENT_BLOCK}</Alert>}
        {busy && (
          <>
            <p className="cloud-upload-progress vl-num" role="status">
              <Spinner />
              {phase === "exporting" ? `Exporting… ${wholePercent(progress * 100)}%` : "Uploading…"}
            </p>
            <p className="vl-muted">You can close this: the upload goes on.</p>
          </>
        )}
        {problem && <Alert tone="error">{problem}</Alert>}
      </div>
    </Dialog>
  );
}
