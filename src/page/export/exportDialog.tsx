import { Download, Info } from "lucide-react";
import { type ReactNode, useId, useMemo, useState } from "react";
import type { ClipRecord } from "#model/clip.ts";
import type { ExportSettings } from "#model/exportSettings.ts";
import { clipLine } from "../logic/clipLine.ts";
import { defaultExportSettings, readStoredExportSettings } from "../logic/exportSettings.ts";
import { postingAvailability } from "../logic/posting.ts";
import { type ExportTarget, isRemoteClip, useAccountStore, useVelmoraStore } from "../store/index.ts";
import { Button, Dialog, Segmented, Select, ToggleSetting } from "../ui/index.ts";
import { FRAME_RATE_OPTIONS, listQualityOptions, listResolutionOptions } from "./exportChoices.ts";
import { formatPixelSize, previewSourceSize } from "./exportSize.ts";
import { summarizeExport } from "./exportSummary.ts";
import { ExportSummaryPanel } from "./exportSummaryPanel.tsx";
import { useExportPreview } from "./useExportPreview.ts";
import "./exportDialog.css";

/** Shows the export dialog while the store holds a pending export. */
export function ExportDialog() {
  const pending = useVelmoraStore((state) => state.exportDialog);
  const clip = useVelmoraStore((state) => state.boot?.clips.find(({ id }) => id === pending?.clipId));
  return pending && clip ? <ExportForm key={clip.id} clip={clip} target={pending.target} /> : null;
}

const CURRENT_LAYOUT = "";

function ExportForm({ clip, target }: { clip: ClipRecord; target: ExportTarget }) {
  const boot = useVelmoraStore((state) => state.boot)!;
  const { closeExportDialog, confirmExport, lastExportSettings, setExportLayout } =
    useVelmoraStore.getState();
  const section = useAccountStore((state) => state.section);
  const [settings, setSettings] = useState(() =>
    defaultExportSettings(clip, lastExportSettings ?? readStoredExportSettings(boot.settings)),
  );
  const choose = (choice: Partial<ExportSettings>) => setSettings((now) => ({ ...now, ...choice }));

  const { preview, failure, loading } = useExportPreview(clip.id, target, settings);
  const summary = useMemo(
    () => summarizeExport(clip, target, settings, preview),
    [clip, target, settings, preview],
  );
  const footage = previewSourceSize(preview);
  const cloudOnly = isRemoteClip(clip);
  const mode = cloudOnly
    ? "cloud"
    : (settings.exportMode ?? (boot.settings.cloudRenderingEnabled ? "cloud" : "local"));
  const posting = postingAvailability(section);
  const originalSize = summary.shape.aspect === "original";
  const [blocker] = summary.blockers;
  const otherLayout =
    target.kind === "layout" && target.layout.id !== clip.userEdit?.selectedLayoutId
      ? target.layout.id
      : CURRENT_LAYOUT;

  return (
    <Dialog
      title="Export clip"
      description={`${clipLine(clip)}. ${summary.shape.originNote}`}
      size="large"
      className="export-dialog"
      onClose={closeExportDialog}
      footer={
        <>
          <span className="export-promise vl-muted">
            <Info aria-hidden />
            The raw recording is never changed, and Velmora stays usable while this renders.
          </span>
          <Button onClick={closeExportDialog}>Cancel</Button>
          <span title={blocker}>
            <Button
              variant="primary"
              icon={<Download />}
              disabled={blocker !== undefined}
              onClick={() =>
                confirmExport({
                  ...settings,
                  exportMode: mode,
                  postToProfile: posting.available && settings.postToProfile,
                })
              }
            >
              Export clip
            </Button>
          </span>
        </>
      }
    >
      <div className="export-choices">
        <Group
          title="Layout options"
          hint="Your webcam, text and other elements use the selected layout in both cloud and local exports."
        >
          <Select
            aria-label="Saved layout"
            value={otherLayout}
            options={[
              { value: CURRENT_LAYOUT, label: "Current editor layout" },
              ...boot.layouts.map(({ id, name }) => ({ value: id, label: name })),
            ]}
            onChange={(id) => setExportLayout(id || undefined)}
          />
        </Group>

        <Group title="Export mode" hint={modeHint(cloudOnly, mode)}>
          <Toggles
            label="Export mode"
            value={mode}
            options={[
              { id: "cloud", label: "Cloud" },
              ...(cloudOnly ? [] : [{ id: "local" as const, label: "On this PC" }]),
            ]}
            onChange={(exportMode) => choose({ exportMode })}
          />
        </Group>

        <Group
          title="Resolution"
          hint={
            footage
              ? `This recording holds ${formatPixelSize(footage)} of real footage.`
              : loading
                ? "Measuring the recording…"
                : "Velmora has not measured this recording yet, so it cannot say which of these is real detail."
          }
        >
          {originalSize ? (
            <p className="vl-muted">
              Original keeps the recording's dimensions. Choose an export shape in the clip editor to use
              resolution presets. Video encoding may adjust an odd edge by one pixel.
            </p>
          ) : (
            <Radios
              value={settings.resolution}
              options={listResolutionOptions(summary.shape, footage, settings.allowUpscale).map((option) => ({
                id: option.id,
                label: option.label,
                figure: formatPixelSize(option.size),
                detail: option.consequence,
                warning: option.warning,
              }))}
              onChange={(resolution) => choose({ resolution })}
            />
          )}
        </Group>

        <Group title="Quality" hint="This is the trade between how long you wait and how the chart looks.">
          <Radios
            value={settings.quality}
            options={listQualityOptions().map(({ id, label, description, x264Preset, crf }) => ({
              id,
              label,
              figure: `x264 ${x264Preset} · CRF ${crf}`,
              detail: description,
            }))}
            onChange={(quality) => choose({ quality })}
          />
        </Group>

        <Group
          title="Frame rate"
          hint={FRAME_RATE_OPTIONS.find(({ id }) => id === settings.frameRate)?.consequence ?? "—"}
        >
          <Toggles
            label="Frame rate"
            value={settings.frameRate}
            options={FRAME_RATE_OPTIONS}
            onChange={(frameRate) => choose({ frameRate })}
          />
        </Group>

        <Group title="Also">
          <ToggleSetting
            label="Include camera sound"
            description={
              clip.webcamHasAudio
                ? "The camera recording's audio is written into the export."
                : "This clip has no camera audio, so there is none to include."
            }
            checked={settings.includeCameraAudio}
            disabled={!clip.webcamHasAudio}
            onChange={(includeCameraAudio) => choose({ includeCameraAudio })}
          />
          <ToggleSetting
            label="Allow upscaling"
            description={
              originalSize
                ? "Upscaling does not apply to an Original-size export."
                : "Allows the selected export shape to be enlarged beyond the recorded detail."
            }
            checked={!originalSize && settings.allowUpscale}
            disabled={originalSize}
            onChange={(allowUpscale) => choose({ allowUpscale })}
          />
          <ToggleSetting
            label={revealLabel(boot.platform)}
            description="Reveals the finished file as soon as it is written."
            checked={settings.revealWhenDone}
            onChange={(revealWhenDone) => choose({ revealWhenDone })}
          />
          <ToggleSetting
            label="Post to your profile when it finishes"
            description={
              posting.reason ??
              "The export is uploaded to your cloud library and published on your public page."
            }
            checked={posting.available && settings.postToProfile}
            disabled={!posting.available}
            onChange={(postToProfile) => choose({ postToProfile })}
          />
        </Group>
      </div>
      <ExportSummaryPanel
        clip={clip}
        target={target}
        settings={settings}
        mode={mode}
        summary={summary}
        loading={loading}
        failure={failure}
      />
    </Dialog>
  );
}

