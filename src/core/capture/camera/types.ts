import type { SourceRange } from "#model/effectiveEdit.ts";
import type { AppSettings } from "#model/settings.ts";

export interface CameraStartInput {
  /** What the user wants at this moment. */
  wanted: () => Pick<AppSettings, "cameraEnabled" | "cameraDevice" | "microphoneEnabled">;
  outputDirectory: string;
  /**
   * Whether what the camera sees is written to the disk. Until it is, the last half minute waits in memory, as a trade's
   * clip begins a moment before the trade is detected.
   */
  isKept: () => boolean;
  /** The session's clock, in epoch milliseconds. The chart's footage takes its times from it, too. */
  now: () => number;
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
  /** Where it shows the trader, and where it has the voice, in seconds since the clip began; absent as in the clip's record. */
  filmed?: SourceRange[];
  voiced?: SourceRange[];
}

export interface CameraCopier {
  /** Copies what a recording shows between two of its seconds, and answers at which one the copy begins. */
  cutCamera(recording: string, destination: string, from: number, until: number): Promise<number>;
  /** Copies what several recordings show into one, and answers when it begins. All times are epoch milliseconds. */
  joinCameras(
    parts: readonly { path: string; startedAtMs: number; hasSound: boolean }[],
    destination: string,
    fromMs: number,
    untilMs: number,
  ): Promise<number>;
}

/** Records the user's camera beside the chart; every problem comes back as a state. */
export interface WebcamCapture {
  start(input: CameraStartInput): Promise<CameraState>;
  stop(): Promise<unknown>;
  /** Deletes the unwanted recordings, though never the one that is being written. */
  deleteRecordings(folder: string, isUnwanted: (path: string) => boolean): Promise<void>;
  /** What the user wants has changed: what was switched off is not recorded from now on. */
  follow(): void;
  /** The file has grown long. While no trade needs it, the recording should go on in another: then it can be deleted. */
  readonly isFileLong: boolean;
  beginNewFile(): void;
  /** Resolves once the file holds what the camera saw up to this moment, or soon when the camera gives no pictures. */
  savedUntil(momentMs: number): Promise<void>;
  getState(): CameraState;
}
