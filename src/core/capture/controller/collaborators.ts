import type { ClipStore, ClipVault } from "#core/library/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { CameraDevice } from "#model/settings.ts";
import type { TradeSession } from "#model/trade.ts";
import type { LevelChange } from "../trades/levelChanges.ts";

/** What capture needs of the library. */
export type CaptureLibrary = Pick<
  ClipStore,
  | "getSettings"
  | "updateSettings"
  | "getClip"
  | "getClips"
  | "upsertClip"
  | "isClipDeleted"
  | "getOpenTrade"
  | "setOpenTrade"
  | "clearOpenTrade"
>;

export interface CameraStartInput {
  enabled: boolean;
  microphoneEnabled: boolean;
  cameraDevice?: CameraDevice | null;
  outputDirectory: string;
  /** Whether a stored clip points at this recording. */
  isFileInUse: (path: string) => boolean;
}

type CameraAudio = "disabled" | "recording" | "denied" | "unavailable" | "failed";

export interface CameraState {
  status: CameraAudio | "stopped";
  audio: CameraAudio;
  message?: string;
  audioMessage?: string;
  deviceLabel?: string;
  bytesWritten: number;
  width?: number;
  height?: number;
}

export interface CameraFacts {
  webcamPath: string;
  webcamOffsetSeconds: number;
  webcamHasAudio: boolean;
}

/** Records the user's camera beside the chart; every problem comes back as a state. */
export interface WebcamCapture {
  start(input: CameraStartInput): Promise<CameraState>;
  stop(options: { keepRecording: boolean }): Promise<unknown>;
  describeForClip(clipStartMs: number): CameraFacts | undefined;
  /** Resolves once the file holds what the camera saw up to this moment; one that gives nothing is not waited for. */
  savedUntil(momentMs: number): Promise<void>;
  getState(): CameraState;
}

export interface CaptureControllerOptions {
  /** The user's Videos folder; the capture cache and the camera recordings lie in its "Velmora" folder. */
  videosFolder: string;
  /** Copies finished clips into folders of their own; without it they stay in the capture cache. */
  vault?: Pick<ClipVault, "adopt" | "writeSidecar">;
  /** Makes the library still of a recovered clip. */
  createThumbnail?: (clip: ClipRecord) => Promise<string | undefined>;
  recordTradeActivity?: (
    type: "trade_started" | "trade_exited",
    session: TradeSession,
    clip: ClipRecord,
  ) => Promise<void>;
  recordLevelActivity?: (session: TradeSession, clip: ClipRecord, change: LevelChange) => Promise<void>;
  /** Epoch milliseconds. */
  now?: () => number;
  closeHoldSeconds?: number;
}
