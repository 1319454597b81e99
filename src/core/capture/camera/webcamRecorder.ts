import { mkdir, readdir, rm, statfs } from "node:fs/promises";
import { join } from "node:path";
import { describeError, Lane, withTimeLimit } from "#core/common/index.ts";
import type { CameraDevice } from "#model/settings.ts";
import { CameraRecording, type RecordingStart } from "./cameraRecording.ts";
import type { CameraShell } from "./hiddenPage.ts";
import { listCameras } from "./listCameras.ts";
import { askForMedia } from "./mediaPermission.ts";
import type { CameraFacts, CameraStartInput, CameraState, WebcamCapture } from "./types.ts";

const SAVING_TIMEOUT_MS = 5_000;
const ROOM_CHECK_MS = 2_000;
/** Enough for some minutes. */
const ROOM_BYTES = 100 * 1024 ** 2;

/** The state, and what only the recorder knows about the file. */
export interface WebcamState extends CameraState {
  path?: string;
  /** Epoch milliseconds. */
  startedAtMs?: number;
}

const IDLE: WebcamState = { status: "disabled", audio: "disabled", bytesWritten: 0 };

/**
 * Records the camera, and the microphone when wanted, for a whole capture session into one file that all of the
 * session's clips share. A problem with either device never reaches the session: it becomes a state.
 */
export class WebcamRecorder implements WebcamCapture {
  private readonly lane = new Lane();
  private state: WebcamState = IDLE;
  private recording: CameraRecording | null = null;
  private hasSound = false;
  private isMuted = false;
  private isFileInUse: (path: string) => boolean = () => false;
  /** Runs while a disk that is full or away keeps the camera from recording. */
  private roomCheck?: NodeJS.Timeout;

  constructor(private readonly shell: CameraShell) {}

  start(input: CameraStartInput): Promise<WebcamState> {
    return this.lane.run(() => this.startRecording(input));
  }

  stop({ keepRecording = true }: { keepRecording?: boolean } = {}): Promise<WebcamState> {
    return this.lane.run(async () => {
      const { status, path } = this.state;
      await this.endRecording(keepRecording);
      if (status === "recording")
        this.state = { ...this.state, status: "stopped", path: keepRecording ? path : undefined };
      return this.getState();
    });
  }

  muteMicrophone(isMuted: boolean): void {
    this.isMuted = isMuted;
    this.recording?.mute(isMuted);
  }

  dispose(): Promise<void> {
    return this.lane.run(() => this.endRecording(true));
  }

  getState(): WebcamState {
    return { ...this.state, bytesWritten: this.recording?.bytesWritten ?? this.state.bytesWritten };
  }

  /** Where a clip finds its part of the recording, given the epoch milliseconds of the clip's first frame. */
  describeForClip(clipStartMs: number): CameraFacts | undefined {
    const { path, startedAtMs } = this.state;
    if (!path || startedAtMs === undefined || !Number.isFinite(clipStartMs)) return undefined;
    return {
      webcamPath: path,
      webcamOffsetSeconds: Math.round(startedAtMs - clipStartMs) / 1000,
      webcamHasAudio: this.hasSound,
    };
  }

  async savedUntil(momentMs: number): Promise<void> {
    const { recording } = this;
    if (!recording) return;
    // A camera that has stalled has nothing more to give.
    await withTimeLimit(recording.reaches(momentMs), SAVING_TIMEOUT_MS, "No picture came.").catch(() => {});
  }

  listCameraDevices(): Promise<CameraDevice[]> {
    return this.lane.run(async () => {
      if (this.state.status === "recording")
        throw new Error("Stop the current session before changing cameras.");
      const refusal = await askForMedia(this.shell, "camera");
      if (refusal) throw new Error(refusal);
      return listCameras(this.shell);
    });
  }

  private async startRecording(input: CameraStartInput): Promise<WebcamState> {
    const { enabled, microphoneEnabled, cameraDevice = null, outputDirectory } = input;
    await this.endRecording(true);
    this.isFileInUse = input.isFileInUse;
    this.state = IDLE;
    if (!enabled) {
      await this.sweep(outputDirectory);
      return this.getState();
    }
    const refusal = await askForMedia(this.shell, "camera");
    if (refusal) return this.settle({ ...IDLE, status: "denied", message: refusal });
    const soundRefusal = microphoneEnabled ? await askForMedia(this.shell, "microphone") : undefined;
    const wantsSound = microphoneEnabled && !soundRefusal;

    try {
      await mkdir(outputDirectory, { recursive: true });
    } catch (error) {
      const message = `Velmora could not create the camera folder ${outputDirectory}: ${describeError(error)}`;
      return this.settle({ ...IDLE, status: "failed", message });
    }
    await this.sweep(outputDirectory);

    const recording = this.openRecording(input);
    try {
      const report = await recording.start({ wantsSound, camera: cameraDevice });
      this.hasSound = wantsSound && report.audio === true;
      const sound = soundRefusal
        ? ({ audio: "denied", audioMessage: soundRefusal } as const)
        : describeSound(wantsSound, report);
      return this.settle({ ...IDLE, ...describeStart(report), ...sound });
    } catch (error) {
      const reason = describeError(error);
      await this.endRecording(false);
      return this.settle({
        ...IDLE,
        status: failureStatus(reason, this.shell.info.platform),
        message: `Velmora could not start the camera: ${reason}`,
      });
    }
  }

