import { Clapperboard, Film } from "lucide-react";
import { type ReactNode, useState } from "react";
import { tickerOf } from "#model/trades.ts";
import { captureTime } from "../logic/clipFacts.ts";
import { type UploadSource, useAccountStore, useVelmoraStore } from "../store/index.ts";
import { toast } from "../store/toasts.ts";
import { Alert, Button, Dialog } from "../ui/index.ts";
import "./cloud.css";

const CONSENT_BLOCK =
  "This clip has a camera recording, and cloud sync consent covers the chart only. Upload the raw footage, or turn on media tracks under Settings → Account → Cloud sync.";

export function UploadChoiceHost() {
  const prompt = useAccountStore((state) => (state.section?.cloud.sync_enabled ? state.uploadPrompt : null));
  return prompt && <UploadChoiceDialog key={prompt.clipId} clipId={prompt.clipId} />;
}

/** Asks what the cloud should get of a clip. */
function UploadChoiceDialog({ clipId }: { clipId: string }) {
  const clip = useVelmoraStore((state) => state.boot?.clips.find(({ id }) => id === clipId));
  const cameraMayGo = useAccountStore((state) => state.section?.cloud.consent?.media_tracks_enabled === true);
  const { closeUploadPrompt } = useAccountStore.getState();
  const exportBlocked = Boolean(clip?.webcamPath) && !cameraMayGo;
  // Never the raw footage unasked: it shows all that the recorded window showed.
  const [choice, setChoice] = useState<UploadSource | undefined>(exportBlocked ? undefined : "export");

  const option = (value: UploadSource, icon: ReactNode, label: string, description: string) => (
    <button
      type="button"
      className="cloud-option"
      aria-pressed={choice === value}
      disabled={value === "export" && exportBlocked}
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
      onClose={closeUploadPrompt}
      footer={
        <>
          <Button variant="ghost" onClick={closeUploadPrompt}>
            Cancel
          </Button>
          <Button
            variant="primary"
            disabled={!choice}
            disabledReason={
              choice === "export" && clip?.status === "rendering"
                ? "This clip is being exported right now."
                : undefined
            }
            onClick={() => {
              closeUploadPrompt();
              void upload(clipId, choice!);
            }}
          >
            Upload
          </Button>
        </>
      }
    >
      <div className="cloud-options">
        {clip && (
          <p>
            <strong>{tickerOf(clip)}</strong> <span className="vl-muted">{captureTime(clip)}</span>
          </p>
        )}
        {option(
          "export",
          <Clapperboard />,
          "Editor preview",
          "exports the clip with your current edits, then uploads that file",
        )}
        {option("raw", <Film />, "Raw footage", "the recording as captured, no edits")}
        {choice === "raw" && (
          <Alert tone="warning">
            It shows the whole recorded window, also what your edits crop or cut away.
          </Alert>
        )}
        {exportBlocked && <Alert>{CONSENT_BLOCK}</Alert>}
      </div>
    </Dialog>
  );
}

/** Goes on without the dialog: the clip itself tells how far it is, and a notice what went wrong. */
async function upload(clipId: string, source: UploadSource) {
  const { epoch, uploadClip } = useAccountStore.getState();
  const { exportForUpload } = useVelmoraStore.getState();
  let outcome = source === "export" ? await exportForUpload(clipId) : undefined;
  // Whoever has signed in meanwhile did not ask for this upload.
  if (epoch !== useAccountStore.getState().epoch) return;
  if (outcome?.ok !== false) outcome = await uploadClip(clipId, source);
  const clip = useVelmoraStore.getState().boot?.clips.find(({ id }) => id === clipId);
  if (clip && !outcome.ok)
    useVelmoraStore.setState(toast("error", `${tickerOf(clip)} was not uploaded`, outcome.message));
}
