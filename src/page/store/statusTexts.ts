import type { AccessState, CapturePhase, PermissionSnapshot } from "#contract/capture.ts";
import type { DesktopBootstrap, RenderStage } from "#contract/desktopApi.ts";
import { hasMedia, type ListedClip, remoteClipNeedsDownload } from "#model/clip.ts";
import type { ExportFault } from "#model/exporting/exportFreshness.ts";
import type { AppSettings } from "#model/settings.ts";
import { plainNumber } from "#model/tradeFigures.ts";
import { renderProgressPresentation } from "../logic/renderProgress.ts";
import { remoteClipDownloadPresentation } from "./remoteDownload.ts";
import type { AppFields } from "./state.ts";

/** How the states of clips, capture, engine and permissions are worded and marked. */

type BadgeClass = "vl-badge--info" | "vl-badge--done" | "vl-badge--warning" | "vl-badge--destructive";

export interface ClipStatusText {
  label: string;
  detail: string;
  badge: BadgeClass;
}

export const EXPORT_FAULTS: Record<ExportFault, ClipStatusText> = {
  changed: {
    label: "Changed since its export",
    detail: "The last video shows this clip as it was before. Export it again to bring the video up to date.",
    badge: "vl-badge--warning",
  },
  gone: {
    label: "Exported file is gone",
    detail:
      "The last video was moved, deleted or replaced. Export this clip again to have one in its folder.",
    badge: "vl-badge--info",
  },
};

export const LOOK_FIRST = {
  title: "Look at this video before you share it",
  message: "It may show what your capture region or your layout was to leave out, such as your balance.",
};

export function clipStatus(
  clip: ListedClip,
  stage?: RenderStage,
  ratio?: number,
  fault?: ExportFault,
): ClipStatusText {
  if (remoteClipNeedsDownload(clip)) {
    const { label, message, failed } = remoteClipDownloadPresentation(clip);
    if (failed) return { label, detail: message, badge: "vl-badge--warning" };
    const origin = clip.cloudSource?.isAway
      ? "Its recording is not on this computer now."
      : "Recorded on another device.";
    return {
      label,
      detail: `${origin} Open this clip to download its recording and edit it.`,
      badge: "vl-badge--info",
    };
  }
  if (stage || clip.status === "rendering") {
    return { ...renderProgressPresentation(stage, ratio), badge: "vl-badge--info" };
  }
  if (clip.awaitsLook && clip.status !== "failed") {
    const detail = `${LOOK_FIRST.title}. ${LOOK_FIRST.message}`;
    return { label: "Look at it first", detail, badge: "vl-badge--warning" };
  }
  if (fault) return EXPORT_FAULTS[fault];
  if (clip.status === "ready") {
    const flaws = clip.lastExport?.warnings?.join(" ");
    if (flaws) return { label: "Ready", detail: flaws, badge: "vl-badge--warning" };
    return {
      label: "Ready",
      detail: "A playable MP4 has been written for this clip.",
      badge: "vl-badge--done",
    };
  }
  if (clip.status === "failed") {
    return {
      label: "Failed",
      detail: clip.failureReason ?? "The desktop process did not report a reason.",
      badge: "vl-badge--destructive",
    };
  }
  return clip.merge
    ? {
        label: "Merged",
        detail: "The joined footage is on disk. Open the editor to Auto Edit it, then export.",
        badge: "vl-badge--info",
      }
    : {
        label: "Raw capture",
        detail: "The original footage is on disk and can be opened in the editor or exported.",
        badge: "vl-badge--warning",
      };
}

const PHASE_DOTS: Record<CapturePhase, string> = {
  idle: "vl-dot vl-dot--idle",
  arming: "vl-dot vl-dot--ready",
  buffering: "vl-dot vl-dot--ready",
  "in-trade": "vl-dot vl-dot--active",
  "post-roll": "vl-dot vl-dot--active",
  stalled: "vl-dot vl-dot--active vl-dot--pulse",
  error: "vl-dot vl-dot--error vl-dot--pulse",
};
export const captureStatusDotClass = (phase: CapturePhase): string => PHASE_DOTS[phase];

const PHASE_LABELS: Record<CapturePhase, string> = {
  idle: "Standing by",
  arming: "Preparing capture",
  buffering: "Rolling buffer active",
  "in-trade": "In trade",
  "post-roll": "Finishing the clip",
  stalled: "Capture has stalled",
  error: "Capture needs attention",
};
/** While "On trade" only watches, there is no buffer. */
export const phaseLabel = (phase: CapturePhase, recordMode?: AppSettings["recordMode"]): string =>
  phase === "buffering" && recordMode === "on-trade" ? "Watching the chart" : PHASE_LABELS[phase];