function modeHint(cloudOnly: boolean, mode: "cloud" | "local"): string {
  if (cloudOnly) {
    return "This clip was recorded on another device. Exports run in the cloud and save to this computer.";
  }
  return mode === "cloud"
    ? "Priority queue. Original footage is processed in the cloud and the finished video downloads here."
    : "Your PC processes this export and saves it in the clip’s folder.";
}

function revealLabel(platform: string): string {
  const place = { win32: "File Explorer", darwin: "Finder" }[platform] ?? "folder";
  return `Show in ${place} when it finishes`;
}

interface GroupProps {
  title: string;
  hint?: string;
  children: ReactNode;
}

const Group = ({ title, hint, children }: GroupProps) => (
  <section className="export-group">
    <h3>{title}</h3>
    {children}
    {hint && <p className="export-hint">{hint}</p>}
  </section>
);

interface TogglesProps<Id extends string | number> {
  label: string;
  value: Id;
  options: readonly { id: Id; label: string }[];
  onChange: (id: Id) => void;
}

const Toggles = <Id extends string | number>({ label, value, options, onChange }: TogglesProps<Id>) => (
  <Segmented
    label={label}
    value={value}
    options={options.map(({ id, label }) => ({ value: id, label }))}
    onChange={onChange}
  />
);

interface RadiosProps<Id extends string | number> {
  value: Id;
  options: readonly { id: Id; label: string; figure: string; detail: string; warning?: string }[];
  onChange: (id: Id) => void;
}

function Radios<Id extends string | number>({ value, options, onChange }: RadiosProps<Id>) {
  const name = useId();
  return (
    <div className="export-radios">
      {options.map(({ id, label, figure, detail, warning }) => (
        <label key={id}>
          <input type="radio" name={name} checked={id === value} onChange={() => onChange(id)} />
          <strong>{label}</strong>
          <span className="vl-num vl-muted">{figure}</span>
          <small>{detail}</small>
          {warning && <small className="export-warning">{warning}</small>}
        </label>
      ))}
    </div>
  );
}
