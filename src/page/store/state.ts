import type {
  CapturePreviewFrame,
  CaptureSource,
  CaptureSourceList,
  PermissionKind,
} from "#contract/capture.ts";
import type { DesktopBootstrap, DesktopNotice, RenderStage, SettingsPatch } from "#contract/desktopApi.ts";
import type { CaptureRegion } from "#model/captureRegion.ts";
import type { ClipRecord, ClipTemplate, ClipUserEdit, ListedClip } from "#model/clip.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import type { GuideSettings } from "#model/guides.ts";
import type { ClipLayout, LayoutAspect } from "#model/layouts/layout.ts";

/**
 * The page's one copy of the core's state, with the page's own view, dialogs, progress and toasts.
 * A change replaces top-level fields with new values and never touches a value in place: views compare by identity.
 */
export type AppStoreState = AppFields & AppActions;

/** What the sidebar calls each view, and the way back from a clip that was opened there. */
export const VIEW_NAMES = {
  home: "Overview",
  library: "Clip library",
  "cloud-rendering": "Cloud rendering",
  capture: "Capture setup",
  profile: "Profile",
  templates: "Layouts",
  settings: "Settings",
  developer: "Developer",
};
export type AppView = keyof typeof VIEW_NAMES;

/** What shapes an exported video: an editing strategy or a layout. */
export type ExportTarget =
  { kind: "template"; template: ClipTemplate } | { kind: "layout"; layout: ClipLayout };

export interface ToastRecord {
  id: string;
  level: DesktopNotice["level"];
  title: string;
  message: string;
  action?: { label: string; view: AppView };
  /** The clip that it is about. */
  clipId?: string;
}

export interface AppFields {
  view: AppView;
  /**
   * How often a view was chosen while a clip was open. Such a view begins anew, also if it is the one below the clip,
   * which comes back as it was left only when the clip is closed.
   */
  viewsChosenFromClips: number;
  loading: boolean;
  startupError?: string;
  /** The core's state as last known; absent until a start-up has succeeded. */
  boot?: DesktopBootstrap;
  /** Oldest first. */
  toasts: ToastRecord[];
  /** Clip id to ratio 0..1. */
  renderProgress: Record<string, number>;
  renderStages: Record<string, RenderStage>;
  /** Clips created while the user was not looking at the library, newest first. */
  unseenClipIds: string[];
  /** Clips deleted, or being deleted, since the page was loaded, newest first. Late events about them are ignored. */
  deletedClipIds: string[];

  /** The usable sources of `sourceListing`, in the core's order. */
  sources: CaptureSource[];
  sourceListing?: CaptureSourceList;
  sourcesDroppedCount: number;
  sourcesLoading: boolean;
  /** A listing has finished at least once. */
  sourcesLoaded: boolean;
  sourcesError?: string;
  sourcePickerOpen: boolean;
  /** Source id to data address. */
  thumbnails: Record<string, string>;
  thumbnailErrors: Record<string, string>;
  thumbnailsLoading: boolean;
  previewFrame?: CapturePreviewFrame;
  previewFramesReceived: number;
  captureStarting: boolean;
  captureStartError?: string;
  /** Absent: not chosen yet, which differs from having chosen the whole source. */
  captureRegion?: CaptureRegion;
  regionPickerOpen: boolean;
  regionPickerNotice?: string;

  permissionsRefreshing: boolean;
  permissionsError?: string;
  screenPermissionRequesting: boolean;
  screenPermissionRequiresRestart: boolean;
  screenPermissionMessage?: string;
  screenPermissionError?: string;

  diagnosticFrameSaving: boolean;
  diagnosticFramePath?: string;
  diagnosticFrameError?: string;
  diagnosticsCopying: boolean;
  diagnosticsCopyError?: string;
  helperRestarting: boolean;
  helperRestartError?: string;

  /** The clip open in the editor; while set, the editor fills the window. */
  editorClip?: ClipRecord;
  /** The last recording whose parts could not be joined, until it is tried again. */
  previewFailure?: { clipId: string; label: string; detail: string };
  /** The clip whose saved cloud edits are being fetched. */
  cloudProjectLoadingId?: string;
  /** In merge order. */
  mergeSelection: string[];
  mergeInFlight: boolean;

  /** The layout open in the designer. */
  layoutDraft?: ClipLayout;
  /** How often another computer has changed the layout in the designer, whose undo steps end there. */
  layoutSwaps: number;
  layoutSaving: boolean;
  layoutBusy: boolean;
  previewClipId?: string;
  layoutPickerClipId?: string;
  exportDialog?: { clipId: string; target: ExportTarget };
  /** Whether this clip may be posted before somebody has looked at it. */
  lookQuestion?: { clip: ListedClip; answer: (mayPost: boolean) => void };
  /**
   * Set by the open editor. Gives the edit that has to be saved before an export without a layout, if that would lack the
   * camera otherwise.
   */
  unsavedCamera?: (layout: ClipLayout | undefined) => ClipUserEdit | undefined;
}

interface StagedClip {
  clipId: string;
  edit: string | null;
  template: ClipTemplate;
  layoutId: string | undefined;
}
export type ExportForUploadOutcome = { ok: true } | { ok: false; message: string };