/** A session in error that still has its start time is only interrupted, and may still go on. */
export const isCaptureActive = (boot: DesktopBootstrap | undefined): boolean =>
  boot !== undefined &&
  boot.capture.phase !== "idle" &&
  (boot.capture.phase !== "error" || boot.capture.startedAt !== undefined);

/** A trade is in the library from its exit on, and gets its footage only after the post-roll. */
export const awaitsFootage = (clip: ListedClip, boot: DesktopBootstrap | undefined): boolean =>
  !hasMedia(clip) && boot?.capture.awaitedClipIds?.includes(clip.id) === true;

export const STILL_RECORDING = {
  label: phaseLabel("post-roll"),
  detail:
    "The end of this trade is still being recorded or saved. The footage will appear here when it is ready.",
};

export const permissionStateLabel = (state: AccessState): string =>
  state === "not-determined" ? "not determined" : state;

/** `deliberateScreenRequest`: a press asks for screen access itself instead of opening the system's settings. */
export function permissionActionLabel(state: AccessState, deliberateScreenRequest: boolean): string {
  if (state === "denied") return "Denied · Settings";
  if (state === "restricted") return "Restricted · Settings";
  if (state === "granted") return "Granted";
  if (deliberateScreenRequest) return "Request access";
  return state === "not-determined" ? "Not granted · Settings" : "Unknown · Settings";
}

export function autoWatcherGuidance(boot: DesktopBootstrap): string {
  const { phase, chartWatcher } = boot.capture;
  // Without new pictures the chart watcher sees nothing either, and what it said last no longer holds.
  switch (phase === "stalled" ? undefined : chartWatcher.phase) {
    case "watching":
      return "Watching the selected window — open and close a trade; this status flips to In trade, then a clip is created.";
    case "trade-open":
      return "Keep the position, P&L and any TP/SL rows on-screen, then close the trade to create the clip.";
    default:
      return autoWatcherUnavailableReason(boot);
  }
}

function autoWatcherUnavailableReason({ permissions, nativeEngine, capture }: DesktopBootstrap): string {
  const { screen } = permissions;
  if (screen === "denied" || screen === "restricted") {
    return `Screen Recording is ${screen}; Velmora cannot inspect the selected window.`;
  }
  if (nativeEngine.backend.supportsCapture && !screenCapturePermissionReady(permissions)) {
    return "Screen Recording access is required before Velmora can inspect a window.";
  }
  if (nativeEngine.health !== "ready") {
    return nativeEngine.message ?? `The native capture engine is ${nativeEngine.health}.`;
  }
  if (capture.phase === "error") return capture.message ?? "Native capture reported an error.";
  if (capture.phase === "stalled") {
    return capture.message ?? "Native capture has stalled; no new frames are arriving.";
  }
  const watcher = capture.chartWatcher;
  if (watcher.phase === "starting" || capture.phase === "arming") {
    return watcher.message ?? "Native capture is initializing; Velmora has not started watching yet.";
  }
  return (
    watcher.message || "Choose a live TradingView source and start native capture to activate the watcher."
  );
}

/** "+2.5" or "−3": the sign is the trade's side. */
export function signedQuantity(clip: Pick<ListedClip, "quantity" | "side">): string {
  const size = Math.abs(clip.quantity);
  return Number.isFinite(size) ? `${clip.side === "short" ? "−" : "+"}${plainNumber(size)}` : "—";
}

/** Only a rolling buffer can be too short: the record mode "on-trade" is meant to keep nothing before a trade. */
export function shortBufferNote({ capture, settings }: DesktopBootstrap): string | undefined {
  if (settings.recordMode !== "rolling" || capture.retainedSeconds >= settings.preRollSeconds) return;
  return `Only ${capture.retainedSeconds.toFixed(1)}s of the configured ${capture.bufferSeconds}s is on disk. A clip cut now would be shorter than the configured pre-roll.`;
}

export function capturePlatformLabel(platform: string | undefined): "Windows" | "macOS" | "Native" {
  if (platform === "win32") return "Windows";
  return platform === "darwin" ? "macOS" : "Native";
}

export const platformLabelOf = (state: Pick<AppFields, "boot">): string =>
  capturePlatformLabel(state.boot?.permissions.platform);

export function localDeviceNoun(platform: string | undefined): "PC" | "Mac" | "device" {
  if (platform === "win32") return "PC";
  return platform === "darwin" ? "Mac" : "device";
}

export const screenCapturePermissionReady = ({ screen, notApplicable }: PermissionSnapshot): boolean =>
  screen === "granted" || notApplicable?.includes("screen") === true;
