import { Clapperboard, Film } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { ClipTemplate } from "#model/clip.ts";
import { wholePercent } from "../logic/cloudChip.ts";
import { type UploadSource, useAccountStore, useVelmoraStore } from "../store/index.ts";
import { Alert, Button, Dialog, Spinner } from "../ui/index.ts";
import "./cloud.css";

const CONSENT_BLOCK =
  "This clip has a camera recording, and cloud sync consent covers the chart only. Upload the raw footage, or turn on media tracks under Settings → Account → Cloud sync.";

type Step = { phase: "idle" | "exporting" | "uploading" } | { phase: "error"; message: string };

export function UploadChoiceHost() {
  const prompt = useAccountStore((state) => (state.section?.cloud.sync_enabled ? state.uploadPrompt : null));
  return prompt && <UploadChoiceDialog key={prompt.clipId} {...prompt} />;
}

/** Asks what the cloud should get of a clip, and ends when the core's queue has it. */
function UploadChoiceDialog({ clipId, template }: { clipId: string; template?: ClipTemplate }) {
  const hasCamera = useVelmoraStore((state) =>
    Boolean(state.boot?.clips.find(({ id }) => id === clipId)?.webcamPath),
  );
  const progress = useVelmoraStore((state) => state.renderProgress[clipId] ?? 0);
  const cameraMayGo = useAccountStore((state) => state.section?.cloud.consent?.media_tracks_enabled === true);
  const { uploadClip, closeUploadPrompt } = useAccountStore.getState();
  const [choice, setChoice] = useState<UploadSource>("raw");
  const [step, setStep] = useState<Step>({ phase: "idle" });

  const exportBlocked = hasCamera && !cameraMayGo;
  const source = exportBlocked ? "raw" : choice;
  const busy = step.phase === "exporting" || step.phase === "uploading";

  async function upload() {
    const { epoch } = useAccountStore.getState();
    if (source === "export") {
      setStep({ phase: "exporting" });
      const exported = await useVelmoraStore.getState().exportForUpload(clipId, template);
      if (!exported.ok) return setStep({ phase: "error", message: exported.message });
      // Whoever has signed in meanwhile did not ask for this upload.
      if (epoch !== useAccountStore.getState().epoch) return;
    }
    setStep({ phase: "uploading" });
    const queued = await uploadClip(clipId, source);
    if (queued.ok) closeUploadPrompt();
    else setStep({ phase: "error", message: queued.message });
  }

  const option = (value: UploadSource, icon: ReactNode, label: string, description: string) => (
    <button
      type="button"
      className="cloud-option"
      aria-pressed={source === value}
      disabled={busy || (value === "export" && exportBlocked)}
      onClick={() => setChoice(value)}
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
        {step.phase === "error" && <Alert tone="error">{step.message}</Alert>}
        {busy && (
          <p className="vl-actions vl-muted vl-num" role="status">
            <Spinner />
            {step.phase === "uploading" ? "Uploading…" : `Exporting… ${wholePercent(progress * 100)}%`}
          </p>
        )}
      </div>
    </Dialog>
  );
}
