import { EventEmitter } from "node:events";
import type { CaptureOverlayState, CapturePreviewFrame, CaptureStatus } from "#contract/capture.ts";
import type { DesktopEvent, StartCaptureInput } from "#contract/desktopApi.ts";
import type { ProtectiveLevel } from "#model/clip.ts";
import type { AppSettings } from "#model/settings.ts";
import type { CaptureBackend } from "../backend/types.ts";
import type { CaptureControllerOptions, CaptureLibrary, WebcamCapture } from "./collaborators.ts";

/** Prices the trader typed for the trade that is open. */
export interface ManualLevels {
  /** The price the levels are measured from. */
  entryPrice: number;
  takeProfitPrice?: number;
  stopLossPrice?: number;
}

export type ManualLevelsAnswer =
  | { applied: false; reason: string }
  | { applied: true; takeProfit?: ProtectiveLevel; stopLoss?: ProtectiveLevel };

/** "event" goes to the page; "overlay" to the status pill. */
export interface CaptureControllerEvents {
  event: [DesktopEvent];
  overlay: [CaptureOverlayState];
}

/** Runs capture sessions and turns what the helper sees on the chart into clips. */
export class CaptureController extends EventEmitter<CaptureControllerEvents> {
  constructor(
    protected readonly backend: CaptureBackend,
    protected readonly store: CaptureLibrary,
    protected readonly camera: WebcamCapture | undefined,
    protected readonly options: CaptureControllerOptions,
  ) {
    super();
  }

  declare getStatus: () => CaptureStatus;
  declare getOverlayState: () => CaptureOverlayState;
  declare getLatestPreview: () => CapturePreviewFrame | undefined;
  declare getRecentErrors: () => string[];
  declare isAutoMode: () => boolean;
  declare isRecordingTrade: () => boolean;
  declare setSettings: (settings: AppSettings) => void;
  declare start: (input: StartCaptureInput) => Promise<CaptureStatus>;
  declare stop: () => Promise<CaptureStatus>;
  declare setAutoMode: (enabled: boolean) => Promise<CaptureStatus>;
  /** Ends the trade being recorded; false when there was none. */
  declare stopTradeRecording: () => Promise<boolean>;
  /** Lets the helper reuse the footage it kept for a finished trade. */
  declare releaseTrade: (sessionId: string) => Promise<void>;
  declare setManualLevels: (levels: ManualLevels) => ManualLevelsAnswer;
  declare clearManualLevels: () => void;
  /** Turns footage that an interrupted run left behind into clips; the number of clips that grew. */
  declare recoverOrphanedCaptures: (manifestDirectory?: string) => Promise<number>;
}
