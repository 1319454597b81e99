import { useState } from "react";
import { type AppSettings, keptSeconds } from "#model/settings.ts";
import { AccountSettings } from "../account/accountSettings.tsx";
import { CloudRenderingSettings } from "../cloudRendering/cloudRenderingSettings.tsx";
import { useSettings } from "../store/index.ts";
import {
  Card,
  Page,
  PillTabs,
  Segmented,
  type SegmentedProps,
  Setting,
  SliderField,
  type SliderFieldProps,
  ToggleSetting,
  tabPanelProps,
} from "../ui/index.ts";
import { currentSettingsTab, openSettingsTab, SETTINGS_TABS, type SettingsTabId } from "./settingsTabs.ts";
import "./settings.css";

interface SectionProps {
  settings: AppSettings;
  change: (patch: Partial<AppSettings>) => Promise<void>;
}

/** The settings page. Every change is saved at once. */
export function SettingsView() {
  const { settings, change } = useSettings();
  const [tab, setTab] = useState(currentSettingsTab);
  if (!settings) return null;
  const selectTab = (id: SettingsTabId) => {
    openSettingsTab(id);
    setTab(id);
  };
  return (
    <Page
      eyebrow="Preferences"
      title="Settings"
      description="How Velmora records, what it does on its own, and how your account is set up."
      width="reading"
    >
      <div>
        <PillTabs
          label="Settings sections"
          idPrefix="settings"
          tabs={SETTINGS_TABS}
          active={tab}
          onSelect={selectTab}
        />
      </div>
      <div {...tabPanelProps("settings", "general", tab)}>
        <Card title="Startup" description="Have Velmora ready before the market opens.">
          <ToggleSetting
            label="Launch at login"
            description="Keep the recorder within reach when your computer starts"
            checked={settings.launchAtLogin}
            onChange={(launchAtLogin) => change({ launchAtLogin })}
          />
        </Card>
      </div>
      <div {...tabPanelProps("settings", "recording", tab)} className="settings-stack">
        <Timing settings={settings} change={change} />
        <Quality settings={settings} change={change} />
      </div>
      <div {...tabPanelProps("settings", "automation", tab)} className="settings-stack">
        <CloudRenderingSettings compact />
        <WhileYouTrade settings={settings} change={change} />
      </div>
      <div {...tabPanelProps("settings", "account", tab)} className="settings-stack">
        <AccountSettings />
      </div>
    </Page>
  );
}

const seconds = (value: number) => `${value}s`;
const minutes = (value: number) => `${Math.round(value / 60)} min`;

function Timing({ settings, change }: SectionProps) {
  const { recordMode, bufferSeconds, preRollSeconds, postRollSeconds, segmentSeconds } = settings;
  const hasNoLeadIn = recordMode === "on-trade";
  return (
    <Card title="Timing" description="How much of the chart a clip keeps around your entry and exit.">
      <Choice
        label="When to record"
        description={
          hasNoLeadIn
            ? "Nothing is written while you are only watching. Recording starts when a position is detected and stops after it closes, so clips begin at your entry with no lead-in."
            : `Keeps the last ${keptSeconds(settings)}s continuously so a clip can include the ${preRollSeconds}s before your entry.`
        }
        value={recordMode}
        options={[
          { value: "on-trade", label: "On trade" },
          { value: "rolling", label: "Rolling buffer" },
        ]}
        onChange={(mode) => change({ recordMode: mode })}
      />
      <div className="settings-sliders">
        <StoredSlider
          label="Rolling buffer"
          value={bufferSeconds}
          min={60}
          max={600}
          step={30}
          format={minutes}
          disabled={hasNoLeadIn}
          onChange={(value) => change({ bufferSeconds: value })}
        />
        <StoredSlider
          label="Pre-roll before entry"
          hint="Default 15s"
          value={preRollSeconds}
          min={5}
          max={120}
          step={5}
          format={seconds}
          disabled={hasNoLeadIn}
          onChange={(value) => change({ preRollSeconds: value })}
        />
        <StoredSlider
          label="Post-roll after exit"
          hint="Default 5s"
          value={postRollSeconds}
          min={5}
          max={60}
          step={5}
          format={seconds}
          onChange={(value) => change({ postRollSeconds: value })}
        />
        <StoredSlider
          label="Segment length"
          value={segmentSeconds}
          min={2}
          max={15}
          step={1}
          format={seconds}
          onChange={(value) => change({ segmentSeconds: value })}
        />
      </div>
    </Card>
  );
}

interface StoredSliderProps extends SliderFieldProps {
  onChange: (value: number) => Promise<void>;
}

/** Stays where the hand has moved it until the core has answered, and so sends each position once. */
function StoredSlider({ value, onChange, ...slider }: StoredSliderProps) {
  const [moved, setMoved] = useState<number>();
  const move = async (position: number) => {
    setMoved(position);
    await onChange(position);
    setMoved((latest) => (latest === position ? undefined : latest));
  };
  return <SliderField density="roomy" {...slider} value={moved ?? value} onChange={move} />;
}

const Quality = ({ settings, change }: SectionProps) => (
  <Card
    title="Quality"
    description="Clips record at a fixed size, so they stay consistent when the chart window changes."
  >
    <Choice
      label="Frame rate"
      description="Requested capture rate while recording"
      value={settings.captureFps}
      options={[
        { value: 30, label: "30 fps" },
        { value: 60, label: "60 fps" },
      ]}
      onChange={(captureFps) => change({ captureFps })}
    />
    <ToggleSetting
      label="Microphone track"
      description={
        settings.microphoneEnabled && !settings.cameraEnabled
          ? "Commentary is recorded along with the camera, which is off. Turn it on under Capture setup."
          : "Record your commentary, which is heard in exported videos"
      }
      checked={settings.microphoneEnabled}
      onChange={(microphoneEnabled) => change({ microphoneEnabled })}
    />
  </Card>
);

const WhileYouTrade = ({ settings, change }: SectionProps) => (
  <Card title="While you trade" description="What Velmora does on its own once capture is running.">
    <ToggleSetting
      label="Status overlay"
      description="Show the floating capture status bar over the chart"
      checked={settings.overlayEnabled}
      onChange={(overlayEnabled) => change({ overlayEnabled })}
    />
    <ToggleSetting
      label="Show overlay and setup in screen recordings"
      description="Let OBS capture the status bar and region selector. Use Display Capture to include Start session, source and device choices too. These panels may appear in Velmora screen recordings on Windows; macOS Velmora recordings still exclude them."
      checked={settings.overlayCaptureEnabled}
      onChange={(overlayCaptureEnabled) => change({ overlayCaptureEnabled })}
    />
    <ToggleSetting
      label="Export automatically"
      description="Render a playable MP4 as soon as a trade is confirmed closed"
      checked={settings.autoExportEnabled}
      onChange={(autoExportEnabled) => change({ autoExportEnabled })}
    />
  </Card>
);

const Choice = <Value extends string | number>({
  description,
  ...choice
}: SegmentedProps<Value> & { description: string }) => (
  <Setting label={choice.label} description={description}>
    <Segmented {...choice} />
  </Setting>
);
