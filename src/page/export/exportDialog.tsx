import { Download, Folder, Info } from "lucide-react";
import { useState } from "react";
import type { ListedClip } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { wouldShowTrader } from "#model/exporting/cameraConsent.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import { useCloudRenderStatus } from "../cloudRendering/useCloudRenderStatus.ts";
import { clipLine } from "../logic/clipLine.ts";
import { defaultExportSettings } from "../logic/exportSettings.ts";
import { postingAvailability } from "../logic/posting.ts";
import {
  activeAccountId,
  type ExportTarget,
  isRemoteClip,
  unsavedCameraOf,
  useAccountStore,
  useVelmoraStore,
} from "../store/index.ts";
import { Badge, Button, Dialog, Segmented, Select } from "../ui/index.ts";
import { describeCameraSound } from "./cameraSound.ts";
import { FRAME_RATE_OPTIONS, QUALITY_OPTIONS, RESOLUTION_OPTIONS } from "./exportChoices.ts";
import { Group, Radios } from "./exportGroup.tsx";
import {
  describeResolution,
  formatPixelSize,
  LONGEST_SIZE_WARNING,
  summarizeExport,
} from "./exportSummary.ts";
import { ExportSummaryPanel, OWN_FOLDER } from "./exportSummaryPanel.tsx";
import { ExportSwitches } from "./exportSwitches.tsx";
import { useExportPreview } from "./useExportPreview.ts";
import "./exportDialog.css";

/** Shows the export dialog while the store holds a pending export. */
export function ExportDialog() {
  const pending = useVelmoraStore((state) => state.exportDialog);
  const clip = useVelmoraStore((state) => state.boot?.clips.find(({ id }) => id === pending?.clipId));
  return pending && clip ? <ExportForm key={clip.id} clip={clip} target={pending.target} /> : null;
}

const CURRENT_LAYOUT = "";

type ExportMode = NonNullable<ExportSettings["exportMode"]>;

function ExportForm({ clip, target }: { clip: ListedClip; target: ExportTarget }) {
  const boot = useVelmoraStore((state) => state.boot)!;
  const { closeExportDialog, confirmExport, setExportLayout } = useVelmoraStore.getState();
  const section = useAccountStore((state) => state.section);
  const userEdit = unsavedCameraOf(useVelmoraStore.getState(), clip, target) ?? clip.userEdit;
  const edited = { ...clip, userEdit };
  const layout = target.kind === "layout" ? target.layout : undefined;
  const postingOf = (settings: ExportSettings, exported = edited) =>
    postingAvailability(section, wouldShowTrader(exported, layout, settings));
  const [settings, setSettings] = useState(() => {
    const initial = defaultExportSettings(clip, boot.settings, activeAccountId(section));
    // What becomes possible only later does not turn itself on.
    return { ...initial, postToProfile: initial.postToProfile && postingOf(initial).available };
  });
  const choose = (choice: Partial<ExportSettings>) => setSettings((now) => ({ ...now, ...choice }));

  const { preview, footage, lacksCamera, failure, loading } = useExportPreview(clip.id, target, settings);
  const exported = lacksCamera ? { ...edited, webcamPath: undefined, webcamHasAudio: false } : edited;
  const { layoutId } = effectiveEdit(clip);
  const ownLayout = boot.layouts.find(({ id }) => id === layoutId);
  const summary = summarizeExport(clip, target, settings, preview, ownLayout);
  const cloudOnly = isRemoteClip(clip);
  const mode = cloudOnly
    ? "cloud"
    : (settings.exportMode ?? (boot.settings.cloudRenderingEnabled ? "cloud" : "local"));
  const originalSize = summary.shape.aspect === "original";
  const invitation = originalSize
    ? "Choose the export mode, quality and frame rate. The original dimensions stay the same."
    : "Choose the export mode, resolution, quality and frame rate.";
  const cameraSound = describeCameraSound(exported, layout);
  const posting = postingOf(settings, exported);
  const postToProfile = posting.available && settings.postToProfile;
  const otherLayout = layout && layout.id !== layoutId ? layout.id : CURRENT_LAYOUT;

  return (
    <Dialog
      title="Export clip"
      description={`${clipLine(clip)}. ${summary.shape.originNote} ${invitation}`}
      size="wide"
      onClose={closeExportDialog}
      footer={
        <>
          <span className="vl-dialog-note">
            <Info aria-hidden />
            The raw recording is never changed, and Velmora stays usable while this renders.
          </span>
          <Button onClick={closeExportDialog}>Cancel</Button>
          <Button
            variant="primary"
            icon={<Download />}
            disabledReason={summary.blocker}
            onClick={() => confirmExport({ ...settings, postToProfile })}
          >
            {postToProfile ? "Export and post" : "Export clip"}
          </Button>
        </>
      }
    >
      <div className="export-form">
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

          <ModeChoice mode={mode} cloudOnly={cloudOnly} onChange={(exportMode) => choose({ exportMode })} />

          <ResolutionChoice
            clip={clip}
            target={target}
            isOriginalSize={originalSize}
            settings={settings}
            footage={footage}
            loading={loading}
            onChange={choose}
          />

          <Group
            title="Quality"
            wide
            hint="This is the trade between how long you wait and how the chart looks."
          >
            <Radios
              value={settings.quality}
              options={QUALITY_OPTIONS}
              onChange={(quality) => choose({ quality })}
            />
          </Group>

          <ExportSwitches
            clip={exported}
            hasSound={cameraSound !== undefined}
            posting={posting}
            settings={settings}
            isOriginalSize={originalSize}
            onChange={choose}
          />

          <Group
            title="Frame rate"
            hint={FRAME_RATE_OPTIONS.find(({ value }) => value === settings.frameRate)?.consequence ?? "—"}
          >
            <Segmented
              label="Frame rate"
              value={settings.frameRate}
              options={FRAME_RATE_OPTIONS}
              onChange={(frameRate) => choose({ frameRate })}
            />
          </Group>

          <Destination directory={summary.directory} />
        </div>
        <ExportSummaryPanel
          clip={exported}
          cameraSound={cameraSound}
          settings={settings}
          mode={mode}
          publicPage={postToProfile ? section?.account.safe_profile?.username : undefined}
          throughLayout={layout !== undefined}
          summary={summary}
          loading={loading}
          failure={failure}
        />
      </div>
    </Dialog>
  );
}

