/*
 * Turns the stage and progress of an export into a label and a detail line. A stage means cloud
 * work or a merge and takes its text from a fixed table; without one, the export is worded as a
 * render on this computer. Progress shows only in the local wording and while footage is being
 * prepared.
 */
import type { RenderStage } from "#contract/desktopApi.ts";
import { clamp } from "#model/clamp.ts";

/** How an export under way is worded, wherever it is shown. */
const CLOUD_STAGES: Record<RenderStage, { label: string; detail: string }> = {
  checking: { label: "Checking cloud access", detail: "Checking cloud rendering availability." },
  preparing: {
    label: "Preparing cloud render",
    detail: "Checking the original recording files before upload.",
  },
  connecting: {
    label: "Connecting to cloud",
    detail: "Preparing secure uploads for the original recording files.",
  },
  uploading: {
    label: "Uploading footage",
    detail: "Sending the original recording files to cloud storage.",
  },
  queued: {
    label: "Queued in cloud",
    detail: "The recording is uploaded and waiting for a rendering worker.",
  },
  rendering: {
    label: "Rendering in cloud",
    detail: "The cloud worker is applying your edits, layout and export quality.",
  },
  downloading: {
    label: "Downloading video",
    detail: "Saving the finished video and editor preview on this computer.",
  },
  reconnecting: {
    label: "Reconnecting to cloud",
    detail: "The saved cloud request will resume automatically when the connection returns.",
  },
  merging: {
    label: "Merging clips",
    detail: "Laying the chosen clips end to end into one recording on this computer.",
  },
};

export function renderProgressPresentation(
  stage: RenderStage | undefined,
  ratio: number | undefined,
): { label: string; detail: string } {
  // A missing or NaN ratio gives no percentage instead of "NaN%". Otherwise 0.426 becomes 43, and
  // 1.2 is held at 100.
  const percent = Number.isFinite(ratio) ? clamp(Math.round(ratio! * 100), 0, 100) : undefined;
  if (stage === "preparing" && percent !== undefined) {
    return { label: `Preparing footage ${percent}%`, detail: CLOUD_STAGES.preparing.detail };
  }
  // Any ratio is ignored from here on for a known stage, so "uploading" at 0.5 still reads
  // "Uploading footage".
  if (stage) return CLOUD_STAGES[stage];
  if (percent === undefined) {
    return { label: "Preparing export", detail: "Preparing the recording for export." };
  }
  return { label: `Rendering ${percent}%`, detail: "The exporter is writing the MP4 on this computer." };
}
