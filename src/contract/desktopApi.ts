import type { CaptureRegion } from "#model/captureRegion.ts";
import type { ClipRecord, ClipTemplate, ClipUserEdit, ListedClip } from "#model/clip.ts";
import type { EditPlan } from "#model/editing/editSegments.ts";
import type {
  ExportFrameRate,
  ExportQualityProfile,
  ExportResolutionOutcome,
  ExportSettings,
} from "#model/exporting/exportSettings.ts";
import type { RenderRequirements } from "#model/exporting/renderRequirements.ts";
import type { GuideSettings } from "#model/guides.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import type { AppSettings, CameraDevice, SESSION_CHOICES, SelectedSource } from "#model/settings.ts";
import type { AccountCommand } from "./account/commands.ts";
import type { AccountEvent, AccountResult } from "./account/results.ts";
import type { AccountSection, CloudSyncSummary } from "./account/section.ts";
import type {
  CapturePreviewFrame,
  CaptureSourceList,
  CaptureStatus,
  ChartWatcherStatus,
  NativeEngineStatus,
  PermissionKind,
  PermissionSnapshot,
} from "./capture.ts";
import type { RenderList } from "./service/renders.ts";

export { IPC_ACCOUNT } from "./account/commands.ts";

/** What an export is for, besides the file on this computer. What is posted is uploaded, too. */
export type Share = "upload" | "post";

/** The desktop API: the only road from the page to the core. One request channel per operation, one push channel. */
export const IPC = {
  bootstrap: "velmora:bootstrap",
  cloudRenderStatus: "velmora:cloud-render:status",
  cancelCloudRender: "velmora:cloud-render:cancel",
  listCaptureSources: "velmora:capture:list-sources",
  captureSourceThumbnail: "velmora:capture:source-thumbnail",
  pickCaptureRegion: "velmora:capture:pick-region",
  refreshPermissions: "velmora:permissions:refresh",
  requestScreenPermission: "velmora:permissions:request-screen",
  openPermissionSettings: "velmora:permissions:open-settings",
  startCapture: "velmora:capture:start",
  stopCapture: "velmora:capture:stop",
  updateSettings: "velmora:settings:update",
  listCameraDevices: "velmora:camera:list-devices",
  readClip: "velmora:clips:read",
  revealClip: "velmora:clips:reveal",
  deleteClip: "velmora:clips:delete",
  saveClipEdit: "velmora:clips:save-edit",
  setClipSymbol: "velmora:clips:set-symbol",
  noteLook: "velmora:clips:note-look",
  getClipCloudProjectState: "velmora:clips:cloud-project-state",
  saveClipCloudEdits: "velmora:clips:save-cloud-edits",
  ensureClipPreview: "velmora:clips:ensure-preview",
  ensureCloudClipSource: "velmora:clips:ensure-cloud-source",
  ensureSegmentProxy: "velmora:clips:ensure-segment-proxy",
  autoEdit: "velmora:clips:auto-edit",
  mergeClips: "velmora:clips:merge",
  previewExportPlan: "velmora:export:preview",
  renderClip: "velmora:clips:render",
  renderClipWithLayout: "velmora:clips:render-layout",
  listLayouts: "velmora:layouts:list",
  saveLayout: "velmora:layouts:save",
  deleteLayout: "velmora:layouts:delete",
  pickImageFile: "velmora:dialog:pick-image",
  getDiagnostics: "velmora:diagnostics:get",
  saveDiagnosticFrame: "velmora:diagnostics:save-frame",
  restartNativeHelper: "velmora:native:restart",
  event: "velmora:event",
} as const;

export type RequestKey = Exclude<keyof typeof IPC, "event">;

export interface DesktopNotice {
  level: "info" | "success" | "warning" | "error";
  title: string;
  message: string;
  clipId?: string;
}

export type CloudRenderStage =
  | "checking"
  | "preparing"
  | "connecting"
  | "uploading"
  | "queued"
  | "rendering"
  | "downloading"
  | "reconnecting";
export type RenderStage = CloudRenderStage | "merging";

export interface ClipProjectSyncState {
  clipId: string;
  state: "not-synced" | "synced" | "dirty" | "saving" | "error";
  revision?: number;
  latestRevision?: number;
  error?: string;
}

