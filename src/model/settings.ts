import type { ClipTemplate } from "./clip.ts";
import { DEFAULT_EXPORT_SETTINGS, type ExportSettings } from "./exporting/exportSettings.ts";
import type { Rect } from "./geometry.ts";
import { emptyGuideSettings, type GuideSettings } from "./guides.ts";

export interface CameraDevice {
  id: string;
  label: string;
}

/** The capture source of the last session. */
export interface SelectedSource {
  id: string;
  kind: "window" | "screen";
  name: string;
  nativeWindowId?: number;
  appName?: string;
  bundleId?: string;
}

export interface AppSettings {
  /** "on-trade" writes footage only while a trade runs; "rolling" keeps a ring of the last `bufferSeconds`. */
  recordMode: "on-trade" | "rolling";
  bufferSeconds: number;
  /** Footage kept before the entry; "rolling" only. */
  preRollSeconds: number;
  postRollSeconds: number;
  segmentSeconds: number;
  captureFps: 30 | 60;
  microphoneEnabled: boolean;
  cameraEnabled: boolean;
  /** Null or absent: the system's default camera. */
  cameraDevice?: CameraDevice | null;
  launchAtLogin: boolean;
  autoModeEnabled: boolean;
  overlayEnabled: boolean;
  /** Screen recordings may show the status pill and the region picker. */
  overlayCaptureEnabled: boolean;
  autoExportEnabled: boolean;
  cloudRenderingEnabled: boolean;
  defaultTemplate: ClipTemplate;
  libraryViewMode: "grid" | "rows";
  exportSettings: ExportSettings;
  guides: GuideSettings;
  defaultLayoutId?: string;
  captureRegion?: Rect;
  selectedSource?: SelectedSource;
}

export const DEFAULT_SETTINGS: Readonly<AppSettings> = {
  recordMode: "on-trade",
  bufferSeconds: 180,
  preRollSeconds: 15,
  postRollSeconds: 5,
  segmentSeconds: 10,
  captureFps: 60,
  microphoneEnabled: false,
  cameraEnabled: false,
  launchAtLogin: false,
  autoModeEnabled: true,
  overlayEnabled: true,
  overlayCaptureEnabled: false,
  autoExportEnabled: true,
  cloudRenderingEnabled: false,
  defaultTemplate: "clean",
  libraryViewMode: "grid",
  exportSettings: { ...DEFAULT_EXPORT_SETTINGS },
  guides: emptyGuideSettings(),
};
