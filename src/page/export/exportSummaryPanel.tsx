import { RefreshCw, TriangleAlert } from "lucide-react";
import type { ListedClip } from "#model/clip.ts";
import { type ExportSettings, qualityProfile } from "#model/exporting/exportSettings.ts";
import { CameraLeftOut } from "./cameraLeftOut.tsx";
import { FRAME_RATE_OPTIONS } from "./exportChoices.ts";
import type { ExportSummary } from "./exportSummary.ts";

/** Shown until the core has named the folder. */
export const OWN_FOLDER = "This clip's own folder";

export interface ExportSummaryPanelProps {
  clip: ListedClip;
  /** When the video has the camera's sound; absent when the export leaves it out. */
  cameraSound: string | undefined;
  settings: ExportSettings;
  mode: "cloud" | "local";
  /** Whose page the video is posted on; absent when it is not. */
  publicPage: string | null | undefined;
  throughLayout: boolean;
  summary: ExportSummary;
  loading: boolean;
  failure: string | undefined;
}

/** What the user will get, kept true while the choices change. */
export function ExportSummaryPanel(props: ExportSummaryPanelProps) {
  const { clip, cameraSound, settings, mode, publicPage, throughLayout, summary, loading, failure } = props;
  const sound = (settings.includeCameraAudio && cameraSound) || "Muted";
  const folder = summary.directory ?? OWN_FOLDER;
  const estimated = summary.estimatedSecondsLabel !== "—" || summary.estimatedSizeLabel !== "—";
  const rows = [
    ...(publicPage ? [["Public page", `Posted on @${publicPage}`]] : []),
    ["Shape set by", summary.shape.origin],
    ["Quality", qualityProfile(settings.quality).label],
    ["Frame rate", FRAME_RATE_OPTIONS.find(({ value }) => value === settings.frameRate)?.label ?? "—"],
    ["Camera sound", clip.webcamHasAudio ? sound : "None recorded"],
    mode === "cloud"
      ? ["Cloud completion", "After upload + queue"]
      : ["Encode time", summary.estimatedSecondsLabel],
    ["File size", summary.estimatedSizeLabel],
  ];
  return (
    <aside className="export-summary" aria-live="polite">
      <h3>
        What you'll get {loading && <RefreshCw className="vl-spinning" role="img" aria-label="Checking" />}
      </h3>
      <div className="export-frame">
        <strong>
          <code>{summary.sizeLabel}</code>
        </strong>
        <span className="vl-muted">{summary.shape.label}</span>
      </div>
      <CameraLeftOut clip={clip} throughLayout={throughLayout} />
      <dl>
        {rows.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd className="vl-num">{value}</dd>
          </div>
        ))}
      </dl>
      {estimated && (
        <p className="export-hint">
          {mode === "cloud"
            ? "File size is an estimate. Cloud completion time depends on your upload speed, queue and export settings."
            : "Encode time and file size are estimates from the desktop process, not measurements."}
        </p>
      )}
      {throughLayout && (
        <p className="export-hint">
          Velmora cannot yet estimate a layout export, so those two read as em dashes rather than as a number
          borrowed from a different canvas.
        </p>
      )}
      <div className="export-file">
        <span className="vl-muted">File</span>
        <code className="vl-selectable">{summary.fileName}</code>
        <code className="vl-truncate vl-muted" title={folder}>
          {folder}
        </code>
      </div>
      {[...summary.warnings, ...(failure ? [failure] : [])].map((warning) => (
        <Note key={warning} text={warning} />
      ))}
      {summary.blocker && <Note text={summary.blocker} role="alert" />}
    </aside>
  );
}

const Note = ({ text, role }: { text: string; role?: "alert" }) => (
  <p className="export-note" role={role}>
    <TriangleAlert aria-hidden />
    {text}
  </p>
);