export type DesktopEvent =
  | { type: "capture-status"; payload: CaptureStatus }
  | { type: "capture-preview"; payload: CapturePreviewFrame }
  | { type: "native-status"; payload: NativeEngineStatus }
  | { type: "notice"; payload: DesktopNotice }
  | { type: "settings-changed"; payload: AppSettings }
  | { type: "permissions"; payload: PermissionSnapshot }
  | { type: "clip-created"; payload: ClipRecord }
  | { type: "clip-updated"; payload: ClipRecord }
  | { type: "older-clips"; payload: { clips: ListedClip[]; olderClips: number } }
  | { type: "clips-removed"; payload: { ids: string[]; transient?: true } }
  | {
      type: "render-progress";
      payload: { clipId: string; ratio: number; stage?: RenderStage };
    }
  | { type: "render-progress-cleared"; payload: { clipId: string } }
  | { type: "clip-project-sync"; payload: ClipProjectSyncState }
  | { type: "proxy-progress"; payload: { clipId: string; key: string; ratio: number } }
  | { type: "proxy-queue"; payload: { clipId: string; pending: number; done: number; total: number } }
  | { type: "auto-edit-progress"; payload: { clipId: string; phase: "market" | "planning" } }
  | { type: "layouts-changed"; payload: ClipLayout[] };

export type AccountBootstrapSection =
  ({ status: "ready" } & AccountSection) | { status: "unavailable"; version: number; reason: string };

export interface ReconcileReport {
  at: string;
  folders: number;
  orphanFolders: number;
  removed: number;
}

export interface DesktopBootstrap {
  platform: string;
  version: string;
  packaged: boolean;
  permissions: PermissionSnapshot;
  nativeEngine: NativeEngineStatus;
  capture: CaptureStatus;
  settings: AppSettings;
  /** The newest. */
  clips: ListedClip[];
  /** How many are still to come, in events. */
  olderClips: number;
  layouts: ClipLayout[];
  account: AccountBootstrapSection;
  /** Holds one folder per clip. */
  clipsFolder: string;
  library?: ReconcileReport;
}

export interface ScreenPermissionOutcome {
  granted: boolean;
  requiresRestart: boolean;
  helperRestarted: boolean;
  permissions: PermissionSnapshot;
}

export interface RegionPickResult {
  status: "confirmed" | "cancelled" | "unavailable";
  region?: CaptureRegion;
  reason?: string;
}

export interface StartCaptureInput {
  source: SelectedSource;
  settings?: Partial<Pick<AppSettings, keyof typeof SESSION_CHOICES>>;
  region?: CaptureRegion;
}

export type SettingsPatch = Partial<
  Omit<
    AppSettings,
    | "autoModeEnabled"
    | "selectedSource"
    | "cameraDevice"
    | "defaultLayoutId"
    | "renderingOffUntold"
    | "exportSettings"
    | "postingAccountId"
    | "guides"
  >
> & {
  /** Null: the system's default camera. */
  cameraDevice?: CameraDevice | null;
  /** Null: none. */
  defaultLayoutId?: string | null;
  exportSettings?: Partial<ExportSettings>;
  guides?: Partial<GuideSettings>;
};

export const AUTO_EDIT_SPEEDS = [16, 32, 50, 100] as const;

export interface AutoEditOptions {
  targetSeconds: number;
  slowNearLevels: boolean;
  keepEventsRealTime: boolean;
  maxSpeed: (typeof AUTO_EDIT_SPEEDS)[number];
}

/** Something the planner tells about the plan, at a moment of the recording. */
export interface AutoEditNote {
  kind: "cut" | "over-budget" | "near-target" | "near-stop";
  atSeconds: number;
  text: string;
}

export interface AutoEditResult {
  plan: EditPlan;
  source: "bars" | "pnl" | "timing";
  summary: string;
  notes: AutoEditNote[];
  overBudgetSeconds?: number;
  /** Names the data the plan was measured from. */
  dataSource?: string;
}

export interface ExportPreview {
  clipId: string;
  resolution: ExportResolutionOutcome;
  quality: ExportQualityProfile;
  frameRate: ExportFrameRate;
  outputDurationSeconds: number;
  destinationDirectory: string;
  fileName: string;
  outputPath: string;
  estimatedEncodeSeconds: number;
  estimatedMegabytes: number;
  /** There is no camera recording, or none that can be used. */
  lacksCamera: boolean;
  warnings: string[];
}

interface PickedImage {
  dataUrl: string;
  name: string;
  bytes: number;
}

export interface DesktopDiagnostics {
  capturedAt: string;
  appVersion: string;
  packaged: boolean;
  permissions: PermissionSnapshot;
  nativeEngine: NativeEngineStatus;
  capture: CaptureStatus;
  chartWatcher: ChartWatcherStatus;
  detector?: { version: string; requirements: string[]; limitations: string[] };
  settings: AppSettings;
  outputDirectory?: string;
  recentNativeLog: string[];
  recentErrors: string[];
  library?: ReconcileReport;
  /** Absent without an account layer. */
  cloudSync?: { journalPath: string; summary: CloudSyncSummary; lastError?: string };
}

