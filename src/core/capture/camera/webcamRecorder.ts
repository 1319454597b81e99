import { mkdir, rm, statfs } from "node:fs/promises";
import { describeError, SerialQueue, withTimeLimit } from "#core/common/index.ts";
import type { CameraDevice } from "#model/settings.ts";
import { cameraRecordings } from "./cameraFiles.ts";
import { CameraRecording, type RecordingStart } from "./cameraRecording.ts";
import type { CameraShell } from "./hiddenPage.ts";
import { listCameras } from "./listCameras.ts";
import { askForMedia } from "./mediaPermission.ts";
import type { CameraFacts, CameraStartInput, CameraState, WebcamCapture } from "./types.ts";

const SAVING_TIMEOUT_MS = 5_000;
/** Between two tries to record again: someone may just have touched the cable, or be away with the camera. */
const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 30_000;
/** A try needs this much free space, which is enough for some minutes. */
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
  private readonly lane = new SerialQueue();
  private state: WebcamState = IDLE;
  private input?: CameraStartInput;
  private recording: CameraRecording | null = null;
  /** Set once the microphone was wanted in this session, and then kept: a running recorder takes no further track. */
  private takesMicrophone = false;
  private hasSound = false;
  /** Runs while the camera should record and does not. */
  private retry?: NodeJS.Timeout;

  constructor(private readonly shell: CameraShell) {}

  start(input: CameraStartInput): Promise<WebcamState> {
    return this.lane.run(async () => {
      await this.endRecording();
      this.input = input;
      this.state = IDLE;
      this.takesMicrophone = false;
      await this.startRecording(input);
      this.tryAgain(input);
      return this.getState();
    });
  }

  stop(): Promise<WebcamState> {
    this.recording?.stopWaiting();
    return this.lane.run(async () => {
      await this.endRecording();
      this.input = undefined;
      if (this.state.status === "recording") this.state = { ...this.state, status: "stopped" };
      return this.getState();
    });
  }

  follow(): void {
    const { input, recording } = this;
    recording?.tellMicrophone();
    const isOff = () => input?.wanted().cameraEnabled === false;
    if (!isOff()) return;
    recording?.stopWaiting();
    void this.lane.run(async () => {
      if (this.input !== input || !isOff()) return;
      await this.endRecording();
      this.state = IDLE;
    });
  }

  dispose(): Promise<void> {
    return this.lane.run(() => this.endRecording());
  }

  async deleteRecordings(folder: string, isUnwanted: (path: string) => boolean): Promise<void> {
    for (const path of await cameraRecordings(folder))
      if (path !== this.recording?.path && isUnwanted(path)) await rm(path, { force: true }).catch(() => {});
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

  private async startRecording(input: CameraStartInput): Promise<void> {
    const { cameraEnabled, cameraDevice = null, microphoneEnabled } = input.wanted();
    const settle = (state: Partial<WebcamState>) => {
      this.state = { ...IDLE, ...state };
    };
    if (!cameraEnabled) return settle(IDLE);
    const refusal = await askForMedia(this.shell, "camera");
    if (refusal) return settle({ status: "denied", message: refusal });
    this.takesMicrophone ||= microphoneEnabled;
    const soundRefusal = this.takesMicrophone ? await askForMedia(this.shell, "microphone") : undefined;
    const wantsSound = this.takesMicrophone && !soundRefusal;

    const { outputDirectory } = input;
    try {
      await mkdir(outputDirectory, { recursive: true });
    } catch (error) {
      const message = `Velmora could not create the camera folder ${outputDirectory}: ${describeError(error)}`;
      return settle({ status: "failed", message });
    }

    const recording = this.createRecording(input);
    this.recording = recording;
    try {
      const report = await recording.start({ wantsSound, camera: cameraDevice });
      this.hasSound = wantsSound && report.audio === true;
      const sound = soundRefusal
        ? ({ audio: "denied", audioMessage: soundRefusal } as const)
        : describeSound(wantsSound, report);
      settle({ ...describeStart(report), ...sound });
    } catch (error) {
      const reason = describeError(error);
      await this.endRecording();
      // The file has no picture in it.
      if (recording.path) await rm(recording.path, { force: true }).catch(() => {});
      settle({
        status: failureStatus(reason, this.shell.info.platform),
        message: `Velmora could not start the camera: ${reason}`,
      });
    }
  }

  private createRecording(input: CameraStartInput): CameraRecording {
    const whileRecording = (change: Partial<WebcamState>) => {
      if (this.recording === recording && this.state.status === "recording")
        this.state = { ...this.state, ...change };
    };
    const recording: CameraRecording = new CameraRecording(this.shell, input, {
      failed: (message) => {
        whileRecording({ status: "failed", message });
        void this.lane.run(async () => {
          if (this.recording !== recording) return;
          await this.endRecording();
          this.tryAgain(input);
        });
      },
      soundLost: (reason) =>
        whileRecording({ audio: "failed", audioMessage: `Microphone recording stopped: ${reason}` }),
      fellBehind: () =>
        void this.lane.run(async () => {
          if (this.recording !== recording) return;
          await this.endRecording();
          await this.startRecording(input);
          this.tryAgain(input);
        }),
    });
    return recording;
  }

  /** While the camera is wanted, until it records: a page may have died, a camera was unplugged, a disk is full or away. */
  private tryAgain(input: CameraStartInput, delayMs = FIRST_RETRY_MS): void {
    const { status } = this.state;
    // After a refusal the system would only ask the user again and again.
    if (status === "recording" || status === "disabled" || status === "denied") return;
    const turn = async () => {
      if (this.retry !== retry) return;
      const disk = await statfs(input.outputDirectory).catch(() => undefined);
      const hasRoom = disk !== undefined && disk.bavail * disk.bsize > ROOM_BYTES;
      if (hasRoom) await this.startRecording(input);
      // A look at the disk is cheap. Only tries to record become rarer.
      this.tryAgain(input, hasRoom ? Math.min(2 * delayMs, LONGEST_RETRY_MS) : delayMs);
    };
    const retry = setTimeout(() => void this.lane.run(turn), delayMs).unref();
    this.retry = retry;
  }

  /** Ends the recording and keeps its file. */
  private async endRecording(): Promise<void> {
    clearTimeout(this.retry);
    this.retry = undefined;
    const { recording } = this;
    if (!recording) return;
    await recording.end();
    this.state = { ...this.state, bytesWritten: recording.bytesWritten };
    this.recording = null;
  }
}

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
