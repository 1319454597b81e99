import { Clapperboard, Film } from "lucide-react";
import { type ReactNode, useState } from "react";
import { wholePercent } from "../logic/cloudChip.ts";
import { type UploadSource, useAccountStore, useVelmoraStore } from "../store/index.ts";
import { Alert, Button, Dialog, Spinner } from "../ui/index.ts";
import "./cloud.css";

const CONSENT_BLOCK =
  "This clip has a camera recording, and cloud sync consent covers the chart only. Upload the raw footage, or turn on media tracks under Settings → Account → Cloud sync.";

type Phase = "idle" | "exporting" | "uploading";

export function UploadChoiceHost() {
  const prompt = useAccountStore((state) => (state.section?.cloud.sync_enabled ? state.uploadPrompt : null));
  return prompt && <UploadChoiceDialog key={prompt.clipId} clipId={prompt.clipId} />;
}

/** Asks what the cloud should get of a clip, and stays until the clip is in the queue. */
function UploadChoiceDialog({ clipId }: { clipId: string }) {
  const hasCamera = useVelmoraStore((state) =>
    Boolean(state.boot?.clips.find(({ id }) => id === clipId)?.webcamPath),
  );
  const progress = useVelmoraStore((state) => state.renderProgress[clipId] ?? 0);
  const cameraMayGo = useAccountStore((state) => state.section?.cloud.consent?.media_tracks_enabled === true);
  const { closeUploadPrompt, uploadClip } = useAccountStore.getState();
  const [chosen, setChosen] = useState<UploadSource>("export");
  const [phase, setPhase] = useState<Phase>("idle");
  const [problem, setProblem] = useState<string>();
  const exportBlocked = hasCamera && !cameraMayGo;
  const source = exportBlocked ? "raw" : chosen;
  const busy = phase !== "idle";

  async function upload() {
    const { epoch } = useAccountStore.getState();
    setProblem(undefined);
    const fail = (message: string) => {
      setPhase("idle");
      setProblem(message);
    };
    if (source === "export") {
      setPhase("exporting");
      const exported = await useVelmoraStore.getState().exportForUpload(clipId);
      if (!exported.ok) return fail(exported.message);
      // Whoever has signed in meanwhile did not ask for this upload.
      if (epoch !== useAccountStore.getState().epoch) return;
    }
    setPhase("uploading");
    const queued = await uploadClip(clipId, source);
    if (queued.ok) closeUploadPrompt();
    else fail(queued.message);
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
      busy={busy}
      onClose={closeUploadPrompt}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={closeUploadPrompt}>
            Cancel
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
          <p className="cloud-upload-progress vl-num" role="status">
            <Spinner />
            {phase === "exporting" ? `Exporting… ${wholePercent(progress * 100)}%` : "Uploading…"}
          </p>
        )}
        {problem && <Alert tone="error">{problem}</Alert>}
      </div>
    </Dialog>
  );
}
