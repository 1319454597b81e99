/*
 * Holds the fixed facts about each capture backend and builds the matching ones for a system that
 * has none. One explanation object is the source for every report of a missing backend: its
 * message becomes the descriptor's reason and the error's text, so they cannot drift apart.
 */
import type { BackendUnavailable, CaptureBackendDescriptor } from "#contract/capture.ts";

const PLATFORM_LABELS: Record<string, string> = { win32: "Windows", darwin: "macOS", linux: "Linux" };

/** The name by which people know the operating system. */
export const platformLabel = (platform: string): string => PLATFORM_LABELS[platform] ?? platform;

/**
 * `supportsCapture` is more than a label: `HelperBackend.start` launches nothing when it is false.
 */
export const MAC_BACKEND_DESCRIPTOR: CaptureBackendDescriptor = {
  id: "macos-screencapturekit",
  platform: "darwin",
  label: "macOS ScreenCaptureKit helper",
  supportsCapture: true,
  transport: "unix-socket",
  launch: "launch-services",
  screenRecordingGate: "tcc-responsible-process",
  reportsPermissions: true,
};

/**
 * The helper is a direct child that talks over its standard streams, so these fields differ from
 * the macOS ones together.
 */
export const WINDOWS_BACKEND_DESCRIPTOR: CaptureBackendDescriptor = {
  id: "windows-graphics-capture",
  platform: "win32",
  label: "Windows Graphics Capture / Desktop Duplication helper",
  supportsCapture: true,
  transport: "stdio",
  launch: "spawn",
  screenRecordingGate: "none",
  reportsPermissions: false,
};

/**
 * Shared by the explanation and the descriptor, so that both name the same backend.
 */
const UNSUPPORTED_BACKEND_ID = "unsupported";

export const describeMissingBackend = (platform: string): BackendUnavailable => ({
  reason: "no-backend-for-platform",
  platform,
  backendId: UNSUPPORTED_BACKEND_ID,
  message: `Velmora cannot record on ${platformLabel(platform)} yet: this build ships a capture helper for macOS and Windows only. Everything that does not need the screen still works - your clip library, the clip editor, layouts, settings and exporting clips you already have.`,
});

/**
 * Keeps the real platform, even an unknown one, so that status and message can name it. Only
 * Windows is known here to have no permission gate; any other system gets "unknown".
 */
export const unsupportedBackendDescriptor = (platform: string): CaptureBackendDescriptor => ({
  id: UNSUPPORTED_BACKEND_ID,
  platform,
  label: `No capture backend for ${platformLabel(platform)}`,
  supportsCapture: false,
  transport: "none",
  launch: "none",
  screenRecordingGate: platform === "win32" ? "none" : "unknown",
  reportsPermissions: false,
  unavailableReason: describeMissingBackend(platform).message,
});

export class CaptureBackendUnavailableError extends Error {
  override readonly name = "CaptureBackendUnavailableError";
  /**
   * A fixed string by which a caller can recognise this error without comparing its message, which
   * varies with the platform.
   */
  readonly code = "CAPTURE_BACKEND_UNAVAILABLE";

  constructor(
    readonly unavailable: BackendUnavailable,
    options?: ErrorOptions,
  ) {
    // The message comes from the explanation, which also stays readable as `unavailable`;
    // `options` can carry a cause.
    super(unavailable.message, options);
  }
}
