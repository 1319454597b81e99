/*
 * Builds the buttons of a clip: next steps that depend on its state, then the cloud menu and the
 * delete button. The states are tested in a fixed order and the first match wins: download needed,
 * export running, ready or faulted, failed, and everything else. Steps that need footage take
 * their reason for being disabled from one shared helper.
 */
import {
  Clapperboard,
  CloudDownload,
  Download,
  FolderOpen,
  LayoutTemplate,
  Play,
  RotateCw,
  ScanSearch,
  Trash2,
  X,
} from "lucide-react";
import type { ReactNode } from "react";
import { hasMedia, type ListedClip, remoteClipNeedsDownload } from "#model/clip.ts";
import { clipName } from "#model/trades.ts";
import { renderProgressPresentation } from "../logic/renderProgress.ts";
import { desktop } from "../store/desktop.ts";
import { awaitsFootage, STILL_RECORDING, useVelmoraStore } from "../store/index.ts";
import { Button, IconButton, useDeliberatePress } from "../ui/index.ts";
import { CloudCopyMenu } from "./cloudCopyMenu.tsx";
import { useExportFault } from "./useExportFault.ts";
import { useRunningExport } from "./useRunningExport.ts";

/** A clip's next steps, by its state. */
export function ClipActions({ clip }: { clip: ListedClip }) {
  const deleteClip = useVelmoraStore((state) => state.deleteClip);
  return (
    <div className="clip-actions">
      <NextSteps clip={clip} />
      <CloudCopyMenu clip={clip} />
      <IconButton
        size="small"
        className="clip-delete"
        label={`Delete the ${clipName(clip)} clip and its exports`}
        {...useDeliberatePress(() => deleteClip(clip))}
      >
        <Trash2 />
      </IconButton>
    </div>
  );
}

function NextSteps({ clip }: { clip: ListedClip }) {
  const { exporting, stage, ratio } = useRunningExport(clip);
  // Read once without subscribing, since these are actions and not values to show. The values that
  // can change come from the hooks around this line.
  const { openEditor, renderClip, openLayoutPicker, cancelCloudExport } = useVelmoraStore.getState();
  const open = () => openEditor(clip);
  const recording = useVelmoraStore(({ boot }) => awaitsFootage(clip, boot));
  const fault = useExportFault(clip);
  // Gives the reason why a step that needs footage is blocked, or undefined if it may be taken.
  // Recording is tested first, so a clip whose footage is still to come is not said to have
  // retained none. The purpose ends the sentence, as in "nothing to edit".
  const noMedia = (purpose: string) => {
    if (recording) return STILL_RECORDING.detail;
    return hasMedia(clip)
      ? undefined
      : `No media was retained for this clip, so there is nothing to ${purpose}.`;
  };

  // Comes first, so a clip that must be downloaded is offered no export, whatever its status. The
  // three labels differ in words alone; each press opens the editor.
  if (remoteClipNeedsDownload(clip)) {
    const state = clip.cloudSource?.downloadState;
    return (
      <Step icon={<CloudDownload />} onClick={open}>
        {state === "failed"
          ? "Retry download"
          : state === "downloading"
            ? "View download"
            : "Download & edit"}
      </Step>
    );
  }
  // Stands before the status checks, so a clip that failed earlier shows its new export and not
  // the retry button. An export without a stage, or one that is merging, gets no cancel button.
  if (exporting) {
    const { label, detail } = renderProgressPresentation(stage, ratio);
    return (
      <>
        <span title={detail} className="vl-truncate">
          <Button size="small" busy>
            <span className="vl-truncate">{label}</span>
          </Button>
        </span>
        {stage && stage !== "merging" && (
          <IconButton size="small" label="Cancel the cloud export" onClick={() => cancelCloudExport(clip.id)}>
            <X />
          </IconButton>
        )}
      </>
    );
  }
  // The reason is a parameter because the ready case passes none, while the other two block the
  // step when there is no media.
  const exportWithLayout = (disabled?: string) => (
    <SideStep
      icon={<LayoutTemplate />}
      label="Export with layout"
      disabled={disabled}
      onClick={() => openLayoutPicker(clip)}
    />
  );
  const exportClip = () => renderClip(clip);
  // A fault leads here whatever the status, so a failed clip with a fault does not reach the
  // branch below. With a fault, exporting becomes the main step and opening moves beside it;
  // without one, opening leads.
  if (clip.status === "ready" || fault) {
    return (
      <>
        {fault ? (
          <>
            <Step icon={<Download />} disabled={noMedia("export")} onClick={exportClip}>
              Export clip
            </Step>
            <SideStep icon={<Play />} label="Open" onClick={open} />
          </>
        ) : (
          <Step icon={<Play />} onClick={open}>
            Open
          </Step>
        )}
        {exportWithLayout()}
        <IconButton
          size="small"
          label="Open this clip's folder"
          onClick={() => desktop().revealClip(clip.id)}
        >
          <FolderOpen />
        </IconButton>
      </>
    );
  }
  // Inspect takes no reason and stays usable without media, so a clip whose export cannot be
  // retried can still be looked at.
  if (clip.status === "failed") {
    return (
      <>
        <Step icon={<RotateCw />} disabled={noMedia("export")} onClick={exportClip}>
          Retry export
        </Step>
        {exportWithLayout(noMedia("render"))}
        <SideStep icon={<ScanSearch />} label="Inspect" onClick={open} />
      </>
    );
  }
  // For any remaining status. Unlike in the two cases above, opening the editor needs footage
  // here.
  return (
    <>
      <Step icon={<Clapperboard />} disabled={noMedia("edit")} onClick={open}>
        Open editor
      </Step>
      <SideStep icon={<Download />} label="Export clip" disabled={noMedia("export")} onClick={exportClip} />
      {exportWithLayout(noMedia("render"))}
    </>
  );
}

interface StepProps {
  icon: ReactNode;
  /** Why the step cannot be taken. */
  disabled?: string;
  onClick: () => void;
}

/**
 * The main step of a state. Leaving out the reason keeps the button usable.
 */
const Step = ({ icon, disabled, onClick, children }: StepProps & { children: ReactNode }) => (
  <Button size="small" icon={icon} disabledReason={disabled} onClick={onClick}>
    {children}
  </Button>
);

/** A step beside the main one. Where there is little room it shows its icon alone. */
const SideStep = ({ icon, disabled, onClick, label }: StepProps & { label: string }) => (
  <Button
    variant="ghost"
    size="small"
    density="compact"
    icon={icon}
    hint={label}
    disabledReason={disabled}
    onClick={onClick}
  >
    {label}
  </Button>
);