/** The account's recent cloud render jobs, and how well this computer renders by itself. */
export type CloudRenderSnapshot = RenderList & { requirements: RenderRequirements };

/** The object `velmora` of the page: one method per request key, and the listener of the pushed events. */
export interface DesktopApi {
  bootstrap(): Promise<DesktopBootstrap>;
  cloudRenderStatus(): Promise<CloudRenderSnapshot>;
  /** Takes a job's id, or that of the clip which this computer is exporting. */
  cancelCloudRender(id: string): Promise<void>;
  listCaptureSources(): Promise<CaptureSourceList>;
  captureSourceThumbnail(sourceId: string, maxWidth?: number): Promise<string>;
  pickCaptureRegion(request: { sourceId: string; initial?: CaptureRegion }): Promise<RegionPickResult>;
  refreshPermissions(): Promise<PermissionSnapshot>;
  requestScreenPermission(): Promise<ScreenPermissionOutcome>;
  openPermissionSettings(kind: PermissionKind): Promise<void>;
  startCapture(input: StartCaptureInput): Promise<CaptureStatus>;
  stopCapture(): Promise<CaptureStatus>;
  updateSettings(patch: SettingsPatch): Promise<AppSettings>;
  listCameraDevices(): Promise<CameraDevice[]>;
  /** The whole record, with its long lists. */
  readClip(id: string): Promise<ClipRecord>;
  revealClip(id: string): Promise<boolean>;
  deleteClip(id: string): Promise<boolean>;
  /** `template` is the edit's strategy, which the clip keeps beside it. */
  saveClipEdit(id: string, edit: ClipUserEdit, template?: ClipTemplate): Promise<ClipRecord>;
  setClipSymbol(
    id: string,
    symbol: string,
  ): Promise<{ clip: ClipRecord; cloud: "updated" | "failed" | "not-synced" }>;
  /** Somebody has looked at a clip that must be looked at before it is shared. */
  noteLook(id: string): Promise<ClipRecord>;
  getClipCloudProjectState(id: string): Promise<ClipProjectSyncState>;
  saveClipCloudEdits(id: string, options?: { replaceLatest?: boolean }): Promise<ClipProjectSyncState>;
  ensureClipPreview(id: string): Promise<ClipRecord>;
  /**
   * `takeLatest` takes the newest cloud version even over edits made here that the cloud lacks. `beforeSharing` is for a
   * clip whose video is about to leave: what fails is told in a notice, and the clip answered as it is here.
   */
  ensureCloudClipSource(
    id: string,
    options?: { takeLatest?: boolean; beforeSharing?: boolean },
  ): Promise<ClipRecord>;
  ensureSegmentProxy(
    id: string,
    segment: { start: number; end: number; speed: number },
  ): Promise<{ path: string }>;
  autoEdit(id: string, options: AutoEditOptions): Promise<AutoEditResult>;
  mergeClips(ids: string[]): Promise<{ clipId: string }>;
  previewExportPlan(
    id: string,
    settings?: Partial<ExportSettings>,
    target?: { template?: ClipTemplate; layoutId?: string },
  ): Promise<ExportPreview>;
  /**
   * What it is to be shared for is done once the video is made, unless that is taken back meanwhile. `edit` names the edit
   * on the screen by its `updatedAt`, null for none: no other is exported.
   */
  renderClip(
    id: string,
    template: ClipTemplate,
    settings?: Partial<ExportSettings>,
    share?: Share,
    edit?: string | null,
  ): Promise<ClipRecord>;
  renderClipWithLayout(
    id: string,
    layoutId: string,
    settings?: Partial<ExportSettings>,
    share?: Share,
    edit?: string | null,
  ): Promise<ClipRecord>;
  listLayouts(): Promise<ClipLayout[]>;
  saveLayout(layout: Partial<ClipLayout> & { id: string; name: string }): Promise<ClipLayout[]>;
  deleteLayout(id: string): Promise<ClipLayout[]>;
  pickImageFile(): Promise<PickedImage | null>;
  getDiagnostics(): Promise<DesktopDiagnostics>;
  saveDiagnosticFrame(): Promise<string>;
  restartNativeHelper(): Promise<NativeEngineStatus>;
  /** Returns the function that removes exactly this subscription. */
  onEvent(listener: (event: DesktopEvent) => void): () => void;
}

/** The object `velmoraAccount` of the page. */
export interface AccountApi {
  command(command: AccountCommand): Promise<AccountResult>;
  onAccountEvent(listener: (event: AccountEvent) => void): () => void;
}