  private settle(state: WebcamState): WebcamState {
    this.state = state;
    return this.getState();
  }

  private openRecording(input: CameraStartInput): CameraRecording {
    const whileRecording = (change: (reason: string) => Partial<WebcamState>) => (reason: string) => {
      if (this.recording === recording && this.state.status === "recording")
        this.state = { ...this.state, ...change(reason) };
    };
    const recordFailure = whileRecording((reason) => ({
      status: "failed",
      message: `Velmora stopped recording the camera: ${reason}`,
    }));
    const goOnWithRoom = () =>
      void this.lane.run(async () => {
        const disk = this.roomCheck && (await statfs(input.outputDirectory).catch(() => undefined));
        if (disk && disk.bavail * disk.bsize > ROOM_BYTES) await this.goOn(input);
      });
    const recording: CameraRecording = new CameraRecording(this.shell, input.outputDirectory, {
      failed: (reason) => {
        recordFailure(reason);
        void this.lane.run(async () => {
          if (this.recording !== recording) return;
          await this.endRecording(true);
          if (recording.hasLostDisk) this.roomCheck = setInterval(goOnWithRoom, ROOM_CHECK_MS).unref();
        });
      },
      soundLost: whileRecording((reason) => ({
        audio: "failed",
        audioMessage: `Microphone recording stopped: ${reason}`,
      })),
      fellBehind: () =>
        void this.lane.run(async () => {
          if (this.recording === recording) await this.goOn(input);
        }),
    });
    this.recording = recording;
    return recording;
  }

  /** In another file. */
  private async goOn(input: CameraStartInput): Promise<void> {
    const microphoneEnabled = input.microphoneEnabled && !this.isMuted;
    // A trade may still want what was recorded so far.
    await this.startRecording({ ...input, microphoneEnabled, isFileInUse: () => true });
    this.recording?.mute(this.isMuted);
  }

  private async endRecording(keepFile: boolean): Promise<void> {
    clearInterval(this.roomCheck);
    this.roomCheck = undefined;
    const { recording } = this;
    if (!recording) return;
    await recording.end();
    this.state = { ...this.state, bytesWritten: recording.bytesWritten };
    this.recording = null;
    const { path } = recording;
    if (!keepFile && path && !this.isFileInUse(path)) await remove(path);
  }

  /** Deletes the recordings that no clip has taken. */
  private async sweep(folder: string): Promise<void> {
    const names = await readdir(folder).catch(() => []);
    for (const name of names) {
      const path = join(folder, name);
      if (name.startsWith("webcam-") && name.endsWith(".webm") && !this.isFileInUse(path)) await remove(path);
    }
  }
}

const remove = (path: string): Promise<void> => rm(path, { force: true }).catch(() => {});

const REFUSED = /NotAllowedError|SecurityError|Permission|denied/i;
const NO_MICROPHONE = /NotFoundError|DevicesNotFound|OverconstrainedError|no microphone|Opus/i;
const NO_CAMERA = /no camera|not found|unavailable|NotFoundError|NotReadableError|WebM/i;

const describeStart = ({ path, startedAt, width, height, label }: RecordingStart): Partial<WebcamState> => ({
  status: "recording",
  path,
  startedAtMs: startedAt,
  ...(typeof width === "number" ? { width } : {}),
  ...(typeof height === "number" ? { height } : {}),
  ...(label ? { deviceLabel: label } : {}),
});

function describeSound(wanted: boolean, { audio, audioError }: RecordingStart): Partial<WebcamState> {
  if (!wanted) return { audio: "disabled" };
  if (audio === true) return { audio: "recording" };
  const reason = audioError || "The microphone produced no audio.";
  return {
    audio: REFUSED.test(reason) ? "denied" : NO_MICROPHONE.test(reason) ? "unavailable" : "failed",
    audioMessage: `Velmora recorded your camera without sound: ${reason}`,
  };
}

function failureStatus(reason: string, platform: string): WebcamState["status"] {
  // Elsewhere the system's own prompt has already settled whether the camera may be used.
  if (platform === "win32" && REFUSED.test(reason)) return "denied";
  return NO_CAMERA.test(reason) ? "unavailable" : "failed";
}