interface ModeChoiceProps {
  mode: ExportMode;
  cloudOnly: boolean;
  onChange: (mode: ExportMode) => void;
}

function ModeChoice({ mode, cloudOnly, onChange }: ModeChoiceProps) {
  const { requirements } = useCloudRenderStatus().snapshot ?? {};
  return (
    <Group
      title="Export Mode"
      hint={modeHint(cloudOnly, mode)}
      warning={
        mode === "local" &&
        requirements?.status === "slow" && (
          <p className="export-hint">
            <Badge tone="warning">SLOW</Badge> {requirements.reasons.join(". ")}. Cloud rendering can reduce
            processing time on this PC; upload and queue time vary.
          </p>
        )
      }
    >
      <Segmented<ExportMode>
        label="Export mode"
        value={mode}
        options={[
          { value: "cloud", label: "Cloud" },
          ...(cloudOnly ? [] : [{ value: "local" as const, label: "On this PC" }]),
        ]}
        onChange={onChange}
      />
    </Group>
  );
}

function modeHint(cloudOnly: boolean, mode: ExportMode): string {
  if (cloudOnly) {
    return "This clip’s recording is in your cloud library. Exports run in the cloud and save to this computer.";
  }
  return mode === "cloud"
    ? "Priority queue. Original footage is processed in the cloud and the finished video downloads here."
    : "Your PC processes this export and saves it in the clip’s folder.";
}

interface ResolutionChoiceProps extends Pick<ReturnType<typeof useExportPreview>, "footage" | "loading"> {
  clip: ListedClip;
  target: ExportTarget;
  isOriginalSize: boolean;
  settings: ExportSettings;
  onChange: (choice: Partial<ExportSettings>) => void;
}

function ResolutionChoice({
  clip,
  target,
  isOriginalSize,
  settings,
  footage,
  loading,
  onChange,
}: ResolutionChoiceProps) {
  return (
    <Group
      title="Resolution"
      wide
      hint={
        footage
          ? `This recording holds ${formatPixelSize(footage)} of real footage.`
          : loading
            ? "Measuring the recording…"
            : "Velmora has not measured this recording yet, so it cannot say which of these is real detail."
      }
    >
      {isOriginalSize ? (
        <p className="vl-muted">
          Original keeps the recording's dimensions. Choose an aspect ratio in the clip editor to use
          resolution presets. Video encoding may adjust an odd edge by one pixel.
        </p>
      ) : (
        <Radios
          value={settings.resolution}
          longestWarning={LONGEST_SIZE_WARNING}
          options={RESOLUTION_OPTIONS.map((option) => {
            const size = describeResolution(clip, target, { ...settings, resolution: option.value }, footage);
            // While the footage is being measured, a warning that it has not been measured yet would only flash up.
            return { ...option, ...size, ...(loading && !footage && { warning: undefined }) };
          })}
          onChange={(resolution) => onChange({ resolution })}
        />
      )}
    </Group>
  );
}

const Destination = ({ directory }: { directory?: string }) => (
  <Group
    title="Destination folder"
    hint="Every export from this clip lands beside its own footage, so there is one place to look for it - and deleting the clip takes its exports with it."
  >
    <p className="export-folder" title={directory ?? OWN_FOLDER}>
      <Folder aria-hidden />
      {directory ? (
        <>
          Saved inside this clip's folder:{" "}
          <code className="vl-truncate vl-selectable">
            <bdi>{directory}</bdi>
          </code>
        </>
      ) : (
        OWN_FOLDER
      )}
    </p>
  </Group>
);
