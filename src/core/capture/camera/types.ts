import type { CameraDevice } from "#model/settings.ts";

export interface CameraStartInput {
  enabled: boolean;
  microphoneEnabled: boolean;
  cameraDevice?: CameraDevice | null;
  outputDirectory: string;
  /** The session's time, in epoch milliseconds: that of the footage which the camera goes with. */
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
}

/** Writes one recording out of several, in which each keeps its time. */
export type JoinCameras = (
  parts: readonly { path: string; startedAtMs: number }[],
  destination: string,
) => Promise<void>;

/** Records the user's camera beside the chart; every problem comes back as a state. */
export interface WebcamCapture {
  start(input: CameraStartInput): Promise<CameraState>;
  stop(): Promise<unknown>;
  /** All that nobody wants and that is not growing. */
  deleteRecordings(folder: string, isUnwanted: (path: string) => boolean): Promise<void>;
  /** Goes on in another file after some minutes, unless a trade needs this one. Costs nothing to ask often. */
  renew(isFlat: () => boolean, overlapMs: number): void;
  /** A recording that began without a microphone stays without. */
  muteMicrophone(isMuted: boolean): void;
  describeForClip(clipStartMs: number): CameraFacts | undefined;
  /** Resolves once the file holds what the camera saw up to this moment; one that gives nothing is not waited for. */
  savedUntil(momentMs: number): Promise<void>;
  getState(): CameraState;
}
