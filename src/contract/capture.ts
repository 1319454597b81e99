import type { PnlUnit, ProtectiveLevel, Side, StoredInstrument } from "#model/clip.ts";

/** What the core tells the page about capture: the helper's health, permissions, the session and the camera. */

export interface CaptureBackendDescriptor {
  id: string;
  /** The operating system's own name for itself: "darwin", "win32", "linux"… */
  platform: string;
  label: string;
  supportsCapture: boolean;
  transport: "unix-socket" | "stdio" | "none";
  launch: "launch-services" | "spawn" | "none";
  screenRecordingGate: "tcc-responsible-process" | "none" | "unknown";
  reportsPermissions: boolean;
  unavailableReason?: string;
}

export interface BackendUnavailable {
  reason: "no-backend-for-platform";
  platform: string;
  backendId: "unsupported";
  message: string;
}

export interface HelperIdentity {
  version: string;
  bundleId: string;
  bundlePath: string;
  executablePath: string;
  processId: number;
  /** The helper's own screen-recording grant at the handshake. */
  screenPermission: boolean;
  accessibilityPermission: boolean;
  /** macOS: the process that the system holds responsible for the helper's privacy decisions. */
  responsibleProcessId?: number;
  responsibleName?: string;
  responsibleBundleId?: string;
  launchMode: "launch-services" | "direct-spawn" | "stdio";
}

export interface NativeEngineStatus {
  health: "starting" | "ready" | "error" | "unavailable";
  message?: string;
  binaryPath?: string;
  version?: string;
  protocolVersion?: number;
  lastExitReason?: string;
  unavailable?: BackendUnavailable;
  backend: CaptureBackendDescriptor;
  restartCount: number;
  /** Oldest first. */
  recentLog: string[];
  identity?: HelperIdentity;
}

export type AccessState = "granted" | "denied" | "restricted" | "unknown" | "not-determined";

export type PermissionKind = "screen" | "accessibility" | "microphone" | "camera";

export interface PermissionSnapshot extends Record<PermissionKind, AccessState> {
  platform: string;
  /** Who vouches for `screen`. */
  screenAuthority: "helper" | "desktop-shell" | "unknown";
  mediaAuthority: "macos-tcc" | "windows-global" | "unknown";
  screenDetail?: string;
  mediaDetail?: string;
  notApplicable?: ("screen" | "accessibility")[];
}

export const WATCHER_PHASES = [
  "stopped",
  "starting",
  "watching",
  "trade-open",
  "unsupported",
  "error",
] as const;

/** One scan of the chart; what could not be read is absent. */
export interface ChartObservation {
  observedAt?: number;
  /** The chart's instrument. */
  symbol?: string;
  detected?: boolean;
  position?: number;
  pnl?: number;
  currency?: PnlUnit;
  confidence?: number;
  evidence?: string[];
  textSnippets?: string[];
  recognizedTextCount?: number;
  candidates?: ChartTextCandidate[];
  selectionLog?: string[];
  takeProfit?: ProtectiveLevel;
  stopLoss?: ProtectiveLevel;
  entryPrice?: number;
  /** How far the reading of the entry price may be off. */
  entryPriceTolerance?: number;
  visiblePriceLow?: number;
  visiblePriceHigh?: number;
  priceAxisReadable?: boolean;
  /** The entry price lies outside the prices the chart shows. */
  positionOffScreen?: boolean;
  positionLinePresent?: boolean;
}

/** One recognised text; its box in fractions of the scanned frame, measured from the bottom-left corner. */
export interface ChartTextCandidate {
  text: string;
  confidence: number;
  x: number;
  y: number;
  width: number;
  height: number;
  visualRole?: string;
  quantityHint?: number;
  rejectionReason?: string;
}

export interface ChartWatcherStatus {
  phase: (typeof WATCHER_PHASES)[number];
  supported?: boolean;
  sourceEligible?: boolean;
  sourceId?: string;
  sourceAppName?: string;
  scanIntervalMilliseconds?: number;
  openConfirmations?: number;
  changeConfirmations?: number;
  closeConfirmations?: number;
  scansCompleted?: number;
  positiveScans?: number;
  ocrErrors?: number;
  consecutivePresent?: number;
  consecutiveAbsent?: number;
  positionOpen?: boolean;
  currentPosition?: number;
  lastScanAt?: number;
  lastMatchAt?: number;
  lastScanDurationMilliseconds?: number;
  lastObservation?: ChartObservation;
  message?: string;
}

export interface WebcamStatus {
  status: "disabled" | "recording" | "stopped" | "denied" | "unavailable" | "failed";
  audio?: "disabled" | "recording" | "denied" | "unavailable" | "failed";
  message?: string;
  audioMessage?: string;
  deviceLabel?: string;
  bytesWritten?: number;
  width?: number;
  height?: number;
}

export type CapturePhase = "idle" | "arming" | "buffering" | "in-trade" | "post-roll" | "stalled" | "error";

export interface CaptureStatus {
  phase: CapturePhase;
  message?: string;
  sourceId?: string;
  sourceName?: string;
  /** Absent once the session is over. */
  startedAt?: string;
  outputDirectory?: string;
  bufferSeconds: number;
  segmentSeconds?: number;
  fps?: number;
  segmentCount?: number;
  retainedSeconds: number;
  activeTradeId?: string;
  framesCaptured?: number;
  framesDropped?: number;
  measuredFps?: number;
  lastFrameAt?: number;
  stalled?: boolean;
  restartCount?: number;
  encoder?: string;
  chartWatcher: ChartWatcherStatus;
  unavailable?: BackendUnavailable;
  webcam?: WebcamStatus;
  /** The clips whose footage is still being recorded or saved. */
  awaitedClipIds?: string[];
}

/** The trade that the status pill shows while it is open, and until its post-roll is recorded. */
export interface CaptureOverlayState {
  mode: "idle" | "in-trade" | "processing";
  symbol?: string;
  side?: Side;
  /** Signed: negative for a short. */
  quantity?: number;
  pnl?: number;
  pnlUnit?: PnlUnit;
  takeProfit?: ProtectiveLevel;
  stopLoss?: ProtectiveLevel;
  tradeStartedAt?: number;
  levelsSource?: "chart" | "manual";
  manualLevels?: { takeProfitPrice?: number; stopLossPrice?: number; entryPrice?: number };
  entryPrice?: number;
  currentDirection?: Side;
  currentQuantity?: number;
  instrument?: StoredInstrument;
}

export interface CapturePreviewFrame {
  sourceId: string;
  width: number;
  height: number;
  capturedAt: number;
  frameIndex: number;
  /** A JPEG data URL. */
  dataUrl: string;
}

export interface CaptureSource {
  id: string;
  kind: "window" | "screen";
  name: string;
  appName?: string;
  bundleId?: string;
  nativeWindowId?: number;
  /** The process whose window it is. */
  processId?: number;
  bounds: { x: number; y: number; width: number; height: number };
  boundsCoordinateSpace: "physical-pixels" | "points";
  displayId?: number;
  isCapturable: boolean;
  isOnScreen?: boolean;
  isActive?: boolean;
  discovery: "win32-enumwindows" | "win32-enumdisplaymonitors" | "coregraphics" | "screencapturekit";
}

export interface CaptureSourceList {
  sources: CaptureSource[];
  discovery: "screencapturekit" | "coregraphics-fallback" | "win32" | "unsupported";
  screenPermission: boolean;
  warning?: string;
  unavailable?: BackendUnavailable;
  helperIdentity?: HelperIdentity;
}
