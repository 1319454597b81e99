import { mkdir, rm, statfs } from "node:fs/promises";
import { describeError, Lane, withTimeLimit } from "#core/common/index.ts";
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
/** A day's file would take gigabytes, and be read from its start for each clip. */
const LONGEST_FILE_MS = 10 * 60_000;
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
  private input?: CameraStartInput;
  private recording: CameraRecording | null = null;
  /** Records beside the other until it is certain that no trade has begun meanwhile. */
  private successor?: CameraRecording;
  private hasSound = false;
  private isMuted = false;
  /** Runs while the camera should record and does not. */
  private retry?: NodeJS.Timeout;

  constructor(private readonly shell: CameraShell) {}

  start(input: CameraStartInput): Promise<WebcamState> {
    return this.lane.run(async () => {
      await this.endRecording();
      this.input = input;
      this.state = IDLE;
      const state = await this.startRecording(input);
      if (input.enabled && state.status !== "recording") this.tryAgain(input);
      return this.getState();
    });
  }

  stop(): Promise<WebcamState> {
    this.recording?.stopWaiting();
    return this.lane.run(async () => {
      await this.endRecording();
      if (this.state.status === "recording") this.state = { ...this.state, status: "stopped" };
      return this.getState();
    });
  }

  muteMicrophone(isMuted: boolean): void {
    this.isMuted = isMuted;
    this.recording?.mute(isMuted);
  }

  dispose(): Promise<void> {
    return this.lane.run(() => this.endRecording());
  }

  async deleteRecordings(folder: string, isUnwanted: (path: string) => boolean): Promise<void> {
    for (const path of await cameraRecordings(folder))
      if (path !== this.recording?.path && path !== this.successor?.path && isUnwanted(path))
        await rm(path, { force: true }).catch(() => {});
  }

  renew(isFlat: () => boolean, overlapMs: number): void {
    const { input, state, successor } = this;
    if (!input || successor || state.status !== "recording" || !isFlat()) return;
    if (input.now() - (state.startedAtMs ?? Infinity) < LONGEST_FILE_MS) return;
    const next = this.createRecording(input);
    this.successor = next;
    const handOver = async (report?: RecordingStart) => {
      if (this.successor !== next) return;
      this.successor = undefined;
      if (report && !next.hasFailed && isFlat()) await this.replaceWith(next, report);
      else await discard(next);
    };
    next.start({ wantsSound: this.hasSound, camera: input.cameraDevice ?? null }).then(
      (report) => setTimeout(() => void this.lane.run(() => handOver(report)), overlapMs).unref(),
      () => void this.lane.run(() => handOver()),
    );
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
    if (!enabled) return this.settle(IDLE);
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

    const recording = this.createRecording(input);
    this.recording = recording;
    try {
      const report = await recording.start({ wantsSound, camera: cameraDevice });
      this.hasSound = wantsSound && report.audio === true;
      const sound = soundRefusal
        ? ({ audio: "denied", audioMessage: soundRefusal } as const)
        : describeSound(wantsSound, report);
      return this.settle({ ...IDLE, ...describeStart(report), ...sound });
    } catch (error) {
      const reason = describeError(error);
      await this.endRecording();
      await discard(recording);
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

  private async replaceWith(next: CameraRecording, report: RecordingStart): Promise<void> {
    const { recording, state } = this;
    next.mute(this.isMuted);
    this.recording = next;
    this.state = { ...state, ...describeStart(report) };
    await recording?.end();
  }

  private createRecording(input: CameraStartInput): CameraRecording {
    const whileRecording = (change: (reason: string) => Partial<WebcamState>) => (reason: string) => {
      if (this.recording === recording && this.state.status === "recording")
        this.state = { ...this.state, ...change(reason) };
    };
    const recordFailure = whileRecording((reason) => ({
      status: "failed",
      message: `Velmora stopped recording the camera: ${reason}`,
    }));
    const recording: CameraRecording = new CameraRecording(this.shell, input, {
      failed: (reason) => {
        recordFailure(reason);
        void this.lane.run(async () => {
          if (this.recording !== recording) return;
          await this.endRecording();
          this.tryAgain(input);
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
    return recording;
  }

  /** In another file. */
  private async goOn(input: CameraStartInput): Promise<WebcamState> {
    await this.endRecording();
    const microphoneEnabled = input.microphoneEnabled && !this.isMuted;
    const state = await this.startRecording({ ...input, microphoneEnabled });
    this.recording?.mute(this.isMuted);
    return state;
  }

  /** Until it records: a page may have died, a camera was unplugged, a disk is full or away. */
  private tryAgain(input: CameraStartInput, delayMs = FIRST_RETRY_MS): void {
    // Only the system's settings could change that, and it would ask again and again.
    if (this.state.status === "denied") return;
    const turn = async () => {
      if (this.retry !== retry) return;
      const disk = await statfs(input.outputDirectory).catch(() => undefined);
      const hasRoom = disk !== undefined && disk.bavail * disk.bsize > ROOM_BYTES;
      if (hasRoom && (await this.goOn(input)).status === "recording") return;
      // A look at the disk costs nothing.
      this.tryAgain(input, hasRoom ? Math.min(2 * delayMs, LONGEST_RETRY_MS) : delayMs);
    };
    const retry = setTimeout(() => void this.lane.run(turn), delayMs).unref();
    this.retry = retry;
  }

  /** Its file stays. */
  private async endRecording(): Promise<void> {
    clearTimeout(this.retry);
    this.retry = undefined;
    const { recording, successor } = this;
    this.successor = undefined;
    if (successor) await discard(successor);
    if (!recording) return;
    await recording.end();
    this.state = { ...this.state, bytesWritten: recording.bytesWritten };
    this.recording = null;
  }
}

/** It shows nothing that another does not. */
async function discard(recording: CameraRecording): Promise<void> {
  await recording.end();
  if (recording.path) await rm(recording.path, { force: true }).catch(() => {});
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
