/**
 * What the core and the capture helper say to each other: one JSON object per line, in both directions.
 * The helper is a program of its own, so nothing it sends is trusted before it has been read field by field.
 */

import type { CaptureRegion } from "#model/captureRegion.ts";
import type { Rect, Size } from "#model/geometry.ts";

/** The version of the line protocol that the core and its capture helper speak. */
export const CAPTURE_PROTOCOL_VERSION = 2;

/** What the core asks of the helper. */
export type HelperCommand =
  | "listSources"
  | "sourceThumbnail"
  | "activateSource"
  | "startCapture"
  | "startChartWatcher"
  | "stopChartWatcher"
  | "markTrade"
  | "endTrade"
  | "releaseTrade"
  | "keepClipFiles"
  | "followSettings"
  | "stopCapture"
  | "chartWatcherDiagnostics"
  | "diagnosticFrame"
  | "permissions"
  | "shutdown";

export type JsonObject = Record<string, unknown>;

export interface NativeRequest {
  id: string;
  command: string;
  payload: JsonObject;
}

/** `result` is untrusted: read it through the readings' own checks. */
export interface NativeEvent {
  type: "event";
  event: string;
  result?: JsonObject;
}

/** The events that the core acts on; it ignores all others. */
export type HelperEventName =
  | "chart-watcher-status"
  | "position"
  | "capture-preview"
  | "capture-status"
  | "trade-completed"
  | "chart-watcher-error"
  | "capture-error"
  | "protocol-error";

export interface NativeHello {
  token: string;
  protocolVersion: number;
  processId: number;
  version: string;
  bundleId?: string;
  bundlePath?: string;
  executablePath?: string;
  screenPermission: boolean;
  responsibleProcessId?: number;
  responsibleName?: string;
  responsibleBundleId?: string;
  responsibleIsSelf?: boolean;
}

/** With its number, this tells a window from one that was opened after it. */
export interface SourceOwner {
  processId?: number;
  appName?: string;
}

/** The payload of "startCapture"; the Windows backend adds `ffmpegPath` itself. */
export interface StartCapturePayload {
  sourceType: "window" | "screen";
  /** "window:<n>" or "screen:<n>" */
  sourceId: string;
  /** The program whose window was chosen, as far as it is known. */
  owner: SourceOwner;
  region: CaptureRegion;
  outputDirectory: string;
  /** The files in `outputDirectory` that clips still play from, as after a failed copy. The helper keeps them. */
  clipFiles: string[];
  recordMode: "on-trade" | "rolling";
  bufferSeconds: number;
  segmentSeconds: number;
  fps: number;
  /** What the session's clock says, in epoch milliseconds. */
  now: number;
  /** The session goes on after its helper was lost. Its window may be minimised by now, and need not give a picture yet. */
  goesOn: boolean;
  ffmpegPath?: string;
}

export interface MarkTradePayload {
  sessionId: string;
  /** Epoch milliseconds. */
  occurredAt: number;
  preRollSeconds: number;
}

export interface EndTradePayload {
  sessionId: string;
  /** Epoch milliseconds. */
  occurredAt: number;
  postRollSeconds: number;
}

/** Sent when another clip has come to play from the folder; the new list replaces the last one. */
export type KeepClipFilesPayload = Pick<StartCapturePayload, "clipFiles">;

/** What the user may change while a session records. */
export type FollowSettingsPayload = Pick<StartCapturePayload, "recordMode" | "bufferSeconds">;

export interface ReleaseTradePayload {
  sessionId: string;
}

/** One recorded fragment in a manifest. Times are epoch seconds. */
export interface ManifestSegment {
  path: string;
  initializationPath: string;
  startedAt: number;
  endedAt: number;
  durationSeconds?: number;
  byteCount?: number;
  /** The part of its pictures that clips may show. */
  region?: Rect;
  /** A panel may show at the edge: the window was too small to leave out all that the trader's region does. */
  mayShowPanel?: boolean;
  /** The window's size in points. */
  window?: Size;
}

/**
 * The helper's description of one trade's retained footage: the payload of "trade-completed", and the content of
 * every file in the capture cache's "manifests" folder. Times are epoch seconds.
 */
export interface CaptureManifest {
  sessionId: string;
  segments: ManifestSegment[];
  hasGaps?: boolean;
  effectivePreRollSeconds?: number;
  manifestPath?: string;
  occurredAt?: number;
  exitOccurredAt?: number;
}

/** Stands in the name of a manifest whose last segment is still being written. It is deleted when its trade is finished. */
export const UNFINISHED_MANIFEST = "-unfinished-";