/** No action rejects, except `saveGuideSettings` and `setClipSymbol`. */
interface AppActions {
  /** Resolves to the function that ends the event subscription. */
  initialize(): Promise<() => void>;
  setView(view: AppView): void;
  dismissToast(id: string): void;

  setSourcePickerOpen(open: boolean): void;
  loadSources(): Promise<void>;
  refreshThumbnails(sourceIds?: string[]): Promise<void>;
  startCapture(source: CaptureSource): Promise<void>;
  pickCaptureRegion(source: CaptureSource): Promise<void>;
  stopCapture(): Promise<void>;
  updateSettings(patch: SettingsPatch): Promise<void>;
  saveGuideSettings(patch: Partial<GuideSettings>): Promise<void>;
  refreshPermissions(): Promise<void>;
  requestScreenPermission(): Promise<void>;
  openPermissionSettings(kind: PermissionKind): Promise<void>;
  saveDiagnosticFrame(): Promise<void>;
  copyDiagnostics(): Promise<void>;
  restartNativeHelper(): Promise<void>;

  openEditor(clip: ListedClip): Promise<void>;
  closeEditor(): void;
  ensureCloudClipSource(clipId: string): Promise<void>;
  /** Another computer may have edited the clip since, whose video is about to be shared. Rejects when the clip is gone. */
  bringLatestEdit(clipId: string): Promise<void>;
  ensureClipPreview(clipId: string): Promise<void>;
  /** Resolves to the reason if the edit was not saved. */
  saveClipEdit(clipId: string, edit: ClipUserEdit, template?: ClipTemplate): Promise<string | undefined>;
  setClipSymbol(clipId: string, symbol: string): Promise<"updated" | "failed" | "not-synced">;
  /** Somebody has looked at the clip. */
  noteLook(clipId: string): Promise<void>;
  /**
   * Asks whoever posts the clip to look at it first, if nobody has. `layout` is that of a video which is still to be made.
   * False when the clip is not to be posted now.
   */
  askForLook(clipId: string, layout?: ClipLayout): Promise<boolean>;
  deleteClip(clip: ListedClip): Promise<void>;
  toggleMergeSelection(clipId: string): void;
  moveMergeSelection(from: number, to: number): void;
  removeFromMergeSelection(clipId: string): void;
  clearMergeSelection(): void;
  mergeSelectedClips(): Promise<void>;

  renderClip(clip: ListedClip): void;
  openExportDialog(clip: ListedClip, target: ExportTarget): void;
  setExportLayout(layoutId?: string): void;
  closeExportDialog(): void;
  confirmExport(settings: ExportSettings): Promise<void>;
  /** Exports the clip as its edit has it. The core then uploads the video, whatever becomes of the page. */
  exportForUpload(clipId: string): Promise<ExportForUploadOutcome>;
  /** Has the core post the clip as the stage shows it. `edit` names the edit that the core was sent last. */
  postFromStage(clip: StagedClip): Promise<ExportForUploadOutcome>;
  cancelCloudExport(clipId: string): Promise<void>;
  openLayoutPicker(clip: ListedClip): void;
  closeLayoutPicker(): void;
  exportClipWithLayout(clipId: string, layoutId: string): void;
  refreshLayouts(): Promise<void>;
  newLayout(aspect: LayoutAspect): void;
  editLayout(layout: ClipLayout): void;
  updateLayoutDraft(layout: ClipLayout): void;
  closeLayoutEditor(): void;
  duplicateLayoutDraft(layout: ClipLayout): void;
  saveLayoutDraft(): Promise<void>;
  deleteLayout(layout: ClipLayout): Promise<void>;
  /** Null: finished trades export without a layout. */
  setDefaultLayout(layoutId: string | null): Promise<void>;
  setPreviewClipId(clipId?: string): void;
}

export const initialFields = (): AppFields => ({
  view: "home",
  viewsChosenFromClips: 0,
  loading: true,
  toasts: [],
  renderProgress: {},
  renderStages: {},
  unseenClipIds: [],
  deletedClipIds: [],
  sources: [],
  sourcesDroppedCount: 0,
  sourcesLoading: false,
  sourcesLoaded: false,
  sourcePickerOpen: false,
  thumbnails: {},
  thumbnailErrors: {},
  thumbnailsLoading: false,
  previewFramesReceived: 0,
  captureStarting: false,
  regionPickerOpen: false,
  permissionsRefreshing: false,
  screenPermissionRequesting: false,
  screenPermissionRequiresRestart: false,
  diagnosticFrameSaving: false,
  diagnosticsCopying: false,
  helperRestarting: false,
  mergeSelection: [],
  mergeInFlight: false,
  layoutSwaps: 0,
  layoutSaving: false,
  layoutBusy: false,
});

type Change = Partial<AppStoreState>;
export type SetState = (change: Change | ((state: AppStoreState) => Change)) => void;
export type GetState = () => AppStoreState;

/** Makes one group of the store's actions. */
export type ActionGroup<Name extends keyof AppActions> = (
  set: SetState,
  get: GetState,
) => Pick<AppActions, Name>;
